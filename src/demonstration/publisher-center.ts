/*
 * Answers a publisher's requests out of the record that `published()` keeps in memory and on the
 * device. A handler first fetches the task through `taskFor` or `ownTaskOf`, which throw before
 * anything has changed. Task changes then go to `changeTask`, `leaveOffer` or `endTask`, which
 * raise the version, write the log and store the record; deletions, statements and the blacklist
 * store it without them. The two paid adjustments check and pay before the slots or the price
 * change.
 */
import type { Reply } from "../../contract/endpoint";
import type { ListOwnTasks, ReadPublisherFigures } from "../../contract/publisher";
import type { AdjustTask } from "../../contract/publishing";
import type { BarMember } from "../../contract/stores";
import type { OwnTask } from "../../contract/tasks";
import type { SendRemediation, ViolationSubmission } from "../../contract/violations";
import { centsOfYuanText, MICROS_PER_CENT, yuan } from "../../rules/money";
import { publisherFigures, taskList } from "../../rules/own-tasks";
import {
  higherPriceCharge,
  higherPriceFault,
  moreSlotsCharge,
  moreSlotsFault,
  unitRewardCents,
} from "../../rules/task-charges";
import { allows, endObstacles, statementObstacle } from "../../rules/task-states";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { countPaidOperation } from "./publish-quota";
import {
  changeTask,
  endTask,
  leaveOffer,
  logOperation,
  ownTaskOf,
  payForTask,
  published,
  savePublished,
  submissionsOf,
} from "./publisher";
import { worded } from "./wallet";

type OnTask<Endpoint extends typeof AdjustTask | typeof SendRemediation = typeof AdjustTask> =
  SimulatedRequest<Endpoint>;

/** The publisher's center without a server, by the server's rules. */
export const centerAnswers = {
  "GET /publisher/tasks": ({ query }: SimulatedRequest): Reply<typeof ListOwnTasks> =>
    taskList(published().tasks, { status: query.get("status") ?? "", search: query.get("search") ?? "" }),
  "GET /publisher/figures": (): Reply<typeof ReadPublisherFigures> => ({
    ...publisherFigures(published().tasks, published().submissions),
    operations: published().operations.slice(0, 20),
  }),
  "POST /publisher/tasks/:id/pause": ({ id }: OnTask) =>
    leaveOffer(taskFor(id, "pause"), { status: "paused", pausedAt: new Date().toISOString() }, "task-pause"),
  "POST /publisher/tasks/:id/resume": ({ id }: OnTask) =>
    changeTask(taskFor(id, "resume"), { status: "active", pausedAt: null }, "task-resume"),
  "POST /publisher/tasks/:id/end"({ id }: OnTask) {
    // The obstacles are joined into one message. An empty list joins to an empty string, which
    // `refuse` lets pass.
    refuse(endObstacles(ownTaskOf(id)).join("；"));
    return endTask(ownTaskOf(id));
  },
  "POST /publisher/tasks/:id/adjust": ({ id, body: { additionalSlots, newUnitReward = "" } }: OnTask) =>
    additionalSlots
      ? addSlots(taskFor(id, "adjust"), additionalSlots)
      : raisePrice(taskFor(id, "adjust"), centsOfYuanText(newUnitReward) ?? 0),
  "DELETE /publisher/tasks/:id"({ id }: OnTask) {
    const { tasks } = published();
    // `taskFor` throws for an unknown id or a forbidden act before the splice runs, and returns
    // the stored object itself, so `indexOf` finds it. The task's sign-ups stay in the record.
    tasks.splice(tasks.indexOf(taskFor(id, "remove")), 1);
    savePublished();
  },
  "POST /publisher/tasks/:id/violation/remediation": fileStatement("remediation"),
  "POST /publisher/tasks/:id/violation/appeal": fileStatement("appeal"),
  "GET /blacklist": () => ({ items: published().blacklist }),
  "PUT /blacklist/:id"({ id, body: { reason } }: SimulatedRequest<typeof BarMember>) {
    // Takes out an earlier entry first, so barring somebody twice leaves one entry, at the front
    // and with the latest reason.
    readmit(id);
    published().blacklist.unshift({
      id,
      publicId: id,
      displayName: memberNameOf(id),
      reason,
      createdAt: new Date().toISOString(),
    });
    logAboutMember(id, "member-blacklist");
  },
  "DELETE /blacklist/:id"({ id }: SimulatedRequest<typeof BarMember>) {
    readmit(id);
    logAboutMember(id, "member-unblacklist");
  },
};

