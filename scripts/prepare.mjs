// Runs on a fresh clone, so this file uses nothing but Node.js.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { appSources } from "./app-sources.mjs";
import { isFit } from "./node-version.mjs";

if (!isFit(process.versions.node)) {
  console.error(
    `Node.js ${process.versions.node} is not fit: install 24 (20.19, 22.12 to 25, and 26.15.1 and newer run too).`,
  );
  process.exit(1);
}
process.chdir(join(import.meta.dirname, ".."));

/** npm writes its own list into `node_modules` last, so that its age tells whether the packages are current. */
export async function installPackages({ withTools = false } = {}) {
  const isCurrent = changedAt("node_modules/.package-lock.json") >= changedAt("package-lock.json");
  // A production server goes without the tools for tests.
  if (isCurrent && (!withTools || existsSync("node_modules/vitest"))) return;
  console.log("Installing packages");
  await runOrExit("npm", ["ci", ...(withTools ? ["--include=dev"] : [])]);
}

export async function buildApp() {
  // Vite would also take it from a file `.env`, which is not looked at here.
  process.env.VITE_API_BASE ??= "";
  const isCurrent = changedAt("dist/build-info") >= Math.max(...appSources.map(newestBelow));
  if (isCurrent && namesServer(process.env.VITE_API_BASE.replace(/\/+$/, ""))) return;
  console.log("Building the app");
  await runOrExit(process.execPath, ["node_modules/vite/bin/vite.js", "build", "--logLevel", "warn"]);
}

/** For a program that would go on without its server, or speak to whichever other one has the port. */
export async function needPort(port) {
  const isTaken = await new Promise((answer) => {
    const probe = createServer()
      .once("error", ({ code }) => answer(code === "EADDRINUSE"))
      .listen(port, "127.0.0.1", () => probe.close(() => answer(false)));
  });
  if (!isTaken) return;
  console.error(`Port ${port} is taken: end the other program or set PORT.`);
  process.exit(1);
}

/** Without the setting a build names the server of `src/client/server-address.ts`. */
const namesServer = (apiBase) =>
  readFileSync("dist/build-info", "utf8").includes(`"${apiBase || "http://127.0.0.1:3100/api/v1"}"`);

async function runOrExit(program, options) {
  // On Windows npm is a script, which only a shell starts. That would split the path of Node.js at its space.
  const shell = process.platform === "win32" && program === "npm";
  const child = spawn(program, options, { stdio: "inherit", shell });
  // Left alone it would go on, and meet the next start at the same files.
  const stop = () => child.kill();
  process.on("SIGTERM", stop);
  const [status] = await once(child, "exit");
  process.off("SIGTERM", stop);
  if (status !== 0) process.exit(status ?? 1);
}

function changedAt(path) {
  return existsSync(path) ? statSync(path).mtimeMs : 0;
}

/** Folders count too: theirs is the only time that changes when a file is removed. */
function newestBelow(path) {
  if (!existsSync(path)) return 0;
  const inside = statSync(path).isDirectory() ? readdirSync(path, { recursive: true }) : [];
  return Math.max(changedAt(path), ...inside.map((name) => changedAt(join(path, name))));
}
