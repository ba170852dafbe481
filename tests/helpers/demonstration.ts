import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** In a process of its own: a build sets NODE_ENV to "production", which later journeys would inherit. */
export async function buildDemonstration(outDir: string) {
  // Two files may build at the same time, each into its own folder.
  const options = ["--mode", "demonstration", "--outDir", outDir, "--bypass-lock", "--logLevel", "warn"];
  await promisify(execFile)(process.execPath, ["node_modules/vite/bin/vite.js", "build", ...options]);
}
