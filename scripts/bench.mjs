/*
 * Prepares the tools and the built app first, then runs the measurements through tsx.
 */
import { installChromium } from "./chromium.mjs";
import { buildApp, installPackages } from "./prepare.mjs";

await installPackages({ withTools: true });
installChromium();
await buildApp();

const { register } = await import("tsx/esm/api");
register();
await import("./bench/index.ts");