export function refuse(fault: string | null | false) {
  if (fault) throw refusal(fault);
}

/**
 * An unknown id is refused with 404 before the act is looked at. What callers assign to the
 * returned task changes the record and goes into the next save.
 */
export function taskFor(id: string, act: Parameters<typeof allows>[1], fault = "任务状态已变化"): OwnTask {
  const task = ownTaskOf(id);
  refuse(!allows(task, act) && fault);
  return task;
}

function addSlots(task: OwnTask, count: number) {
  refuse(moreSlotsFault(task, count));
  const charge = moreSlotsCharge(task, count);
  // The operation id gets the time appended, so a later increase of the same task counts as an
  // operation of its own. `raisePrice` has no such step and uses none of the day's quota.
  countPaidOperation(`${task.id}:increase`, "modify", charge.totalCents);
  const line = worded("任务加量支付", [`增加${count}份`, "赏金及服务费"], "已支付");
  payForTask(task, "task_adjust", charge, line);
  const detail = `+${count}份 · 已支付${yuan(charge.totalCents)}`;
  // `availableSlots` is not set here, because saving recounts it from `totalSlots`: going from 10
  // to 15 frees five more places.
  return changeTask(task, { totalSlots: task.totalSlots + count }, "task-increase", detail);
}

function raisePrice(task: OwnTask, priceCents: number) {
  // The caller passes the new price, but the rules work on the rise: from 200 to 250 cents it is
  // 50. A price text that cannot be read arrives as 0 and so gives no positive rise.
  const increaseCents = priceCents - unitRewardCents(task);
  refuse(higherPriceFault(task, increaseCents));
  const charge = higherPriceCharge(task, increaseCents);
  const { doing, pending } = task.applicationCounts;
  const raise = [`${charge.quantity}份`, `每份+${yuan(increaseCents)}`];
  const raisedSlots = `含进行中${doing}、待审核${pending}、剩余${task.availableSlots}`;
  payForTask(task, "task_adjust", charge, worded("任务加价支付", [...raise, raisedSlots], "已支付"));
  const raised = (priced: { unitRewardMicros: string }) =>
    String((unitRewardCents(priced) + increaseCents) * MICROS_PER_CENT);
  // Sign-ups carry their own copy of the price. Those with status `doing` or `pending` rise by the
  // same amount as the task, the others keep theirs. `changeTask` below stores them all.
  for (const { status, taskSnapshot } of submissionsOf(task)) {
    if (status === "doing" || status === "pending") taskSnapshot.unitRewardMicros = raised(taskSnapshot);
  }
  return changeTask(
    task,
    { unitRewardMicros: raised(task) },
    "task-increase-price",
    [...raise, `已支付${yuan(charge.totalCents)}`].join(" · "),
  );
}

function fileStatement(submissionType: ViolationSubmission["submissionType"]) {
  return ({ id, body: { statement } }: OnTask<typeof SendRemediation>): Reply<typeof SendRemediation> => {
    const { violation } = ownTaskOf(id);
    refuse(violation ? statementObstacle(violation, submissionType, new Date()) : "任务已不在违规下架状态");
    const submission = {
      id: newId<"statement">(),
      submissionType,
      statement,
      status: "pending",
      resolution: "",
    } as const;
    // A missing violation was refused above. Saving without `changeTask` leaves the task's version
    // and the log as they are.
    violation?.submissions.unshift(submission);
    savePublished();
    return { submission };
  };
}

/**
 * Puts a new array in the record and does not save; both callers do so through `logAboutMember`.
 */
function readmit(memberId: string) {
  published().blacklist = published().blacklist.filter(({ id }) => id !== memberId);
}

const memberNameOf = (id: string) =>
  published().submissions.find(({ memberId }) => memberId === id)?.memberName ?? id;

/**
 * The empty task id marks a line that belongs to no task. Without a known name the member's id
 * serves as the title too, so the detail reads `m7 · m7`.
 */
function logAboutMember(id: string, operation: string) {
  logOperation({ id: "", title: memberNameOf(id) }, operation, id);
  savePublished();
}
