import { and, desc, eq, inArray, lte } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import type { Tx } from "../database/connection";
import { audit, rewards } from "../database/schema";
import { updateEligibility } from "./eligibility";
import { readStanding } from "./friend-facts";
import { makeUpMilestones } from "./milestones";
import { withdrawRedPacket } from "./red-packets";
import { changeReward, lockRewards, rejectRewards } from "./rewards";

/** Follows every suspension, ban, restoration and deletion, once its status and its audit record are stored. */
export async function standingChanged(tx: Tx, userId: Id<"user">) {
  await updateEligibility(tx, userId);
  const standing = await readStanding(tx, userId);
  if (standing === "banned") await withdrawRedPacket(tx, userId);
  // A ban may be taken back. Until then `payRewards` refuses only what falls due.
  if (standing === "deleted") {
    await rejectRewards(tx, and(eq(rewards.userId, userId), eq(rewards.status, "waiting")));
  }
  const suspendedAt = standing === "active" && (await lastSuspension(tx, userId));
  if (!suspendedAt) return;
  await makeUpMilestones(tx, userId, suspendedAt);
  await keepLapsing(tx, userId);
}

/** What its owner has less than a day left to claim is credited without him. */
async function keepLapsing(tx: Tx, userId: Id<"user">) {
  const isOpen = inArray(rewards.status, ["pending", "claimable"]);
  const isLapsing = lte(rewards.expiresAt, addHours(clock.now(), 24));
  for (const reward of await lockRewards(tx, and(eq(rewards.userId, userId), isOpen, isLapsing)))
    await changeReward(tx, reward, { detail: { ...reward.detail, creditsItself: true } });
}

/** When the suspension began that has just been taken back. It may have been repeated meanwhile. */
async function lastSuspension(tx: Tx, userId: Id<"user">) {
  const [_restoration, ...earlier] = await tx
    .select({ action: audit.action, at: audit.createdAt })
    .from(audit)
    .where(
      and(
        eq(audit.source, "user_violation"),
        eq(audit.entityType, "user"),
        eq(audit.entityId, userId),
        inArray(audit.action, ["suspend", "ban", "restore"]),
      ),
    )
    .orderBy(desc(audit.id));
  let began: Date | undefined;
  for (const { action, at } of earlier) {
    if (action !== "suspend") break;
    began = at;
  }
  return began;
}
