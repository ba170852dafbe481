import { readdirSync, readFileSync } from "node:fs";
import { defineConfig, type Plugin, type UserConfig } from "vite";
import * as limits from "./contract/choices.ts";
import { finishBuild } from "./scripts/finish-build.ts";
import { type ReplyShapes, readReplyShapes } from "./scripts/reply-shapes.ts";
import { demonstrationTexts } from "./src/demonstration/texts.ts";

declare global {
  /** True only in the build without a server; code behind it is left out of the shipped one. */
  const __DEMONSTRATION__: boolean;
  /** What replies are made whole with */
  const __REPLY_SHAPES__: ReplyShapes;
}

const server = `http://127.0.0.1:${process.env.PORT || 3100}`;

export default defineConfig(async ({ mode }): Promise<UserConfig> => {
  const demonstration = mode === "demonstration";
  return {
    base: "./",
    define: { __DEMONSTRATION__: JSON.stringify(demonstration), __REPLY_SHAPES__: await readReplyShapes() },
    plugins: [
      includes(),
      classicScript(),
      !demonstration && publicPage(),
      demonstration && reworded(demonstrationTexts),
      finishBuild({
        compresses: !demonstration,
        replacementCount: demonstration ? demonstrationTexts.length : 0,
      }),
    ],
    css: { postcss: { plugins: [{ postcssPlugin: "spelled-out-selectors", Rule: spellOut }] } },
    build: {
      outDir: demonstration ? "dist-demo" : "dist",
      // Chrome 80 knows all of ES2020, and errs only in `f?.(...list, last)`, which the linter refuses.
      target: ["es2020", "safari14"],
      // One script by design: a page opened from a phone's own files can load nothing on demand.
      chunkSizeWarningLimit: 1000,
      cssCodeSplit: false,
      modulePreload: false,
      assetsInlineLimit: 8_192,
      rolldownOptions: {
        // The simulation and its sample texts stay out of the build with a server.
        treeshake: { moduleSideEffects: [{ test: /demonstration|starting-data/, sideEffects: false }] },
        output: { format: "iife" },
        // Compressing takes most of the build's time, which is no reason for a warning.
        checks: { bundlerTimings: false },
      },
    },
    server: { proxy: { "/api": server, "/health": server } },
    preview: { port: Number(process.env.PORT) || 3200, strictPort: true },
  };
});

/**
 * Old web views know `:is()` only under other names, and weigh it differently there, so that other rules would
 * win in the built app than in development. Hence `:is(a, b) c` becomes `a c, b c` for everyone.
 */
function spellOut(rule: { selectors: string[] }) {
  rule.selectors = rule.selectors.flatMap(choicesOf);
}

function choicesOf(selector: string): string[] {
  const [, before = "", choices, after = ""] = /^(|.*?[^(]):is\(([^()]*)\)(.*)$/s.exec(selector) ?? [];
  if (choices === undefined) return [selector];
  return choices.split(",").flatMap((choice) => choicesOf(before + choice.trim() + after));
}

/**
 * Each screen's fixed elements stand beside its code, and `<include src="src/…" />` takes all that fit into the page.
 * They name a limit as the code does: `${SHORTEST_PASSWORD}`.
 */
function includes(): Plugin {
  const included = /<include src="([^"]+)" \/>/g;
  return {
    name: "includes",
    transformIndexHtml: {
      order: "pre",
      handler: (page) =>
        page
          .replace(included, (_tag, pattern: string) => contentOf(pattern))
          .replace(/\$\{(\w+)\}/g, (_name, name: string) => limitOf(name)),
    },
    // Vite knows only the page itself, and would not reload it for its parts.
    hotUpdate({ file }) {
      if (file.endsWith(".html")) this.environment.hot.send({ type: "full-reload" });
    },
  };
}

function limitOf(name: string): string {
  const limit = new Map<string, unknown>(Object.entries(limits)).get(name);
  if (typeof limit !== "number") throw new Error(`contract/choices.ts has no limit ${name}`);
  return String(limit);
}

function contentOf(pattern: string): string {
  const fits = new RegExp(`^${pattern.replace(/\*/g, "[^/]+")}$`);
  return readdirSync("src", { recursive: true, encoding: "utf8" })
    .map((name) => `src/${name.replace(/\\/g, "/")}`)
    .filter((path) => fits.test(path))
    .sort()
    .map((path) => readFileSync(path, "utf8"))
    .join("");
}

/** Replaces texts in the app's sources. One that is no longer there has been edited, and stops the build. */
function reworded(texts: [string, string][]): Plugin {
  const missing = new Set(texts.map(([text]) => text));
  return {
    name: "reworded",
    apply: "build",
    transform: {
      filter: { id: /\/src\/.*\.ts$/ },
      handler(source) {
        for (const text of missing) if (source.includes(text)) missing.delete(text);
        return texts.reduce((code, [text, other]) => code.split(text).join(other), source);
      },
    },
    buildEnd(error) {
      if (!error && missing.size > 0)
        this.error(
          `Texts to replace were not found, see src/demonstration/texts.ts: ${[...missing].join(" | ")}`,
        );
    },
  };
}

/**
 * The same page without the word that it is a preview, for a server that names its operator: a card that is shared in a
 * chat shows the title as it was sent, whatever the app makes of it later.
 */
function publicPage(): Plugin {
  return {
    name: "public-page",
    apply: "build",
    generateBundle: {
      order: "post",
      handler(_options, bundle) {
        const page = bundle["index.html"];
        if (page?.type !== "asset") return;
        const source = String(page.source).replace("<title>榕帆集本地预览", "<title>榕帆集");
        this.emitFile({ type: "asset", fileName: "public.html", source });
      },
    },
  };
}

/** A page opened from a phone's own files may load neither modules nor anything marked `crossorigin`. */
function classicScript(): Plugin {
  return {
    name: "classic-script",
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler: (page) =>
        page
          .replace(/<script type="module" crossorigin/g, "<script defer")
          .replace(/<link rel="stylesheet" crossorigin/g, '<link rel="stylesheet"'),
    },
  };
}
