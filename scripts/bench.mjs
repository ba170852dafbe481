import { installChromium } from "./chromium.mjs";
import { buildApp, installPackages } from "./prepare.mjs";

installPackages({ withTools: true });
installChromium();
buildApp();

const { register } = await import("tsx/esm/api");
register();
await import("./bench/index.ts");
