/*
 * Creates a task that is already active, along with matching wallet movements. displayTask works
 * out the budget and the fee from the publisher's benefits, inserts the row, then books a recharge
 * and a payment of the same total, so the bounty wallet ends where it began. The new id goes into
 * the source keys of both movements and ties them to the task. Everything runs in the caller's
 * transaction.
 */
import type { Id } from "../../contract/common";
import type { StepDetail } from "../../contract/tasks";
import { MICROS_PER_CENT, serviceFeeCents } from "../../rules/money";
import { projectKey } from "../../rules/projects";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { only, type Tx } from "../database/connection";
import { tasks } from "../database/schema";
import { benefitsInForce } from "../holdings/benefits-in-force";
import { move } from "../ledger/move";
import { step } from "./sample/steps";

/**
 * Callers cannot pass content: displayTask builds it from description, device and steps. Other
 * columns may be given and replace the defaults that stand before them in the insert.
 */
type NewTask = Partial<Omit<typeof tasks.$inferInsert, "content">> & {
  publisherId: Id<"user">;
  unitRewardCents?: number;
  description?: string;
  device?: "all" | "android" | "ios";
  steps?: StepDetail[];
};

export const screenshotStep = step("screenshot")("上传完成页面的截图");

/** In place of a provider's reference. By it a database is known that began with the sample. */
export const SAMPLE_MONEY = "样例充值";

/** Puts a task on display as if it had been published, paid and approved: its money is in the books. */
export async function displayTask(tx: Tx, { unitRewardCents = 200, ...values }: NewTask) {
  const { description = "", device = "all", steps = [screenshotStep], ...columns } = values;
  // Taken out because other values derive from them. They are written again after the spread of
  // columns, so that the defaults hold even where a caller passes undefined.
  const { title = "体验应用领奖励", bountyName = "云雀网盘", totalSlots = 10 } = columns;
  const benefits = await benefitsInForce(tx, values.publisherId);
  // With the defaults this is 200 * 10 = 2000 cents. The fee is worked out on this whole budget
  // and not for each slot.
  const rewardBudgetCents = unitRewardCents * totalSlots;
  const feeCents = serviceFeeCents(rewardBudgetCents, benefits.publisherServiceFeeBps);
  const id = newId<"task">();
  const now = clock.now();
  const inserted = tx
    .insert(tasks)
    .values({
      id,
      status: "active",
      category: "下载体验",
      unitRewardMicros: unitRewardCents * MICROS_PER_CENT,
      availableSlots: totalSlots,
      submitLimitMinutes: 60,
      reviewLimitMinutes: 60,
      feeBps: benefits.publisherServiceFeeBps,
      benefits,
      rewardBudgetCents,
      serviceFeeCents: feeCents,
      submittedAt: now,
      approvedAt: now,
      ...columns,
      title,
      bountyName,
      totalSlots,
      projectKey: projectKey(bountyName),
      content: {
        description,
        taskUrl: steps.find(({ type }) => type === "url")?.asset ?? "",
        steps: steps.map(({ instruction }) => instruction),
        stepDetails: steps,
        proofRequirements: steps
          .filter(({ type }) => type === "screenshot")
          .map(({ instruction }) => instruction),
        device,
        regionMode: "all",
        regions: "",
      },
    })
    .returning();
  const task = await only(inserted);
  const totalPaymentCents = rewardBudgetCents + feeCents;
  // Booked before the payment, so that the wallet holds the money when it is spent. With a budget
  // of 2000 and a fee of 100, 2100 comes in and 2100 goes out.
  await move(tx, values.publisherId, {
    wallet: "bounty",
    kind: "recharge_confirmed",
    amountCents: totalPaymentCents,
    sourceKey: `starting-recharge:${id}`,
    detail: { providerReference: SAMPLE_MONEY },
  });
  await move(tx, values.publisherId, {
    wallet: "bounty",
    kind: "task_publish_payment",
    amountCents: -totalPaymentCents,
    sourceKey: `publish:${id}:1`,
    taskId: id,
    detail: {
      taskTitle: title,
      quantity: totalSlots,
      unitRewardCents,
      feeBasisPoints: benefits.publisherServiceFeeBps,
      totalPaymentCents,
    },
  });
  return task;
}
