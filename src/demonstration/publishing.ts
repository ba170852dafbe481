/*
 * Takes a task from draft to platform review. `termsOf` turns a request body into stored terms and
 * `bodyOf` turns a task back into a body, so drafts, edits and the final check share one shape. A
 * draft has only to pass `excessFault`; the full `publishingFault` check waits until submission,
 * which then counts the operation, pays and changes the status, in that order.
 */
import type { CreateTask, EditTask, SubmitTask, TaskBody } from "../../contract/publishing";
import type { OwnTask } from "../../contract/tasks";
import { centsOfYuanText, MICROS_PER_CENT, plainYuan, yuanText } from "../../rules/money";
import { projectKey } from "../../rules/projects";
import { excessFault, publishingFault } from "../../rules/publishing-checks";
import { slotsCharge, unitRewardCents } from "../../rules/task-charges";
import type { SimulatedRequest } from "../client/demonstration";
import { livePlan } from "./commerce";
import { countPaidOperation } from "./publish-quota";
import { changeTask, logOperation, payForTask, published, savePublished } from "./publisher";
import { refuse, taskFor } from "./publisher-center";
import { newOwnTask } from "./sample-publisher";
import { tasksNow } from "./tasks";
import { worded } from "./wallet";

/** Posting a task without a server, by the server's rules. The page's host decides on it for the platform. */
export const publishingAnswers = {
  "GET /project-names": searchNames,
  "POST /tasks": createDraft,
  "PATCH /publisher/tasks/:id": edit,
  "POST /tasks/:id/submit-review": submitForReview,
};

const NOT_CHANGEABLE = "按平台规则，仅草稿或平台驳回的任务可以修改";

function searchNames({ query }: SimulatedRequest) {
  const key = projectKey(query.get("search") ?? "");
  const names = [...new Set(tasksNow().map(({ bountyName }) => bountyName))];
  // Without `key &&` an empty search would match every name, since each string includes the empty
  // one.
  const found = names.filter((name) => key && projectKey(name).includes(key));
  return { items: found.slice(0, 30).map((name) => ({ id: name, name })) };
}

/**
 * The three members taken out of the body here are kept off the stored task.
 */
function createDraft({
  body: { intent, sourceTaskId, idempotencyKey, ...body },
}: SimulatedRequest<typeof CreateTask>) {
  const task = newOwnTask(termsOf(body));
  published().tasks.unshift(task);
  logOperation(task, "task-draft");
  savePublished();
  return { task };
}

function edit({
  id,
  body: { expectedVersion, idempotencyKey, ...changes },
}: SimulatedRequest<typeof EditTask>) {
  const task = taskFor(id, "edit", NOT_CHANGEABLE);
  // The changes are laid over the whole current body, so the limits are checked on the task as it
  // will be, and an edit without a price keeps the old one.
  return changeTask(task, termsOf({ ...bodyOf(task), ...changes }));
}

function submitForReview({ id }: SimulatedRequest<typeof SubmitTask>) {
  const task = taskFor(id, "submit", NOT_CHANGEABLE);
  refuse(publishingFault(bodyOf(task))?.message ?? null);
  const { planId, benefits } = livePlan();
  const charge = slotsCharge(unitRewardCents(task), task.totalSlots, benefits.publisherServiceFeeBps);
  // The status is read before `changeTask` overwrites it: a draft counts as a publication, a
  // rejected task as a modification.
  countPaidOperation(id, task.status === "draft" ? "publish" : "modify", charge.totalCents);
  const parts = `赏金¥${yuanText(charge.rewardCents)}＋服务费¥${yuanText(charge.feeCents)}`;
  payForTask(task, "task_publish_payment", charge, worded("发布任务支付资金", [parts], "已支付"));
  // What was paid for a rejected listing has come back: its funds begin anew.
  const funds = { rewardBudgetCents: charge.rewardCents, serviceFeeCents: charge.feeCents, refundedCents: 0 };
  const plan = { publisherBenefitPlanId: planId, publisherServiceFeeBps: benefits.publisherServiceFeeBps };
  const line = `支付 ¥${yuanText(charge.totalCents)}`;
  // `funds` replaces what `payForTask` has just added up. With 1000 cents left on the books from a
  // rejected round and a new reward of 1200, the budget stands at 2200 for a moment and is stored
  // as 1200.
  return changeTask(task, { status: "platform_review", ...funds, ...plan }, "task-submit", line);
}

const bodyOf = (task: OwnTask): TaskBody => ({ ...task, unitReward: plainYuan(unitRewardCents(task)) });

function termsOf(body: TaskBody): Partial<OwnTask> {
  refuse(excessFault(body)?.message ?? null);
  const { unitReward, ...terms } = body;
  // A price that cannot be read is stored as zero instead of being refused here.
  return { ...terms, unitRewardMicros: String((centsOfYuanText(unitReward) ?? 0) * MICROS_PER_CENT) };
}
