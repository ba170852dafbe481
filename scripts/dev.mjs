import { spawn } from "node:child_process";
import { installPackages } from "./prepare.mjs";

installPackages();

const options = { stdio: "inherit" };
const server = spawn(process.execPath, ["node_modules/tsx/dist/cli.mjs", "watch", "server/main.ts"], options);
const page = spawn(process.execPath, ["node_modules/vite/bin/vite.js"], options);

// Whichever ends first takes the other along.
const stop = () => {
  for (const child of [server, page]) if (!child.killed) child.kill("SIGTERM");
};
for (const child of [server, page]) child.on("exit", stop);
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, stop);
