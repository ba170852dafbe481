/*
 * Lets a publisher pause, resume, end or adjust his own task, each inside one transaction. A
 * handler locks the task first, then checks its state and the version the publisher saw, and only
 * then writes, so nothing it has judged can change in between. An adjustment either adds slots or
 * raises the price. Both work out a charge from the task as the publisher is shown it and go
 * through buy, which changes the task and takes the payment together.
 */
import { and, eq, inArray, sql } from "drizzle-orm";
import { AdjustTask, EndTask, PauseTask, ResumeTask } from "../../contract/publishing";
import { centsOfYuanText, MICROS_PER_CENT, yuanText } from "../../rules/money";
import {
  type Charge,
  higherPriceCharge,
  higherPriceFault,
  moreSlotsCharge,
  moreSlotsFault,
  unitRewardCents,
} from "../../rules/task-charges";
import { allows, endObstacles } from "../../rules/task-states";
import { clock } from "../base/clock";
import { conflict, invalid } from "../base/refusal";
import type { Tx } from "../database/connection";
import { applications, type Task } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { countAttempt, endOfToday } from "../http/attempts";
import { transact } from "../http/transact";
import { recordTaskOperation } from "../records/audit";
import { deadlinesFirst } from "../tasks/deadlines";
import { changeTask, checkVersion, lockOwnTask } from "../tasks/own-task";
import { ownTaskReply } from "../tasks/own-task-reply";
import { payForTask } from "../tasks/task-funds";
import { endTask, leaveOffer } from "../tasks/task-status";
import { ownDeadlinesFirst } from "./deadlines";

export const operationRoutes: Routes = async (app) => {
  answer(app, PauseTask, transact(pause), deadlinesFirst);
  answer(app, ResumeTask, transact(resume), ownDeadlinesFirst);
  answer(app, EndTask, transact(end), deadlinesFirst);
  answer(app, AdjustTask, transact(adjust), deadlinesFirst);
};

export async function pause(tx: Tx, { user, params, body, origin }: Asked<typeof PauseTask>) {
  const task = await lockOwnTask(tx, params.id, user.id);
  // The state is checked before the version, so a second press on an already paused task is told
  // that the status has changed.
  if (!allows(task, "pause")) throw conflict("任务状态已变化");
  checkVersion(task, body.expectedVersion);
  // Pausing goes through leaveOffer, while resuming writes its status with changeTask directly.
  await leaveOffer(tx, task, { status: "paused", pausedAt: clock.now() });
  await recordTaskOperation(tx, task.id, "task-pause", task.title, user.id);
  return { task: await ownTaskReply(tx, task.id, origin) };
}

async function resume(tx: Tx, { user, params, body, origin }: Asked<typeof ResumeTask>) {
  const task = await lockOwnTask(tx, params.id, user.id);
  if (!allows(task, "resume")) throw conflict("任务状态已变化");
  checkVersion(task, body.expectedVersion);
  // Clears pausedAt together with the status, so an active task carries no time of pausing.
  await changeTask(tx, task, { status: "active", pausedAt: null });
  await recordTaskOperation(tx, task.id, "task-resume", task.title, user.id);
  return { task: await ownTaskReply(tx, task.id, origin) };
}

async function end(tx: Tx, { user, params, body, origin }: Asked<typeof EndTask>) {
  const task = await lockOwnTask(tx, params.id, user.id);
  // Judged on the full reply, which also tells about the task's sign-ups, and not on the locked
  // row alone. All obstacles are joined into one message, so the publisher sees them at once.
  const obstacles = endObstacles(await ownTaskReply(tx, task.id, origin));
  if (obstacles.length > 0) throw conflict(obstacles.join("；"));
  checkVersion(task, body.expectedVersion);
  // The reply is read again afterwards, because the one used for the obstacles still describes the
  // running task.
  const refundedCents = await endTask(tx, task, user.id);
  return { task: await ownTaskReply(tx, task.id, origin), refundedCents };
}

type Adjusting = Asked<typeof AdjustTask>;

/** Each adjustment rounds its own fee: without end, small ones would bring inviters more than the task has paid. */
const ADJUSTMENTS_A_DAY = 200;

async function adjust(tx: Tx, asked: Adjusting) {
  const { additionalSlots, newUnitReward, expectedVersion } = asked.body;
  const task = await lockOwnTask(tx, asked.params.id, asked.user.id);
  // True when both fields are given or both are missing, so past this line exactly one of them is
  // set. A count of 0 is treated like a missing one.
  if (!additionalSlots === !newUnitReward) throw invalid("请填写加量份数或新的单价");
  if (!allows(task, "adjust"))
    throw conflict(`只有展示中或已暂停任务可以${additionalSlots ? "加量" : "加价"}`);
  checkVersion(task, expectedVersion);
  const refusal = () => "今日加量、加价次数已用完，请明天再试";
  const limit = { count: ADJUSTMENTS_A_DAY, until: endOfToday(), refusal };
  // Comes after the checks above, so a request they turn down does not reach the counter. The key
  // holds the user and not the task: all tasks of a publisher share the 200.
  await countAttempt(tx, `adjust:${asked.user.id}`, limit, asked.settings);
  if (additionalSlots) await addSlots(tx, task, additionalSlots, asked);
  // A text that yields no amount becomes 0, which makes the increase negative and leaves the
  // refusal to higherPriceFault.
  if (newUnitReward) await raisePrice(tx, task, centsOfYuanText(newUnitReward) ?? 0, asked);
  return { task: await ownTaskReply(tx, task.id, asked.origin) };
}

