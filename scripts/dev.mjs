import { spawn } from "node:child_process";
import { installPackages, needPort } from "./prepare.mjs";

await installPackages();

const port = Number(process.env.PORT || 3100);
await needPort(port);
// The page that reloads is on the port after the server's, and the server prints it as the app's address.
const pagePort = String(port + 1);
await needPort(pagePort);
const options = {
  stdio: ["ignore", "inherit", "inherit"],
  env: { PUBLIC_URL: `http://127.0.0.1:${pagePort}`, ...process.env },
  // Out of Ctrl-C's reach: at a second signal the watcher kills the server before it has stopped its database.
  detached: process.platform !== "win32",
};
const run = (program, ...rest) => spawn(process.execPath, [`node_modules/${program}`, ...rest], options);
const children = [
  run("tsx/dist/cli.mjs", "watch", "--clear-screen=false", "server/main.ts"),
  run("vite/bin/vite.js", "--host", "127.0.0.1", "--port", pagePort, "--strictPort", "--logLevel", "warn"),
];

// Whichever ends first takes the other along.
const stop = () => {
  for (const child of children) if (!child.killed) child.kill("SIGTERM");
};
for (const child of children) child.on("exit", stop);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, stop);
