/*
 * Checks which versions of Node.js are accepted, and that a stop signal halfway through a start
 * leaves nothing running. For the second, the real scripts run in a temporary checkout where small
 * stubs replace Vite and the server, and the log tells which of them got to speak.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { isFit } from "./node-version.mjs";

// Most cases stand just below or at a bound. The nightly one fails because its last part becomes
// NaN, and no comparison with NaN holds.
test.each([
  ["18.20.8", false],
  ["20.18.3", false],
  ["20.19.0", true],
  ["21.7.3", false],
  ["22.11.0", false],
  ["22.12.0", true],
  ["25.9.0", true],
  ["26.15.0", false], // a stranger's JSON can run code on it
  ["26.15.1", true],
  ["27.0.0", true],
  ["27.0.0-nightly20261201", false],
])("whether the server starts on Node.js %s: %s", (version, starts) => {
  expect(isFit(version)).toBe(starts);
});

test("a stop while the app is being built ends the build, and no server starts after it", async () => {
  const checkout = mkdtempSync(join(tmpdir(), "checkout-"));
  onTestFinished(() => rmSync(checkout, { recursive: true }));
  const write = (path: string, content: string) => {
    mkdirSync(dirname(join(checkout, path)), { recursive: true });
    writeFileSync(join(checkout, path), content);
  };
  cpSync("scripts", join(checkout, "scripts"), { recursive: true });
  write("package.json", JSON.stringify({ type: "module", scripts: { start: "node scripts/start.mjs" } }));
  write("package-lock.json", "{}");
  // Written after `package-lock.json`, so it is not older and the start skips the installation.
  write("node_modules/.package-lock.json", "{}");
  // Runs long enough for the signal to arrive in the middle. If it outlived the stop, "built"
  // would show up in the log.
  write("node_modules/vite/bin/vite.js", 'setTimeout(() => console.log("built"), 10_000)');
  write("server/main.ts", 'console.log("started")');
  // The real one, so that a start that wrongly went on could load the server and print "started".
  symlinkSync(resolve("node_modules/tsx"), join(checkout, "node_modules/tsx"));

  const npm = spawn("npm", ["start"], { cwd: checkout });
  let log = "";
  npm.stdout.on("data", (text) => {
    log += text;
    if (String(text).includes("Building")) npm.kill("SIGTERM");
  });
  // Only when every process that can write to it has ended
  await once(npm, "close");
  // The build's message has to be the very end: a later "built" or "started" breaks the match.
  expect(log).toMatch(/Building the app\n$/);
});
