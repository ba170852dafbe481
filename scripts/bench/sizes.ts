import { readFileSync } from "node:fs";
import { gzipSync } from "node:zlib";
import type { Row } from "./measurement";

export async function sizes(): Promise<Row[]> {
  return measureSizes().map(({ file, kilobytes, compressed }) => ({
    what: file,
    measured: `${compressed.toFixed(1)} kB 压缩后`,
    baseline: `${kilobytes.toFixed(1)} kB 原始`,
    aim: "–",
  }));
}

/** What a phone has to load, compressed as a web server sends it. */
function measureSizes() {
  return ["index.html", "assets/app.js", "assets/app.css"].map((file) => {
    const bytes = readFileSync(`dist/${file}`);
    return { file, kilobytes: bytes.length / 1000, compressed: gzipSync(bytes, { level: 9 }).length / 1000 };
  });
}
