/*
 * Runs the types, the lint, the unit tests and the browser journeys, then prints the totals. A
 * check that fails doesn't stop those after it, while a failed preparation or build ends the
 * process at once. The totals come from the JSON reports, but the exit code rests on how each
 * check ended.
 */
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { installChromium } from "./chromium.mjs";
import { buildApp, installPackages } from "./prepare.mjs";

await installPackages({ withTools: true });
installChromium();
// A report left from an earlier run would be counted as this one's if a check ended before writing
// its own.
rmSync("test-results", { recursive: true, force: true });

/**
 * `every` stops at the first failure, so `src` is not checked while the root has errors.
 */
const types = [".", "src"].every((part) =>
  run(`types of ${part}`, "typescript/bin/tsc", "--noEmit", "-p", part),
);
const lint = run("lint", "@biomejs/biome/bin/biome", "check");
const unitReport = "test-results/units.json";
const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${unitReport}`];
const units = run("units and server", "vitest/vitest.mjs", "run", ...reporters);
await buildApp();
const journeys = run("journeys", "@playwright/test/cli.js", "test");

/**
 * Without a report the counts are 0, and a failed check then adds 1 to `failed`. Flaky journeys
 * passed on a retry and count as passed.
 */
const { numPassedTests = 0, numFailedTests = 0 } = readReport(unitReport);
const { expected = 0, flaky = 0, unexpected = 0 } = readReport("test-results/journeys.json").stats ?? {};
// A file that does not even load has no failed test, but it is a failure.
const failed = (units ? 0 : numFailedTests || 1) + (journeys ? 0 : unexpected || 1);

if (!types) console.log("The types do not fit.");
if (!lint) console.log("The lint has complaints.");
console.log(`\n${numPassedTests + expected + flaky} passed, ${failed} failed`);
process.exitCode = types && lint && units && journeys ? 0 : 1;

/**
 * A program killed by a signal has the status null, which counts as a failure too.
 */
function run(title, program, ...options) {
  console.log(`\n── ${title}`);
  return (
    spawnSync(process.execPath, [`node_modules/${program}`, ...options], { stdio: "inherit" }).status === 0
  );
}

function readReport(file) {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return {}; // The run ended before it could write one, and counts as failed.
  }
}
