/*
 * Lists the official activities, tells a user how he stands in one of them, and pays the price of
 * his yearly membership back into his bounty wallet. Reading and refunding both go through
 * refundState, which judges the latest paid yearly order, so the page and the payment follow the
 * same rules. A refund locks that order first, then books a reward, moves the money and sends a
 * notice within one transaction. The reward is keyed by activity and person, the wallet entry by
 * order. The Chinese messages reach the user as they stand here.
 */
import { and, desc, eq, gt, ne, or, sql } from "drizzle-orm";
import {
  ListActivities,
  type OfficialActivity,
  type OfficialRefundState,
  ReadActivity,
  RefundYearlyFee,
} from "../../contract/activities";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { productIdOf } from "../../rules/memberships";
import { yuanText } from "../../rules/money";
import { clock } from "../base/clock";
import { notFound, Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import {
  audit,
  inviteRelations,
  memberships,
  type ProductOrder,
  productOrders,
  rewards,
  wallets,
} from "../database/schema";
import { inviteProgramme } from "../growth/programme";
import { isRefunded, refundKey } from "../holdings/refunded-orders";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { move } from "../ledger/move";
import { configuration, configurations } from "../records/configuration";
import { notifyUser } from "../records/notices";
import { findUser } from "../records/users";

/** An activity pays the fee of a yearly membership back, once to each person. The membership stays. */
export const activityRoutes: Routes = async (app) => {
  answer(app, ListActivities, read(listActivities));
  answer(app, ReadActivity, read(readActivity));
  answer(app, RefundYearlyFee, transact(refundYearlyFee));
};

const PLAN = "yearly";

async function listActivities(db: Database, _asked: Asked<typeof ListActivities>) {
  return { items: [...(await configurations<OfficialActivity>(db, "official_activity")).values()] };
}

/**
 * Nothing is locked here, so the answer may be out of date by the time the user asks for his
 * money. The refund therefore judges again.
 */
async function readActivity(db: Database, { user, params }: Asked<typeof ReadActivity>) {
  const [order] = await latestOrder(db, user.id);
  return refundState(db, params.id, user.id, order);
}

async function refundYearlyFee(tx: Tx, { user, params }: Asked<typeof RefundYearlyFee>) {
  // The inviter's share locks the order too: whichever comes second finds the first.
  const [order] = await latestOrder(tx, user.id).for("no key update");
  const { activity, eligibility } = await refundState(tx, params.id, user.id, order);
  // Without an order, eligible is false already, as obstacleTo finds no membership held. Testing
  // the order as well narrows its type for the lines below.
  if (!order || !eligibility.eligible) throw new Refusal("REFUND_NOT_ELIGIBLE", eligibility.message);
  const { amountCents } = order;
  // The detail is what refundState reads back later: activityId finds the reward again, and order
  // serves as the receipt, as it was at this moment.
  const reward = await only(
    tx
      .insert(rewards)
      .values({
        userId: user.id,
        type: "official_refund",
        key: await rewardKey(tx, activity.id, user.id),
        amountCents,
        status: "claimed",
        settledAt: clock.now(),
        detail: { activityId: activity.id, order: orderReply(order) },
      })
      .returning(),
  );
  // The source key names the order and not the activity, so a payment for the same order from
  // another activity would bear the same key.
  await move(tx, user.id, {
    wallet: "bounty",
    kind: "membership_refund",
    amountCents,
    sourceKey: refundKey(order.id),
    refId: reward.id,
    detail: { reason: "年费会员费用返还", orderId: order.orderNo },
  });
  await notifyUser(tx, user.id, {
    type: "product_order",
    severity: "success",
    title: "年费会员费用已返还",
    body: `¥${yuanText(amountCents)} 已返还至悬赏余额，会员权益继续有效。`,
    entityType: "refund",
    entityId: order.id,
  });
  // Read again within the transaction, the state now includes the reward and the raised balance,
  // and the reply says refunded.
  return refundState(tx, activity.id, user.id, order);
}

/**
 * Returns the query itself and not a promise, so that the refund can still add its lock; making
 * this function async would break that. Orders that cost nothing are left out, as there is nothing
 * to pay back. Of two paid yearly orders only the newer one counts, and the id settles a tie in
 * time.
 */
function latestOrder(db: Database | Tx, userId: Id<"user">) {
  const { productId, status, amountCents, paidAt, id } = productOrders;
  return db
    .select()
    .from(productOrders)
    .where(
      and(
        eq(productOrders.userId, userId),
        eq(productId, productIdOf(PLAN)),
        eq(status, "paid"),
        gt(amountCents, 0),
      ),
    )
    .orderBy(desc(paidAt), desc(id))
    .limit(1);
}

/**
 * The order is handed in by the caller, so that a refund judges the very row it has locked. An
 * unknown activity throws.
 */
async function refundState(
  db: Database | Tx,
  activityId: string,
  userId: Id<"user">,
  order: ProductOrder | undefined,
): Promise<OfficialRefundState> {
  const activity = await configuration<OfficialActivity>(db, "official_activity", activityId);
  if (!activity) throw notFound("活动已更新，请返回活动列表重试");
  const { bountyCents } = await only(db.select().from(wallets).where(eq(wallets.userId, userId)));
  const inviterShare = await inviterShareOf(db, userId, order);
  const state = {
    activity,
    inviterShare,
    order: order ? orderReply(order) : null,
    bountyBalanceCents: bountyCents,
  };

  const isOwn = and(
    eq(rewards.userId, userId),
    eq(rewards.type, "official_refund"),
    hasDetail("activityId", activityId),
  );
  // The key is built from the personId and so also finds a reward that another account of the same
  // person has claimed. The first condition finds the user's own reward even if his personId
  // differs from the one in its key.
  const earlier = await db.query.rewards.findFirst({
    where: or(isOwn, eq(rewards.key, await rewardKey(db, activityId, userId))),
  });
  // The reply is taken from the reward and not from the order passed in, so a purchase made later
  // does not change the receipt.
  if (earlier?.userId === userId) {
    const { amountCents, createdAt, detail } = earlier;
    const refund = { order: detail.order as RefundOrder, amountCents, completedAt: createdAt.toISOString() };
    return {
      ...state,
      refund,
      eligibility: {
        eligible: false,
        refunded: true,
        needsRealName: false,
        message: "已返还至悬赏余额",
      },
    };
  }
  const obstacle = earlier ? "你已通过此前的账号参与过本活动" : await obstacleTo(db, state, order);
  return {
    ...state,
    eligibility: {
      eligible: !obstacle,
      refunded: false,
      needsRealName: obstacle === NEEDS_REAL_NAME,
      message: obstacle ?? "已找到可返还订单",
    },
  };
}

/**
 * This text doubles as the mark by which refundState sets needsRealName, so both places have to
 * use the constant.
 */
const NEEDS_REAL_NAME = "完成实名认证后才能返还";

/**
 * Gives the first obstacle, or undefined if there is none. The order of the checks matters:
 * identity comes last, so a user is sent to verify himself only when nothing else stands in the
 * way.
 */
async function obstacleTo(
  db: Database | Tx,
  { activity: { status }, inviterShare }: Pick<OfficialRefundState, "activity" | "inviterShare">,
  order: ProductOrder | undefined,
) {
  if (status !== "active") return status === "upcoming" ? "活动尚未开始" : "活动已结束";
  const isLive = and(eq(memberships.planId, PLAN), gt(memberships.expiresAt, clock.now()));
  // This asks what the user holds now, not whether it stems from this order. That second question
  // is left to isRevived.
  const isHeld =
    order && (await db.$count(memberships, and(eq(memberships.userId, order.userId), isLive))) > 0;
  if (!isHeld || (await isRevived(db, order))) return "未找到当前有效的年费会员权益";
  if (await isRefunded(db, order.id)) return "该订单已在其他活动中返还";
  // A share that is still waiting does not stop the refund; only one already claimed does.
  if (inviterShare === "paid") return "该订单已产生推广奖励，不参与返还";
  // Once to each person, who may have many numbers, but only one verified account.
  const { identityStatus } = await findUser(db, order.userId);
  return identityStatus === "verified" ? undefined : NEEDS_REAL_NAME;
}

/** Whether the membership that an order began has ended since, and the console has given another. */
async function isRevived(
  db: Database | Tx,
  { userId, paidAt, createdAt, product }: ProductOrder,
): Promise<boolean> {
  const { source, entityId, before } = audit;
  // The audit entry's before is the membership as the adjustment found it: on another plan, or
  // already over at that time. An extension of a yearly membership still running fits neither.
  const hadNone = or(
    sql`${before} ->> 'planId' <> ${PLAN}`,
    sql`(${before} ->> 'expiresAt')::timestamptz <= ${audit.createdAt}`,
  );
  // Until then the console can only have put a mistake right.
  const paidUntil = addHours(paidAt ?? createdAt, 24 * (product.durationDays ?? 0));
  const isLater = and(eq(source, "membership_adjustment"), gt(audit.createdAt, paidUntil), hadNone);
  return (await db.$count(audit, and(eq(entityId, userId), isLater))) > 0;
}

/** A share is booked with its order or never; before there is one, it depends on what the operator pays. */
async function inviterShareOf(
  db: Database | Tx,
  userId: Id<"user">,
  order: ProductOrder | undefined,
): Promise<OfficialRefundState["inviterShare"]> {
  if (order) {
    // The reward belongs to the inviter, and the buyer stands in it as friendId.
    const isOfOrder = and(eq(rewards.friendId, userId), hasDetail("orderId", order.id));
    const share = await db.query.rewards.findFirst({ where: isOfOrder });
    return share?.status === "claimed" ? "paid" : share?.status === "waiting" ? "possible" : "none";
  }
  const isInvited = and(eq(inviteRelations.userId, userId), ne(inviteRelations.status, "unbound"));
  const mayEarn = (await inviteProgramme(db)).enabled && (await db.$count(inviteRelations, isInvited)) > 0;
  return mayEarn ? "possible" : "none";
}

/**
 * Two accounts with the same personId get the same key, which is what limits an activity to one
 * refund for each person.
 */
const rewardKey = async (db: Database | Tx, activityId: string, userId: Id<"user">) =>
  `official_refund:${activityId}:${(await findUser(db, userId)).personId}`;

/**
 * The operator yields text, so this suits details stored as strings. A reward without that detail
 * gives null and does not match.
 */
const hasDetail = (name: string, value: string) => sql`${rewards.detail} ->> ${name} = ${value}`;

type RefundOrder = ReturnType<typeof orderReply>;

/**
 * This goes into the reward's detail as well as into replies, hence the date as text. Rewards
 * already stored keep the shape they were written with, so a change here has to cope with both.
 */
function orderReply({ orderNo, paidAt, createdAt, amountCents }: ProductOrder) {
  return { orderNo, paidAt: (paidAt ?? createdAt).toISOString(), amountCents };
}
