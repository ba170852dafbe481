/*
 * Builds the app in demonstration mode and serves it, once the packages are current and the port
 * is free.
 */
import { installPackages, needPort } from "./prepare.mjs";

await installPackages();
// As in vite.config.ts
await needPort(Number(process.env.PORT) || 3200);

/**
 * Loaded only now: a fresh clone has no Vite before the packages are installed.
 */
const { build, preview } = await import("vite");
await build({ mode: "demonstration", logLevel: "warn" });
const server = await preview({
  mode: "demonstration",
  preview: { host: process.argv.includes("--host") || undefined },
});
server.printUrls();
