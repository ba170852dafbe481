import { buildApp, installPackages } from "./prepare.mjs";

installPackages();
buildApp();

// In this same process, so that signals reach the server without a go-between.
const { register } = await import("tsx/esm/api");
register();
await import("../server/main.ts");
