import { eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { DisputeStatus } from "../../contract/disputes";
import { type ApplicationEvent, standingAfter } from "../../rules/applications";
import { beijingTime } from "../../rules/china-time";
import { arguingStatuses, type Side } from "../../rules/disputes";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import type { Tx } from "../database/connection";
import { applications, cases, type Order } from "../database/schema";
import { readStanding } from "../growth/friend-facts";
import { phoneHeldUntil } from "../http/phone-hold";
import { type Case, lockCase, updateCase } from "../records/cases";
import { notifyAdministrators, notifyUser, quoted } from "../records/notices";
import type { SmsNews } from "../records/sms-news";
import { lockOrder } from "./locks";
import { approveAndPay, closeUnpaid } from "./order-endings";

interface LockedDispute extends Order {
  dispute: Case;
}

/** With the order it is about. For anybody who is given, it exists only as one of its two parties. */
export async function lockDispute(tx: Tx, id: Id<"case">, partyId?: Id<"user">): Promise<LockedDispute> {
  const [found] = await tx.select().from(cases).where(eq(cases.id, id));
  if (found?.type !== "order_dispute" || !found.applicationId) throw notFound("申诉记录不存在");
  const order = await lockOrder(tx, found.applicationId);
  if (partyId && partyId !== found.userId && partyId !== order.task.publisherId) {
    throw notFound("申诉记录不存在");
  }
  return { ...order, dispute: await lockCase(tx, "order_dispute", id) };
}

/** The silent publisher loses, unless he is excused. Then the platform decides, as when the exchange goes quiet. */
export async function passDeadline(tx: Tx, locked: LockedDispute): Promise<Case> {
  const { dispute } = locked;
  const now = clock.now();
  const isDue = arguingStatuses.includes(dispute.status) && dispute.deadline && dispute.deadline <= now;
  if (!isDue) return dispute;
  if (dispute.status === "defending") return handToPlatform(tx, dispute);
  const excuse = await excuseOf(tx, locked);
  if (excuse) {
    const news = `任务${quoted(locked.task.title)}的悬赏主${excuse}，案件已交由客服处理。`;
    await notifyParty(tx, dispute, dispute.userId, "订单申诉由平台处理", news);
    return handToPlatform(tx, dispute);
  }
  return endDispute(tx, locked, "win", {
    status: "auto_resolved",
    resolution: "悬赏主超时未答辩：对方胜诉，系统自动审核通过这笔订单",
  });
}

/**
 * Why a publisher's silence decides nothing. Whoever resets a password by SMS with somebody else's code can reject
 * without limit, and an accomplice would only have to appeal.
 */
async function excuseOf(tx: Tx, { task, application }: Order) {
  if ((await readStanding(tx, task.publisherId)) === "suspended") return "账号已停用，无法答辩";
  const heldUntil = await phoneHeldUntil(tx, task.publisherId);
  const wasHeld = heldUntil && application.reviewedAt && application.reviewedAt < heldUntil;
  return wasHeld && "未答辩，但驳回前后其账号处于安全保护期";
}

export async function handToPlatform(tx: Tx, dispute: Case): Promise<Case> {
  await notifyAdministrators(tx, {
    type: "appeal",
    title: "订单申诉待复核",
    body: `会员的申诉理由：${quoted(dispute.reason)}`,
    entityType: "order_dispute",
    entityId: dispute.id,
  });
  return updateCase(tx, dispute, { status: "service_review" });
}

interface Ending {
  status: Extract<DisputeStatus, "resolved" | "auto_resolved" | "closed">;
  resolution: string;
  detail?: Case["detail"];
  /** Who decided; without one it was the clock. */
  actorId?: Id<"user">;
}

/** Moves the order as the outcome wants it, and tells whoever did not decide. */
export async function endDispute(
  tx: Tx,
  locked: LockedDispute,
  event: Extract<ApplicationEvent, "win" | "abandon" | "accept_appeal" | "refuse_appeal">,
  { actorId, ...ending }: Ending,
): Promise<Case> {
  const { dispute, task, application } = locked;
  const now = clock.now();
  const next = standingAfter(event, application, now);
  if (!next || dispute.decidedAt) throw conflict("该申诉已经结束");
  const ended = await updateCase(tx, dispute, { ...ending, decidedBy: actorId ?? null, decidedAt: now });
  if (next.status === "pending" && next.dueAt) {
    await tx
      .update(applications)
      .set({ ...next, reviewedAt: now })
      .where(eq(applications.id, application.id));
    await tellOfNewReview(tx, { ...locked, dispute: ended }, next.dueAt);
    return ended;
  }
  const isPaid = next.status === "approved";
  if (isPaid) await approveAndPay(tx, [locked], actorId);
  else await closeUnpaid(tx, locked, next.status);
  const outcome = isPaid ? "已审核通过并付款" : "未通过，不支付赏金";
  const news = `任务${quoted(task.title)}的申诉订单${outcome}。\n${ending.resolution}`;
  for (const userId of [dispute.userId, task.publisherId]) {
    if (userId !== actorId) await notifyParty(tx, ended, userId, "订单申诉已结束", news);
  }
  return ended;
}

/** The case is over, but the order is not: the publisher's time for the review runs anew. */
async function tellOfNewReview(tx: Tx, { dispute, task, application }: LockedDispute, dueAt: Date) {
  const until = beijingTime(dueAt);
  const reason = `平台意见：${dispute.resolution}`;
  const news = `任务${quoted(task.title)}已退回悬赏主重新审核，${until} 前未处理将自动通过。\n${reason}`;
  await notifyParty(tx, dispute, dispute.userId, "申诉成立，订单重新审核", news);
  await notifyUser(tx, task.publisherId, {
    type: "task",
    title: "申诉成立，请重新审核订单",
    body: `任务${quoted(task.title)}的一笔订单已退回待审核，请在${until} 前处理，逾期将自动审核通过；再次驳回后申诉又成立的，订单将直接审核通过并付款。\n${reason}`,
    entityType: "submission",
    entityId: application.id,
    deadlineSms: "申诉成立，请按时重新审核订单",
  });
}

/** While a dispute is open, its news is something to answer in time, and the title goes out by SMS. */
export function notifyParty(
  tx: Tx,
  { id, decidedAt }: Case,
  userId: Id<"user">,
  title: SmsNews,
  body: string,
) {
  const about = { entityType: "order_dispute", entityId: id } as const;
  const deadlineSms = decidedAt ? undefined : title;
  return notifyUser(tx, userId, { type: "appeal", title, body, ...about, deadlineSms });
}

export function sideOf({ task }: Order, userId: Id<"user">): Side {
  return task.publisherId === userId ? "publisher" : "member";
}
