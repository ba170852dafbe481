import { readdirSync, statSync } from "node:fs";
import type { Bench } from "./measurement";

/** What a phone has to load, as the build has compressed it. */
export function sizes({ report }: Pick<Bench, "report">) {
  const kilobytes = (file: string) => statSync(`dist/${file}`).size / 1000;
  const built = readdirSync("dist", { recursive: true, encoding: "utf8" });
  for (const compressed of built.filter((file) => file.endsWith(".br"))) {
    const file = compressed.slice(0, -".br".length);
    report({
      what: `${file}，brotli 压缩后`,
      measured: kilobytes(compressed),
      unit: "kB",
      baseline: [kilobytes(file), "压缩前"],
    });
  }
}
