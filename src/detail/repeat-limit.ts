/*
 * Turns a task's repeat setting into one line of text, where hiding similar tasks outweighs the
 * mode.
 */
import type { RepeatMode } from "../../contract/tasks";

interface RepeatSetting {
  mode?: RepeatMode | "multi";
  max?: number;
}

/** How often a worker may do a task, in one line. */
export function repeatLimitLabel(
  { mode = "once", max = 0 }: RepeatSetting = {},
  { hideSame = false, count = 0 } = {},
): string {
  const limit = Math.max(0, Number(max) || 0);
  const times = Math.max(1, limit);
  if (hideSame) return `次数限制：屏蔽同类 · ${times}次`;
  if (mode === "daily") return `次数限制：每日一次 · 共${times}天（每天最多1次）`;
  if (mode !== "unlimited" && mode !== "multi") return `次数限制：每人一次 · ${times}次`;
  // Kept within 0 and the limit: 5 done of 3 reads 3/3.
  const done = Math.min(Math.max(0, count), limit);
  return `次数限制：每人多次 · ${limit > 0 ? `${limit}次（已完成${done}/${limit}）` : "不限制"}`;
}
