import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** The browser for the journeys: the one named by `CHROMIUM`, else the first on the path. */
export function findChromium() {
  const folders = (process.env.PATH ?? "").split(delimiter);
  const names = ["chromium", "chromium-browser", "google-chrome"];
  const found = names.flatMap((name) => folders.map((folder) => join(folder, name))).find(existsSync);
  return process.env.CHROMIUM || found;
}

export function installChromium() {
  if (findChromium()) return;
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo"];
  const apt = (...options) => {
    const [program, ...rest] = [...asRoot, "apt-get", ...options];
    return spawnSync(program, rest, { stdio: "inherit" }).status === 0;
  };
  console.log("Installing the browser");
  apt("update");
  if (!apt("install", "-y", "--no-install-recommends", "chromium", "fonts-noto-cjk")) {
    console.error("No browser: install Chromium, or give the path of an installed one in CHROMIUM.");
    process.exit(1);
  }
}
