/** One figure, beside its baseline of the same run where there is one. It is met when all of its aims are. */
export type Row = { what: string; measured: number; unit: string } & (
  | { baseline?: undefined; aim?: Aim; ratio?: undefined }
  | { baseline: [value: number, what: string]; aim?: Aim; ratio?: Aim }
);

/** A limit for the figure itself (`aim`), or for the figure divided by its baseline (`ratio`). */
export type Aim = [keyof typeof comparisons, limit: number];

const comparisons = {
  "<": (value: number, limit: number) => value < limit,
  "≤": (value: number, limit: number) => value <= limit,
  "≥": (value: number, limit: number) => value >= limit,
};

/** For a time that must not grow with the data. The half is room for noise. */
export const NO_GROWTH: Aim = ["≤", 1.5];

export const TABLE_HEAD = "| 结果 | 项目 | 实测 | 基线 | 目标 |\n|---|---|---|---|---|";

/** A row as a line of a Markdown table. The aims' texts come from the numbers that are compared. */
export function judge({ what, measured, unit, baseline, aim, ratio }: Row) {
  const times = baseline ? measured / baseline[0] : Number.NaN;
  const checks = [
    ratio && check(times, ratio, `倍（实为 ${times.toFixed(2)}）`),
    aim && check(measured, aim, unit),
  ].filter((one) => one !== undefined);
  const verdict = checks.length === 0 ? "无目标" : checks.every(({ isMet }) => isMet) ? "达标" : "未达标";
  const cells = [
    verdict,
    what,
    `${rounded(measured)} ${unit}`,
    baseline ? `${rounded(baseline[0])} ${unit}，${baseline[1]}` : "–",
    checks.map(({ text }) => text).join("；") || "–",
  ];
  return { verdict, line: `| ${cells.join(" | ")} |` } as const;
}

function check(value: number, [comparison, limit]: Aim, unit: string) {
  const isMet = comparisons[comparison](value, limit);
  return { isMet, text: `${isMet ? "✓" : "✗"} ${comparison} ${limit} ${unit}` };
}

const rounded = (value: number) => Number(value.toFixed(value < 100 ? 1 : 0));
