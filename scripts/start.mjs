import { buildApp, installPackages } from "./prepare.mjs";

// The shell that npm puts in between dies of a SIGTERM without passing it on.
if (process.env.npm_lifecycle_event) {
  const shell = process.ppid;
  setInterval(() => process.ppid !== shell && process.kill(process.pid, "SIGTERM"), 200).unref();
}

await installPackages();
await buildApp();

// In this same process, so that signals reach the server without a go-between.
const { register } = await import("tsx/esm/api");
register();
await import("../server/main.ts");
