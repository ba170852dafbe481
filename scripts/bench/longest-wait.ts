import type { Row } from "./rows";

/** The slowest answer that somebody else gets until a piece of work is over, in milliseconds. */
export async function longestWait(address: string, isOver: () => boolean) {
  let longest = 0;
  while (!isOver()) {
    const start = performance.now();
    await (await fetch(`${address}/health`)).text();
    longest = Math.max(longest, performance.now() - start);
    await new Promise((done) => setTimeout(done, 10));
  }
  return longest;
}

/** Heavy work must not block the others. */
export function waitRow(work: string, longestMs: number, calmMs: number): Row {
  return {
    what: `${work}期间他人的最慢请求`,
    measured: longestMs,
    unit: "ms",
    baseline: [calmMs, "空闲时同样长的时间里"],
    ratio: ["≤", 10],
  };
}
