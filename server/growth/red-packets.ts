/*
 * Makes a red packet for the inviter once a friend qualifies, lists the recent ones, and pays one
 * when its owner opens it. The packet is a reward row whose amount is drawn at the offer and left
 * out of replies until it has been paid. `bringsPacket` judges the friend twice, at the offer and
 * again at the reveal, so a packet can be lost in between. When the friend is banned, an open
 * packet is rejected and a paid one frozen.
 */
import { randomInt } from "node:crypto";
import { and, desc, eq, gt, inArray } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type LoginRedPacket, RevealRedPacket } from "../../contract/invites";
import { beijingTime } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { RED_PACKET_HOURS, redPacketCents } from "../../rules/growth";
import { clock } from "../base/clock";
import { conflict, notFound, Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { rewards } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact } from "../http/transact";
import { type Friend, readFriends } from "./friend-facts";
import { FRIEND_SUSPENDED, holdIfReviewed } from "./holds";
import { inviteProgramme } from "./programme";
import {
  addRewards,
  changeReward,
  claimObstacle,
  claimStatus,
  credit,
  holdReason,
  lockClaim,
  lockRewards,
  type Reward,
  tellOfReward,
} from "./rewards";

/** One for each person who registers by an invitation, is verified and binds a WeChat account. */
export const redPacketRoutes: Routes = async (app) => {
  answer(app, RevealRedPacket, transact(reveal));
};

const NO_LONGER_DESERVED = "好友已不满足红包条件";

/**
 * Of the device states only `duplicate` disqualifies, so a friend whose device is still under
 * review passes.
 */
function bringsPacket({ relation, isVerified, hasWechat, device, standing }: Friend) {
  const isInvited = relation.askedBy === "registration" && device !== "duplicate";
  return isInvited && isVerified && hasWechat && standing === "active";
}

export async function offerRedPacket(tx: Tx, friend: Friend, userId: Id<"user">) {
  if (!bringsPacket(friend)) return;
  const { enabled, loginPacketMaximumCents } = await inviteProgramme(tx);
  const amountCents = enabled ? redPacketCents(loginPacketMaximumCents, randomInt) : 0;
  const expiresAt = addHours(clock.now(), RED_PACKET_HOURS);
  const [packet] = await addRewards(tx, [
    {
      ...{ userId, amountCents, friendId: friend.relation.userId, level: 1 },
      type: "red_packet",
      key: `red_packet:${friend.personId}`,
      // An empty one is never shown. It only keeps the friend from bringing one later, when there are packets again.
      status: amountCents > 0 ? "pending" : "rejected",
      expiresAt,
      detail: { reason: `好友${friend.publicId}首登红包` },
    },
  ]);
  // The insert returns no row when the friend's key is already taken, so a repeated call ends here
  // without a second notice. A packet that was stored empty or is held for review is not announced
  // either.
  if (packet?.status !== "pending" || (await holdIfReviewed(tx, packet))) return;
  const body = `好友${friend.publicId}为你带来一个红包，请在${beijingTime(expiresAt)} 前拆开，逾期失效。`;
  await tellOfReward(tx, packet, {
    title: "收到好友首登红包",
    body,
    deadlineSms: "有奖励待领取，逾期失效",
  });
}

export async function readRedPackets(db: Database, userId: Id<"user">, now: Date) {
  const rows = await db
    .select()
    .from(rewards)
    .where(
      and(
        eq(rewards.userId, userId),
        eq(rewards.type, "red_packet"),
        gt(rewards.updatedAt, addHours(now, -RED_PACKET_HOURS)),
        gt(rewards.amountCents, 0),
      ),
    )
    .orderBy(desc(rewards.updatedAt), desc(rewards.id));
  const packets = rows.map((row) => packetReply(row, now));
  const pendingPackets = packets.filter(({ status }) => status === "pending");
  return { pendingCount: pendingPackets.length, pendingPackets, packets };
}

/**
 * `claimStatus` calls an open packet `claimable` and a frozen one `claimed`, and the reply turns
 * these back into `pending` and `frozen`. A frozen packet still carries `rewardCents`, because
 * that test looks at the computed status, not at the stored one.
 */
function packetReply(packet: Reward, now: Date): LoginRedPacket {
  const status = claimStatus(packet, now);
  return {
    id: packet.id,
    status: packet.status === "frozen" ? "frozen" : status === "claimable" ? "pending" : status,
    ...(status === "claimed" && { rewardCents: packet.amountCents }),
    reason: holdReason(packet),
    createdAt: packet.createdAt.toISOString(),
    expiresAt: (packet.expiresAt ?? now).toISOString(),
  };
}

async function reveal(tx: Tx, { user, params }: Asked<typeof RevealRedPacket>) {
  const now = clock.now();
  const packet = await lockClaim(tx, user.id, and(eq(rewards.id, params.id), eq(rewards.type, "red_packet")));
  if (!packet?.friendId) throw notFound("红包不存在");
  // `refused` is the row after any change, so the answer shows the packet's new state.
  // `keepsChanges` matters for the rejection written just before the throw, which a rollback would
  // lose.
  const refusal = (message: string, refused: Reward) =>
    new Refusal("STATE_CONFLICT", message, {
      details: { packet: packetReply(refused, now) },
      keepsChanges: true,
    });

  // The clock counts as well as the stored status: a packet still stored as `pending` is refused
  // as expired from the moment `now` equals `expiresAt`.
  const obstacle = claimObstacle(packet, now);
  if (obstacle !== null) throw refusal(obstacle, packet);
  const friend = await only(readFriends(tx, [packet.friendId]));
  // He may be back before the packet lapses.
  if (friend.standing === "suspended") throw conflict(FRIEND_SUSPENDED);
  if (!bringsPacket(friend)) {
    throw refusal(NO_LONGER_DESERVED, await reject(tx, packet));
  }
  return { packet: packetReply(await credit(tx, packet, now), now), walletCredited: true };
}

function reject(tx: Tx, packet: Reward) {
  return changeReward(tx, packet, {
    status: "rejected",
    detail: { ...packet.detail, hold: NO_LONGER_DESERVED },
  });
}

/** The friend is banned. What was paid stays paid. */
export async function withdrawRedPacket(tx: Tx, friendId: Id<"user">) {
  const isAffected = inArray(rewards.status, ["pending", "pending_review", "waiting", "claimed"]);
  const [packet] = await lockRewards(
    tx,
    and(eq(rewards.friendId, friendId), eq(rewards.type, "red_packet"), isAffected),
  );
  // Freezing changes the row and moves no money. `claimStatus` goes on reading it as claimed, so
  // the packet cannot be opened for a second payment.
  if (packet?.status === "claimed") await changeReward(tx, packet, { status: "frozen" });
  else if (packet) await reject(tx, packet);
}
