import type { SchedulePlan } from "../contract/promotion";
import { addMinutes } from "./deadlines";
import { firstRunAfter, periodAt, planStates, type Schedule } from "./plans";
import { HOUR_SECONDS, secondsLeft, TOP_TIME_SHORT } from "./promotion";

export interface RunningPlan extends Schedule, Pick<SchedulePlan, "enabled" | "lastStatus" | "lastMessage"> {
  nextRunAt: Date;
  /** Since it was last saved */
  runs: number;
}

/** The task of a plan. Pinning and refreshing spend bought stock, and answer false when that is short. */
interface PlannedTask {
  isListed: boolean;
  toppedUntil: Date | null;
  pin: (hours: number) => boolean;
  refresh: () => boolean;
}

/** The sweep comes a little after its time: the run at the end of a period may be this late. */
const DELAY_MINUTES = 2;

/** Carries out a plan that is due, and gives what changes in it. */
export function runPlan(plan: RunningPlan, task: PlannedTask, now: Date): Partial<RunningPlan> {
  const hasWaited = plan.lastStatus === "waiting";
  const latest = addMinutes(periodAt(plan, now).end, hasWaited ? 0 : DELAY_MINUTES);
  if (plan.type === "refresh" && now > latest) return periodPassed(plan, now);
  if (!task.isListed) return { lastStatus: "waiting", lastMessage: "任务暂非展示中，计划保留且未扣除资源" };
  const lastMessage =
    plan.type === "top" ? runTop(plan, task, now) : task.refresh() && "已使用1次刷新包完成定时刷新";
  if (!lastMessage)
    return failed(plan.type === "top" ? TOP_TIME_SHORT : "自动刷新需要刷新包，请先购买刷新包");
  const nextRunAt = firstRunAfter(plan, now, hasWaited ? now : plan.nextRunAt);
  return {
    lastStatus: "success",
    lastMessage,
    runs: plan.runs + 1,
    ...(nextRunAt ? { nextRunAt } : { enabled: false }),
  };
}

function periodPassed(plan: RunningPlan, now: Date): Partial<RunningPlan> {
  const nextRunAt = firstRunAfter(plan, now);
  if (nextRunAt) return { ...planStates.scheduled, nextRunAt };
  if (plan.runs === 0) return failed("执行时段已过，未扣除刷新包");
  return { enabled: false, lastStatus: "success", lastMessage: "本次定时刷新计划已完成" };
}

const failed = (lastMessage: string) => ({ enabled: false, lastStatus: "failed" as const, lastMessage });

/** Gives the sentence that tells of the success. */
function runTop({ durationHours, repeatMode }: RunningPlan, task: PlannedTask, now: Date): string | false {
  let hours = durationHours ?? 0;
  // A daily plan of more than 24 hours finds its task still pinned by the run of the day before: it only adds the
  // hours that are missing.
  if (repeatMode === "daily" && hours > 24)
    hours -= Math.round(secondsLeft(task.toppedUntil, now) / HOUR_SECONDS);
  if (hours <= 0) return "置顶仍在生效，未扣除置顶时长";
  return task.pin(hours) && `已执行 ${hours} 小时置顶 · 置顶库存`;
}
