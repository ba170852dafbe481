import { and, eq, sum } from "drizzle-orm";
import type { LedgerDetail } from "../../contract/wallet";
import { MICROS_PER_CENT, unusedFunds, usedFeeCents } from "../../rules/money";
import { afterRefund, hasOpenOrders } from "../../rules/task-books";
import type { Charge } from "../../rules/task-charges";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { cases, revenue, type Task, tasks } from "../database/schema";
import type { SignedInUser } from "../http/asked";
import { payFromBounty } from "../ledger/bounty";
import { move } from "../ledger/move";
import { updateCase } from "../records/cases";

interface Payment {
  kind: "task_publish_payment" | "task_adjust";
  charge: Charge;
  /** The sum on the button that was pressed */
  expectedCents: number | undefined;
  detail: LedgerDetail;
}

/** Takes a charge from the bounty balance, for the version of the task that it has just bought. */
export async function payForTask(
  tx: Tx,
  publisher: SignedInUser,
  task: Task,
  { kind, charge, expectedCents, detail }: Payment,
) {
  const { totalCents } = charge;
  const details = { requiredCents: totalCents };
  if (expectedCents !== undefined && expectedCents !== totalCents) {
    throw new Refusal("VERSION_CONFLICT", "费用已更新，请核对后重新提交", { details });
  }
  await payFromBounty(tx, publisher, totalCents, {
    kind,
    sourceKey: `publish:${task.id}:${task.version}`,
    taskId: task.id,
    detail: {
      taskTitle: task.title,
      ...detail,
      feeBasisPoints: task.feeBps ?? 0,
      totalPaymentCents: totalCents,
    },
  });
}

/** One ledger entry for everything that was paid in and neither used nor refunded. */
export async function refundUnused(
  tx: Tx,
  task: Task,
  kind: "task_unused_refund" | "task_end_refund",
  reason: string,
): Promise<number> {
  const { totalCents, rewardCents, feeCents } = unusedFunds(task);
  if (kind === "task_end_refund") await bookFeeRounding(tx, task);
  if (totalCents === 0) return 0;
  await tx.update(tasks).set(afterRefund(task)).where(eq(tasks.id, task.id));
  await move(tx, task.publisherId, {
    wallet: "bounty",
    kind,
    amountCents: totalCents,
    sourceKey: `refund:${task.id}:${task.version}`,
    taskId: task.id,
    detail: {
      taskTitle: task.title,
      reason,
      ...(rewardCents > 0 && { refundRewardCents: rewardCents }),
      ...(feeCents > 0 && { refundFeeCents: feeCents }),
      refundTotalCents: totalCents,
    },
  });
  return totalCents;
}

/** Each order has booked its exact share of the fee; the publisher pays their sum in whole cents. */
async function bookFeeRounding(tx: Tx, task: Task) {
  const fee = { taskId: task.id, kind: "task_service_fee" } as const;
  const { bookedMicros } = await only(
    tx
      .select({ bookedMicros: sum(revenue.commissionMicros) })
      .from(revenue)
      .where(and(eq(revenue.taskId, fee.taskId), eq(revenue.kind, fee.kind))),
  );
  const roundingMicros = usedFeeCents(task) * MICROS_PER_CENT - Number(bookedMicros);
  if (roundingMicros === 0) return;
  await tx
    .insert(revenue)
    .values({ ...fee, sourceId: task.id, grossMicros: 0, commissionMicros: 0, roundingMicros })
    .onConflictDoNothing();
}

/** The money of a task that stays down comes back once no order can claim any of it, whichever happens last. */
export async function refundUpheld(tx: Tx, task: Task) {
  if (task.status !== "violated" || hasOpenOrders(task)) return;
  const [upheld] = await tx
    .select()
    .from(cases)
    .where(and(eq(cases.taskId, task.id), eq(cases.type, "task_violation"), eq(cases.status, "upheld")));
  if (!upheld) return;
  await updateCase(tx, upheld, { detail: { ...upheld.detail, fundStatus: "refunded" } });
  await refundUnused(tx, task, "task_end_refund", "违规处置生效，退回未使用的赏金与服务费");
}
