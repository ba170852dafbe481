/*
 * Reads the source text of the server and fails when a relative import leads to another folder on
 * the same floor or a higher one. A smaller index in the list means a higher floor.
 */
import { readdirSync, readFileSync } from "node:fs";
import { posix } from "node:path";
import { expect, test } from "vitest";

/** From the top. The linter finds circles of files; this finds a folder that imports beside or above itself. */
const floors = [
  ["main", "testing"],
  ["start"],
  ["routes", "sweeps", "starting-data"],
  ["admin"],
  ["promotion"],
  ["publisher", "wallet", "messages", "social", "privacy"],
  ["tasks", "commerce", "account"],
  ["growth"],
  ["holdings", "support", "content"],
  ["records", "files"],
  ["http", "ledger"],
  ["database", "outside"],
  ["base"],
];

/**
 * Splitting at a slash or a dot gives "files" for files/pictures.ts and "main" for main.ts.
 */
const folderOf = (path: string) => path.split(/[/.]/, 1)[0] ?? "";
const floorOf = (path: string) => floors.findIndex((folders) => folders.includes(folderOf(path)));

test("a folder of the server imports only from the floors below its own", () => {
  const files = readdirSync("server", { recursive: true, encoding: "utf8" })
    .map((path) => path.replaceAll("\\", "/"))
    .filter((path) => path.endsWith(".ts") && !path.endsWith(".test.ts"));
  // A folder missing from the list has floor -1 and would pass for the highest, so the list must
  // be complete first.
  expect(files.filter((file) => floorOf(file) < 0)).toEqual([]);

  // In files/pictures.ts, "../database/schema" becomes database/schema: floor 11 lies below 9 and
  // is allowed. "../../contract/choices" leaves the server and is dropped.
  const upwards = files.flatMap((file) =>
    [...readFileSync(`server/${file}`, "utf8").matchAll(/(?:from |import\(?\s*)"(\.[^"]*)"/g)]
      .map(([, address = ""]) => posix.join(posix.dirname(file), address))
      .filter((target) => !target.startsWith("..") && folderOf(target) !== folderOf(file))
      .filter((target) => floorOf(target) <= floorOf(file))
      .map((target) => `${file} imports ${target}`),
  );
  expect(upwards).toEqual([]);
});
