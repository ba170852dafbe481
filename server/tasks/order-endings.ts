/*
 * Ends sign-ups that the caller has locked, paid or unpaid, and carries the result into the
 * counters of their tasks. A batch of approvals is first folded into one new state per task, which
 * tells whose wallets to lock before money moves. Then members are paid, revenue, audit lines and
 * notices are written, and the tasks are stored last. Both ways finish in the same step, which
 * ends a completed task or looks for money to refund. Everything runs in the caller's transaction,
 * so a failure undoes the whole batch.
 */
import { eq, inArray } from "drizzle-orm";
import type { ApplicationStatus } from "../../contract/applications";
import type { Id } from "../../contract/common";
import { MICROS_PER_CENT, payoutCents, shareMicros, yuanText } from "../../rules/money";
import { afterApproval, afterClosing, isCompleted } from "../../rules/task-books";
import { clock } from "../base/clock";
import type { Tx } from "../database/connection";
import { lockMemberships, lockWallets } from "../database/locks";
import { inPortions } from "../database/portions";
import {
  type Application,
  applications,
  type Order,
  revenue,
  type Task,
  tasks,
  users,
} from "../database/schema";
import { type Approval, countApprovals, onSharedDevices } from "../growth/approvals";
import { move } from "../ledger/move";
import { record, taskOperation } from "../records/audit";
import { notifyUsers, quoted } from "../records/notices";
import { refundUpheld } from "./task-funds";
import { endTask } from "./task-status";

/**
 * Approves locked sign-ups and pays their members: every approval, by whomever, goes through here.
 * Without an actor it was the clock.
 */
export async function approveAndPay(tx: Tx, orders: Order[], actorId?: Id<"user">) {
  if (orders.length === 0) return;
  const changedTasks = tasksAfter(orders, !actorId);
  // A completed or violated task may have money to give back in afterOrder, so its publisher's
  // wallet is locked along with the members'. The final counters are known here before anything is
  // written.
  const publishers = changedTasks
    .filter((task) => isCompleted(task) || task.status === "violated")
    .map(({ publisherId }) => publisherId);
  await lockMemberships(tx, publishers);
  await lockWallets(tx, [...orders.map(({ application }) => application.memberId), ...publishers]);

  const shared = await onSharedDevices(tx, orders);
  const approvals = orders.map((order) => approvalOf(order, !shared.has(order.application.id)));
  // One moment for ledger and boards, which at the turn of a month would otherwise disagree.
  const now = clock.now();
  // Payments go one by one; revenue rows, audit lines and notices go once per portion, which keeps
  // a large batch within the parameters one statement may have.
  for (const some of inPortions(approvals)) {
    for (const approval of some) await pay(tx, approval, !actorId, now);
    await tx.insert(revenue).values(some.flatMap(earnings));
    await tellOfApproval(tx, some, actorId);
  }
  await countApprovals(tx, approvals, now);
  for (const task of changedTasks) {
    // These are finished totals, not increments, so they hold only while the caller's lock keeps
    // others from changing the task.
    const { completedCount, autoApprovedCount, pastSubmissionCount, usedRewardCents } = task;
    await tx
      .update(tasks)
      .set({ completedCount, autoApprovedCount, pastSubmissionCount, usedRewardCents })
      .where(eq(tasks.id, task.id));
    await afterOrder(tx, task);
  }
}

/** Closes a locked sign-up without payment. Its slot is free before we reply, because the app reads the list at once. */
export async function closeUnpaid(tx: Tx, { task, application }: Order, status: ApplicationStatus) {
  await tx
    .update(applications)
    .set({ status, locked: false, dueAt: null, reviewedAt: clock.now() })
    .where(eq(applications.id, application.id));
  const changes = {
    ...afterClosing(task, application),
    closedCount: task.closedCount + 1,
    pastSubmissionCount: task.pastSubmissionCount + application.revision,
  };
  await tx.update(tasks).set(changes).where(eq(tasks.id, task.id));
  // The row as read still has the old counters. Merged with the changes, it lets isCompleted judge
  // the task as it stands after this closing.
  await afterOrder(tx, { ...task, ...changes });
}

/** An order that is over may have been the last that a task's money was waiting for. */
function afterOrder(tx: Tx, task: Task) {
  return isCompleted(task) ? endTask(tx, task) : refundUpheld(tx, task);
}

/**
 * Every order brings its own copy of the task as it was read, so a second order of the same task
 * has to go on from the map. With 4 past submissions and revisions 1, 2 and 1 the count goes 5, 7,
 * 8; from the copies it would end at 5.
 */
