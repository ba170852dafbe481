import type { Reply } from "../../contract/endpoint";
import type { ListOwnTasks, ReadPublisherFigures } from "../../contract/publisher";
import type { AdjustTask } from "../../contract/publishing";
import { taskStatuses } from "../../contract/statuses";
import type { BarMember } from "../../contract/stores";
import type { OwnTask, TaskStatus } from "../../contract/tasks";
import type { SendRemediation, ViolationSubmission } from "../../contract/violations";
import { centsOfYuanText, MICROS_PER_CENT, unusedFunds, yuan } from "../../rules/money";
import {
  higherPriceCharge,
  higherPriceFault,
  moreSlotsCharge,
  moreSlotsFault,
  unitRewardCents,
} from "../../rules/task-charges";
import { taskDisplayNo } from "../../rules/task-number";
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
  "GET /publisher/tasks": listTasks,
  "GET /publisher/figures": readFigures,
  "POST /publisher/tasks/:id/pause": ({ id }: OnTask) =>
    leaveOffer(taskFor(id, "pause"), { status: "paused", pausedAt: new Date().toISOString() }, "task-pause"),
  "POST /publisher/tasks/:id/resume": ({ id }: OnTask) =>
    changeTask(taskFor(id, "resume"), { status: "active", pausedAt: null }, "task-resume"),
  "POST /publisher/tasks/:id/end"({ id }: OnTask) {
    refuse(endObstacles(ownTaskOf(id)).join("；"));
    return endTask(ownTaskOf(id));
  },
  "POST /publisher/tasks/:id/adjust": ({ id, body: { additionalSlots, newUnitReward = "" } }: OnTask) =>
    additionalSlots
      ? addSlots(taskFor(id, "adjust"), additionalSlots)
      : raisePrice(taskFor(id, "adjust"), centsOfYuanText(newUnitReward) ?? 0),
  "DELETE /publisher/tasks/:id"({ id }: OnTask) {
    const { tasks } = published();
    tasks.splice(tasks.indexOf(taskFor(id, "remove")), 1);
    savePublished();
  },
  "POST /publisher/tasks/:id/violation/remediation": fileStatement("remediation"),
  "POST /publisher/tasks/:id/violation/appeal": fileStatement("appeal"),
  "GET /blacklist": () => ({ items: published().blacklist }),
  "PUT /blacklist/:id"({ id, body: { reason } }: SimulatedRequest<typeof BarMember>) {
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

export function taskFor(id: string, act: Parameters<typeof allows>[1], fault = "任务状态已变化"): OwnTask {
  const task = ownTaskOf(id);
  refuse(!allows(task, act) && fault);
  return task;
}

const sum = <Item>(items: Item[], of: (item: Item) => number) =>
  items.reduce((total, item) => total + of(item), 0);

function listTasks({ query }: SimulatedRequest): Reply<typeof ListOwnTasks> {
  const { tasks } = published();
  const search = query.get("search")?.toLowerCase() ?? "";
  const isFound = ({ id, title, bountyName, category, privateNote, violation }: OwnTask) =>
    [
      taskDisplayNo(id),
      title,
      bountyName,
      category,
      privateNote,
      violation?.case.caseNo,
      violation?.case.reason,
    ]
      .join("\n")
      .toLowerCase()
      .includes(search);
  const urgency = (task: OwnTask) =>
    !allows(task, "adjust") ? 3 : task.availableSlots === 0 ? 0 : task.applicationCounts.pending > 0 ? 1 : 2;
  const counted = (name: keyof OwnTask["applicationCounts"]) =>
    sum(tasks, (task) => task.applicationCounts[name]);
  const having = (status: string) => tasks.filter((task) => task.status === status);
  const wanted = query.get("status");
  return {
    items: (wanted ? having(wanted) : tasks).filter(isFound).sort((a, b) => urgency(a) - urgency(b)),
    nextBefore: null,
    taskCounts: Object.fromEntries(taskStatuses.map((status) => [status, having(status).length])) as Record<
      TaskStatus,
      number
    >,
    applicationCounts: {
      doing: counted("doing"),
      pending: counted("pending"),
      approved: counted("approved"),
      member_rejected: counted("member_rejected"),
      appealed: counted("appealed"),
    },
  };
}

function readFigures(): Reply<typeof ReadPublisherFigures> {
  const { tasks, submissions, operations } = published();
  const figuresOf = (some: typeof submissions) => ({
    signUpCount: some.length,
    submissionCount: sum(some, ({ revision }) => revision),
    approvedCount: some.filter(({ status }) => status === "approved").length,
  });
  const running = tasks.filter((task) => allows(task, "take_down"));
  return {
    totals: {
      ...figuresOf(submissions),
      autoApprovedCount: submissions.filter(({ autoApproved }) => autoApproved).length,
      refundableCents: sum(running, (task) => unusedFunds(task).totalCents),
      settledCents: sum(tasks, (task) => task.usedRewardCents + task.usedServiceFeeCents),
    },
    tasks: tasks.map((task) => ({ ...task, ...figuresOf(submissionsOf(task)) })),
    nextBefore: null,
    operations: operations.slice(0, 20),
  };
}

function addSlots(task: OwnTask, count: number) {
  refuse(moreSlotsFault(task, count));
  const charge = moreSlotsCharge(task, count);
  countPaidOperation(`${task.id}:increase`, "modify", charge.totalCents);
  const line = worded("任务加量支付", [`增加${count}份`, "赏金及服务费"], "已支付");
  payForTask(task, "task_adjust", charge, line);
  const detail = `+${count}份 · 已支付${yuan(charge.totalCents)}`;
  return changeTask(task, { totalSlots: task.totalSlots + count }, "task-increase", detail);
}

function raisePrice(task: OwnTask, priceCents: number) {
  const increaseCents = priceCents - unitRewardCents(task);
  refuse(higherPriceFault(task, increaseCents));
  const charge = higherPriceCharge(task, increaseCents);
  const { doing, pending } = task.applicationCounts;
  const raise = [`${charge.quantity}份`, `每份+${yuan(increaseCents)}`];
  const raisedSlots = `含进行中${doing}、待审核${pending}、剩余${task.availableSlots}`;
  payForTask(task, "task_adjust", charge, worded("任务加价支付", [...raise, raisedSlots], "已支付"));
  const raised = (priced: { unitRewardMicros: string }) =>
    String((unitRewardCents(priced) + increaseCents) * MICROS_PER_CENT);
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
    violation?.submissions.unshift(submission);
    savePublished();
    return { submission };
  };
}

function readmit(memberId: string) {
  published().blacklist = published().blacklist.filter(({ id }) => id !== memberId);
}

const memberNameOf = (id: string) =>
  published().submissions.find(({ memberId }) => memberId === id)?.memberName ?? id;

function logAboutMember(id: string, operation: string) {
  logOperation({ id: "", title: memberNameOf(id) }, operation, id);
  savePublished();
}