async function addSlots(tx: Tx, task: Task, additionalSlots: number, asked: Adjusting) {
  // Fault and charge are both taken from the reply, the same view from which the publisher's own
  // figure is worked out.
  const shown = await ownTaskReply(tx, task.id, asked.origin);
  const fault = moreSlotsFault(shown, additionalSlots);
  if (fault) throw invalid(fault);
  const charge = moreSlotsCharge(shown, additionalSlots);
  // Both numbers grow alike, so the slots already taken stay the same: 10 in total with 6 free
  // become 20 with 16 free.
  const changes = {
    totalSlots: task.totalSlots + additionalSlots,
    availableSlots: task.availableSlots + additionalSlots,
  };
  await buy(tx, task, changes, charge, asked, { additionalSlots });
  const line = `${task.title} · 加量 ${additionalSlots} 份，支付 ¥${yuanText(charge.totalCents)}`;
  await recordTaskOperation(tx, task.id, "task-increase", line, asked.user.id);
}

async function raisePrice(tx: Tx, task: Task, priceCents: number, asked: Adjusting) {
  // A worker's correction does not wait for the task's lock and could change the number of running orders, so these
  // are locked here, and only these are paid for.
  const isRunning = and(eq(applications.taskId, task.id), inArray(applications.status, ["doing", "pending"]));
  // Stays ahead of the price update and the charge, which must cover the same set of orders.
  const running = await tx
    .select({ id: applications.id })
    .from(applications)
    .where(isRunning)
    .for("no key update");
  // Replaces the counts that the reply has read for itself. The split does not matter here, so all
  // locked orders stand under doing. With six free slots and two running orders the increase is
  // paid for eight.
  const applicationCounts = { doing: running.length, pending: 0 };
  const shown = { ...(await ownTaskReply(tx, task.id, asked.origin)), applicationCounts };
  // Measured from the task's current price: 2.50 asked for a task at 2.00 is 50 cents, whatever
  // its orders were taken at.
  const increaseCents = priceCents - unitRewardCents(task);
  const fault = higherPriceFault(shown, increaseCents);
  if (fault) throw invalid(fault);

  // The increase is added to each order's own price, which may be lower than the task's: only the increase is paid
  // for.
  await tx
    .update(applications)
    .set({ unitRewardMicros: sql`${applications.unitRewardMicros} + ${increaseCents * MICROS_PER_CENT}` })
    .where(sql`${applications.id} = ANY(${sql.param(running.map(({ id }) => id))})`);
  // Uses the view read before the orders were changed, so raising their prices does not enter into
  // the charge.
  const charge = higherPriceCharge(shown, increaseCents);
  // The new terms are numbered one above the version that was locked, so this relies on the price
  // change being the task's next version.
  const changes = { unitRewardMicros: priceCents * MICROS_PER_CENT, termsVersion: task.version + 1 };
  await buy(tx, task, changes, charge, asked, { quantity: charge.quantity });
  const line = `${task.title} · 加价至 ¥${yuanText(priceCents)}，支付 ¥${yuanText(charge.totalCents)}`;
  await recordTaskOperation(tx, task.id, "task-increase-price", line, asked.user.id);
}

/** Changes the task, and moves what that costs from the wallet into it. */
async function buy(
  tx: Tx,
  task: Task,
  changes: Partial<Task>,
  charge: Charge,
  { user, body }: Adjusting,
  amount: { additionalSlots: number } | { quantity: number },
) {
  // Reward and fee are added to separate columns, because a refund later works out the unused part
  // of each.
  const changed = await changeTask(tx, task, {
    ...changes,
    rewardBudgetCents: task.rewardBudgetCents + charge.rewardCents,
    serviceFeeCents: task.serviceFeeCents + charge.feeCents,
  });
  // The amount the publisher agreed to is compared here, after the task and perhaps its orders
  // have been changed. A refusal has to undo those writes too, so every step must run on the same
  // transaction.
  await payForTask(tx, user, changed, {
    kind: "task_adjust",
    charge,
    expectedCents: body.expectedChargeCents,
    detail: { ...amount, extraRewardCents: charge.rewardCents, extraFeeCents: charge.feeCents },
  });
}
