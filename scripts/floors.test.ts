/*
 * Keeps the folders of `server` and `src` in layers, by reading the imports in their sources as
 * text. `floors` lists the layers of each side, and the test runs once a side. It first demands a
 * floor for each folder, then lists the imports that lead to another folder on the same floor or a
 * higher one.
 */
import { readdirSync, readFileSync } from "node:fs";
import { posix } from "node:path";
import { expect, test } from "vitest";

/** From the top. The linter finds circles of files; this finds a folder that imports beside or above itself. */
const floors = {
  server: [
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
    ["ledger"],
    ["http"],
    ["database", "outside"],
    ["base"],
  ],
  src: [
    ["main"],
    ["start"],
    ["admin", "settings"],
    ["discover", "pending", "support", "workspace"],
    ["hall", "messages", "mine", "promotion", "publishing", "review"],
    ["applications", "chat", "commerce"],
    ["detail", "publisher"],
    ["activities", "disputes", "growth", "host", "personal"],
    ["sign-in", "tasks", "wallet"],
    ["client"],
    ["shell"],
    ["common", "look"],
  ],
};

/** Stands beside the house: the areas call it, and it draws with them. Only its own build has it. */
const DEMONSTRATION = "demonstration";

/**
 * Cuts at the first slash or dot, so a file at the root counts as a folder of its own: "main.ts"
 * gives "main".
 */
const folderOf = (path: string) => path.split(/[/.]/, 1)[0] ?? "";

test.each(Object.entries(floors))(
  "a folder of %s imports only from the floors below its own",
  (side, order) => {
    const floorOf = (path: string) => order.findIndex((folders) => folders.includes(folderOf(path)));
    const files = readdirSync(side, { recursive: true, encoding: "utf8" })
      .map((path) => path.replaceAll("\\", "/"))
      .filter((path) => path.endsWith(".ts") && !/\.(test|d)\.ts$/.test(path))
      .filter((path) => folderOf(path) !== DEMONSTRATION);
    // A folder without a floor has the index -1 and would seem to lie above all the others, so it
    // is reported here by itself.
    expect(files.filter((file) => floorOf(file) < 0)).toEqual([]);

    // The index grows downwards, so a target with the same or a smaller one is beside or above. In
    // `ledger` (10), an import of "../wallet/b" becomes "wallet/b" (5) and is listed. Paths that
    // still start with ".." leave the side and don't count.
    const upwards = files.flatMap((file) =>
      [...readFileSync(`${side}/${file}`, "utf8").matchAll(/(?:from |import\(?\s*)"(\.[^"]*)"/g)]
        .map(([, address = ""]) => posix.join(posix.dirname(file), address))
        .filter((target) => !target.startsWith("..") && folderOf(target) !== folderOf(file))
        .filter((target) => folderOf(target) !== DEMONSTRATION && floorOf(target) <= floorOf(file))
        .map((target) => `${file} imports ${target}`),
    );
    expect(upwards).toEqual([]);
  },
);
