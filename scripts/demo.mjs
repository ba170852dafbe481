import { installPackages } from "./prepare.mjs";

await installPackages();

const { build, preview } = await import("vite");
await build({ mode: "demonstration", logLevel: "warn" });
const server = await preview({
  mode: "demonstration",
  preview: { host: process.argv.includes("--host") || undefined },
});
server.printUrls();
