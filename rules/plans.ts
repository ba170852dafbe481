import { TOP_HOURS_FAULT } from "../contract/choices";
import type { PlanFields, SchedulePlan } from "../contract/promotion";
import type { TaskStatus } from "../contract/tasks";
import { addHours, addMinutes } from "./deadlines";
import { areTopHours } from "./promotion";

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

/** When a plan runs. Start and end stay as they were saved: a daily plan repeats them every 24 hours. */
export interface Schedule
  extends Pick<SchedulePlan, "type" | "repeatMode" | "durationHours" | "intervalMinutes"> {
  startsAt: Date;
  endsAt: Date | null;
}

/** A schedule with its first run, or what is wrong with the form. A plan that is edited may keep a start gone by. */
export function scheduleOf(
  type: Schedule["type"],
  fields: PlanFields,
  now: Date,
  savedStart?: Date,
): (Schedule & { nextRunAt: Date }) | { fault: string } {
  const { repeatMode = "once", durationHours = null, intervalMinutes = null } = fields;
  const [startsAt, endsAt] = [timeOf(fields.startsAt), timeOf(fields.endsAt)];
  const tooEarly = { fault: "开始时间不能早于当前时间" };
  if (!startsAt) return { fault: "请选择开始时间" };
  const keepsStart = startsAt.getTime() === savedStart?.getTime();
  if (!keepsStart && startsAt < addMinutes(now, -1)) return tooEarly;
  if (type === "top") {
    if (!areTopHours(durationHours)) return { fault: TOP_HOURS_FAULT };
  } else {
    if (!endsAt || endsAt <= startsAt) return { fault: "结束时间必须晚于开始时间" };
    if (endsAt > addHours(startsAt, 24)) return { fault: "单个刷新计划的执行时段不能超过24小时" };
    if (!intervalMinutes) return { fault: "请选择有效的刷新频率" };
  }
  const ofType =
    type === "top"
      ? { durationHours, endsAt: null, intervalMinutes: null }
      : { durationHours: null, endsAt, intervalMinutes };
  const schedule = { type, repeatMode, startsAt, ...ofType };
  const nextRunAt = keepsStart ? firstRunAfter(schedule, now) : startsAt;
  return nextRunAt ? { ...schedule, nextRunAt } : tooEarly;
}

function timeOf(iso = ""): Date | null {
  const time = new Date(iso);
  return time.getTime() > 0 && time.getUTCFullYear() < 9999 ? time : null;
}

export const planStates = {
  scheduled: { enabled: true, lastStatus: "scheduled", lastMessage: "等待到达执行时间" },
  paused: { enabled: false, lastStatus: "paused", lastMessage: "计划已暂停，暂停期间不会执行" },
  // A plan ends with its task.
  ended: { enabled: false, lastStatus: "paused", lastMessage: "任务已下架，计划已停用" },
  violated: { enabled: false, lastStatus: "paused", lastMessage: "任务已违规下架，计划已停用" },
} as const;

export const TOO_LATE_TO_RESUME = "计划执行时间已过，请编辑后重新启用";

/** Why a plan cannot be enabled beside the other plans of its task. */
export function roomFault(
  { status }: { status: TaskStatus },
  schedule: Schedule,
  others: (Schedule & { enabled: boolean })[],
): string | null {
  if (status === "ended") return "任务已下架，不能添加计划";
  const isTaken = others.some(
    (other) => other.enabled && other.type === schedule.type && overlap(other, schedule),
  );
  return isTaken ? "与已有计划时间冲突，请调整执行时间" : null;
}

/** Whether two plans claim the same time; they may touch. As soon as one is daily, only the time of day counts. */
function overlap(a: Schedule, b: Schedule): boolean {
  const apart = b.startsAt.getTime() - a.startsAt.getTime();
  if (a.repeatMode === "once" && b.repeatMode === "once") return apart < lengthMs(a) && -apart < lengthMs(b);
  const laterInTheDay = ((apart % DAY_MS) + DAY_MS) % DAY_MS;
  return laterInTheDay < lengthMs(a) || DAY_MS - laterInTheDay < lengthMs(b);
}

function lengthMs({ startsAt, endsAt, durationHours }: Schedule): number {
  return (endsAt ?? addHours(startsAt, durationHours ?? 0)).getTime() - startsAt.getTime();
}

/** The period of runs that began last, or the first one to come. That of a top is the moment of its one run. */
export function periodAt({ repeatMode, startsAt, endsAt }: Schedule, now: Date) {
  const days = Math.max(0, Math.floor((now.getTime() - startsAt.getTime()) / DAY_MS));
  const hours = repeatMode === "daily" ? days * 24 : 0;
  return { start: addHours(startsAt, hours), end: addHours(endsAt ?? startsAt, hours) };
}

/**
 * Null when the plan is over. Refreshes count their intervals from the start of their period, or from a later run in
 * it; the one at its end takes place, and those that were missed do not.
 */
export function firstRunAfter(schedule: Schedule, now: Date, lastRunAt?: Date): Date | null {
  const { start, end } = periodAt(schedule, now);
  if (start > now) return start;
  if (schedule.intervalMinutes) {
    const from = lastRunAt && lastRunAt > start ? lastRunAt : start;
    const intervals = Math.floor((now.getTime() - from.getTime()) / (schedule.intervalMinutes * MINUTE_MS));
    const next = addMinutes(from, (intervals + 1) * schedule.intervalMinutes);
    if (next <= end) return next;
  }
  return schedule.repeatMode === "daily" ? addHours(start, 24) : null;
}

/** "2小时置顶 · 每天重复" */
export function planRuleText(plan: Omit<Schedule, "startsAt" | "endsAt">): string {
  const what =
    plan.type === "top" ? `${plan.durationHours ?? 1}小时置顶` : `每${plan.intervalMinutes ?? 30}分钟刷新`;
  return `${what} · ${plan.repeatMode === "daily" ? "每天重复" : "单次执行"}`;
}
