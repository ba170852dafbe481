import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** The browser for the journeys: the one named by `CHROMIUM`, else the first on the path, else an installed Chrome. */
export function findChromium() {
  const folders = (process.env.PATH ?? "").split(delimiter);
  const names = ["chromium", "chromium-browser", "google-chrome"];
  const places = names.flatMap((name) => folders.map((folder) => join(folder, name)));
  // Where Macs and Windows have it, never on the path
  places.push("/Applications/Google Chrome.app/Contents/MacOS/Google Chrome");
  places.push(`${process.env.ProgramFiles}/Google/Chrome/Application/chrome.exe`);
  return process.env.CHROMIUM || places.find(existsSync);
}

export function installChromium() {
  if (findChromium() || (process.platform === "linux" && installByApt())) return;
  console.error("No browser: install Chromium or Google Chrome, or give the path of one in CHROMIUM.");
  process.exit(1);
}

function installByApt() {
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo"];
  const apt = (...options) => {
    const [program, ...rest] = [...asRoot, "apt-get", ...options];
    return spawnSync(program, rest, { stdio: "inherit" }).status === 0;
  };
  console.log("Installing the browser");
  apt("update");
  return apt("install", "-y", "--no-install-recommends", "chromium", "fonts-noto-cjk");
}
