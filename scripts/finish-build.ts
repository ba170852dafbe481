import { createHash } from "node:crypto";
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { brotliCompress, gzip } from "node:zlib";
import type { Plugin } from "vite";
import { trustedApiBase } from "../src/client/server-address.ts";
import { appSources } from "./app-sources.mjs";

interface Options {
  compresses: boolean;
  /** How many of the texts that users see the build has replaced */
  replacementCount: number;
}

/** Compresses the built files for the server, and writes the build record. That comes last and marks a whole build. */
export function finishBuild({ compresses, replacementCount }: Options): Plugin {
  return {
    name: "finish-build",
    async writeBundle(_options, bundle) {
      const { build, env } = this.environment.config;
      const built = (name: string) => join(build.outDir, name);
      if (compresses) await Promise.all(Object.keys(bundle).map(built).map(compress));
      const apiBase = trustedApiBase("file:///", env.VITE_API_BASE);
      const record = buildRecord(built, apiBase, replacementCount);
      writeFileSync(built("build-info"), `${JSON.stringify(record, null, 2)}\n`);
    },
  };
}

async function compress(file: string) {
  const bytes = readFileSync(file);
  await writeFile(`${file}.br`, await promisify(brotliCompress)(bytes));
  await writeFile(`${file}.gz`, await promisify(gzip)(bytes, { level: 9 }));
}

/** For whoever puts the app into a phone shell. The app itself does not read it. */
function buildRecord(built: (name: string) => string, apiBase: string, replacementCount: number) {
  // What `sha256sum` prints for the source files, sorted by their paths.
  const sources = appSources.flatMap(filesBelow).sort();
  const sourceSha256 = sha256(sources.map((file) => `${sha256(readFileSync(file))}  ${file}\n`).join(""));
  return {
    schemaVersion: 1,
    snapshotId: `rongfanji-${sourceSha256.slice(0, 12)}`,
    sourceSha256,
    // The page names its script and its styles by their content.
    generatedSha256: sha256(readFileSync(built("index.html"))),
    logoSha256: sha256(readFileSync(built("logo.svg"))),
    apiBase,
    generatedAt: new Date().toISOString(),
    visibleUiPolicy: replacementCount === 0 ? "as-written-in-source" : "reworded-for-demonstration",
    replacementCount,
    androidSystemBarInsetAdaptation: "css-safe-area-inset-bottom",
    androidBackNavigation: "visible-web-back-control-then-double-back-to-desktop",
  };
}

function filesBelow(path: string): string[] {
  return statSync(path).isFile()
    ? [path]
    : readdirSync(path).flatMap((name) => filesBelow(`${path}/${name}`));
}

const sha256 = (content: string | Buffer) => createHash("sha256").update(content).digest("hex");
