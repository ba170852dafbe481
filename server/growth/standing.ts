import { and, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { only, type Tx } from "../database/connection";
import { rewards, users } from "../database/schema";
import { updateEligibility } from "./eligibility";
import { standingOf } from "./friend-facts";
import { withdrawRedPacket } from "./red-packets";
import { rejectRewards } from "./rewards";

/** Follows every suspension, ban, restoration and deletion, once its status and its audit record are stored. */
export async function standingChanged(tx: Tx, userId: Id<"user">) {
  await updateEligibility(tx, userId);
  const { standing } = await only(
    tx.select({ standing: standingOf }).from(users).where(eq(users.id, userId)),
  );
  if (standing === "banned") await withdrawRedPacket(tx, userId);
  if (standing !== "banned" && standing !== "deleted") return;
  await rejectRewards(tx, and(eq(rewards.userId, userId), eq(rewards.status, "waiting")));
}
