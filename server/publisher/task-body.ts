import type { TaskBody } from "../../contract/publishing";
import { centsOfYuanText, MICROS_PER_CENT, plainYuan } from "../../rules/money";
import { projectKey } from "../../rules/projects";
import type { TaskFault } from "../../rules/publishing-checks";
import { unitRewardCents } from "../../rules/task-charges";
import { plainTexts } from "../../rules/task-texts";
import { Refusal } from "../base/refusal";
import type { Task } from "../database/schema";

/** What the form says, as the columns of a task that nobody has signed up for. */
export function columnsOf(body: TaskBody) {
  const { description, taskUrl, stepDetails, device = "all", regionMode } = body;
  // Texts that no screen shows beside the steps would still be sent to everybody.
  const { steps, proofRequirements } = stepDetails.length > 0 ? plainTexts(stepDetails) : body;
  const regions = regionMode === "all" ? "" : body.regions;
  const isOnce = body.repeatMode === "once";
  return {
    title: body.title,
    category: body.category,
    bountyName: body.bountyName,
    projectKey: projectKey(body.bountyName),
    content: { description, taskUrl, steps, stepDetails, proofRequirements, device, regionMode, regions },
    unitRewardMicros: (centsOfYuanText(body.unitReward) ?? 0) * MICROS_PER_CENT,
    totalSlots: body.totalSlots,
    availableSlots: body.totalSlots,
    submitLimitMinutes: body.submitLimitMinutes,
    reviewLimitMinutes: body.reviewLimitMinutes,
    repeatMode: body.repeatMode,
    repeatMax: isOnce ? 1 : body.repeatMax,
    hideSameProject: isOnce && body.hideSameBountyAfterCompletion,
  };
}

/** The other way round: a stored task as its form would send it. */
export function bodyOf(task: Task): TaskBody {
  const { title, category, bountyName, totalSlots, submitLimitMinutes, reviewLimitMinutes } = task;
  return {
    ...task.content,
    title,
    category,
    bountyName,
    unitReward: plainYuan(unitRewardCents(task)),
    totalSlots,
    submitLimitMinutes,
    reviewLimitMinutes,
    repeatMode: task.repeatMode,
    repeatMax: task.repeatMax,
    hideSameBountyAfterCompletion: task.hideSameProject,
  };
}

/** The details let the form go to the field. */
export function refuseFault(fault: TaskFault | null) {
  if (!fault) return;
  const { message, ...details } = fault;
  throw new Refusal("INPUT_INVALID", message, { details });
}