function tasksAfter(orders: Order[], autoApproved: boolean): Task[] {
  const changed = new Map<Id<"task">, Task>();
  for (const { task, application } of orders) {
    const before = changed.get(task.id) ?? task;
    changed.set(task.id, {
      ...before,
      ...afterApproval(before, application),
      autoApprovedCount: before.autoApprovedCount + (autoApproved ? 1 : 0),
      pastSubmissionCount: before.pastSubmissionCount + application.revision,
    });
  }
  return [...changed.values()];
}

function approvalOf(order: Order, countsForGrowth: boolean): Approval {
  // Added up in micros and rounded down once. A reward of 8,000,000 micros with a payout of 900
  // bps and a fee of 1500 bps keeps 7,280,000 + 1,200,000 = 8,480,000 micros, or 848 cents at
  // 10,000 micros to the cent.
  const kept = earnings(order).reduce(
    (sum, row) => sum + row.commissionMicros + (row.roundingMicros ?? 0),
    0,
  );
  const incomeCents = payoutOf(order.application).amountCents;
  return { ...order, countsForGrowth, incomeCents, revenueCents: Math.floor(kept / MICROS_PER_CENT) };
}

async function pay(
  tx: Tx,
  { task, application, countsForGrowth }: Approval,
  autoApproved: boolean,
  now: Date,
) {
  const { id: applicationId, payoutBps } = application;
  const { amountCents, entitledMicros, roundingMicros } = payoutOf(application);
  await tx
    .update(applications)
    .set({
      status: "approved",
      locked: false,
      dueAt: null,
      reviewedAt: now,
      payoutCents: amountCents,
      autoApproved,
    })
    .where(eq(applications.id, applicationId));
  // The entry holds the exact share and the remainder beside the cents paid, and its key depends
  // on the sign-up alone. A payoutBps of 900 is told as a rate of 9.
  await move(tx, application.memberId, {
    wallet: "income",
    kind: "task_reward_received",
    amountCents,
    sourceKey: `payout:${applicationId}`,
    taskId: task.id,
    applicationId,
    calculationMicros: entitledMicros,
    roundingMicros,
    countsForGrowth,
    createdAt: now,
    detail: { taskTitle: task.title, payoutRate: payoutBps / 100 },
  });
}

/**
 * Ledger, revenue and notice all take the payout from here, so they agree on the cents. An
 * entitlement of 725,500 micros paid as 72 cents leaves 5,500 micros of rounding.
 */
function payoutOf({ unitRewardMicros, payoutBps }: Application) {
  const entitledMicros = shareMicros(unitRewardMicros, payoutBps);
  const amountCents = payoutCents(unitRewardMicros, payoutBps);
  return { amountCents, entitledMicros, roundingMicros: entitledMicros - amountCents * MICROS_PER_CENT };
}

/** What the platform keeps of an approved sign-up. */
function earnings({ task, application }: Order): (typeof revenue.$inferInsert)[] {
  const { id: sourceId, unitRewardMicros } = application;
  const { entitledMicros, roundingMicros } = payoutOf(application);
  const feeMicros = shareMicros(unitRewardMicros, task.feeBps ?? 0);
  const source = { sourceId, taskId: task.id };
  return [
    {
      ...source,
      kind: "task_commission",
      grossMicros: unitRewardMicros,
      commissionMicros: unitRewardMicros - entitledMicros,
      roundingMicros,
    },
    { ...source, kind: "task_service_fee", grossMicros: feeMicros, commissionMicros: feeMicros },
  ];
}

async function tellOfApproval(tx: Tx, orders: Order[], actorId?: Id<"user">) {
  const numbers = await memberNumbers(tx, orders);
  const action = actorId ? "submission-approved" : "submission-auto-approved";
  const lines = orders.map(({ task, application }) =>
    taskOperation(task.id, action, `${task.title} · ${numbers.get(application.memberId)}`, actorId),
  );
  await record(tx, ...lines);
  const notices = orders.map(({ task, application }) => {
    const amount = yuanText(payoutOf(application).amountCents);
    return {
      userId: application.memberId,
      type: "application" as const,
      severity: "success" as const,
      title: "任务审核通过",
      body: `任务${quoted(task.title)}${actorId ? "" : "已自动"}审核通过，¥${amount} 已存入收益钱包。`,
      entityType: "application" as const,
      entityId: application.id,
    };
  });
  await notifyUsers(tx, notices);
}

/**
 * A member with two orders in the portion is asked for twice but comes back as one row, so the map
 * needs no care for duplicates.
 */
async function memberNumbers(tx: Tx, orders: Order[]) {
  const ids = orders.map(({ application }) => application.memberId);
  const rows = await tx
    .select({ id: users.id, publicId: users.publicId })
    .from(users)
    .where(inArray(users.id, ids));
  return new Map(rows.map(({ id, publicId }) => [id, publicId]));
}
