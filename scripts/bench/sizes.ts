import { readFileSync } from "node:fs";
import { gzipSync } from "node:zlib";

/** What a phone has to load, compressed as a web server sends it. */
export function measureSizes() {
  return ["index.html", "assets/app.js", "assets/app.css"].map((file) => {
    const bytes = readFileSync(`dist/${file}`);
    return { file, kilobytes: bytes.length / 1000, compressed: gzipSync(bytes, { level: 9 }).length / 1000 };
  });
}
