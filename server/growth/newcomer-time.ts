import { and, eq, lt, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { idsSince } from "../base/ids";
import { decrypt } from "../base/secrets";
import type { Settings } from "../base/settings";
import { type Database, only, type Tx } from "../database/connection";
import { type Payee, payoutBindings, users, withdrawals } from "../database/schema";
import type { BenefitMission } from "./configured-terms";

export interface Who {
  user: { id: Id<"user"> };
  /** Without them, a withdrawal to an account that has been replaced since does not count. */
  settings?: Settings;
}

/**
 * When the newcomer missions end, and how many withdrawals to Alipay count for them. Others decide about what was sent
 * in time, however late: a day is left after that. A withdrawal asked for until then has its day too, and nothing
 * else, or an active worker's programme would never end.
 */
export async function readNewcomerTime(
  db: Database | Tx,
  who: Who,
  registeredAt: Date,
  missions: BenefitMission[],
  now: Date,
) {
  const days = Math.max(0, ...missions.map(({ validityDays = 0 }) => validityDays));
  const regularEnd = addHours(registeredAt, 24 * days);
  const lastDecisionAt = await lastDecision(db, who.user.id, regularEnd, now);
  const firstEnd = latest([regularEnd, addHours(lastDecisionAt ?? registeredAt, 24)]);
  const toAlipay = await alipayWithdrawals(db, who, firstEnd);
  return {
    endsAt: latest([firstEnd, ...toAlipay.map(({ decidedAt }) => addHours(decidedAt ?? now, 24))]),
    withdrawalCount: toAlipay.filter(({ status }) => status === "paid").length,
  };
}

const latest = (dates: Date[]) => new Date(Math.max(0, ...dates.map(Number)));

/** When the last thing was decided that the user had sent by a moment: now, while one is waiting. */
async function lastDecision(db: Database | Tx, userId: Id<"user">, sentBefore: Date, now: Date) {
  const proofs = sql`
    SELECT max(CASE WHEN a.status IN ('pending', 'appealed') THEN ${now} ELSE a.reviewed_at END)
    FROM applications a JOIN submissions s ON s.application_id = a.id AND s.revision = 1
    WHERE a.member_id = ${userId} AND a.id < ${idsSince(addHours(sentBefore, 1))} AND s.created_at < ${sentBefore}`;
  const payouts = sql`
    SELECT max(coalesce(w.decided_at, ${now}))
    FROM withdrawals w WHERE w.user_id = ${userId} AND w.wallet = 'income' AND w.created_at < ${sentBefore}`;
  // A withdrawal that is sent back for its payee needs another, who has to be approved first.
  const payee = sql`
    SELECT CASE WHEN b.status = 'pending' THEN ${now} ELSE b.updated_at END
    FROM payout_bindings b WHERE b.user_id = ${userId} AND b.type = 'alipay'
    AND b.created_at < greatest(${sentBefore}, (${payouts} AND w.status = 'rejected') + interval '1 day')`;
  const at = sql`greatest((${proofs}), (${payee}), (${payouts}))`.mapWith(users.createdAt);
  const { last } = await only(db.select({ last: at }).from(users).where(eq(users.id, userId)));
  return last;
}

/** Money that was topped up and paid out again does not count, so only the income wallet does. */
async function alipayWithdrawals(db: Database | Tx, { user, settings }: Who, askedBefore: Date) {
  const { userId, wallet, createdAt, status, decidedAt, bindingId, payeeEnc } = withdrawals;
  const rows = await db
    .select({ status, decidedAt, payeeEnc, type: payoutBindings.type })
    .from(withdrawals)
    .leftJoin(payoutBindings, eq(payoutBindings.id, bindingId))
    .where(and(eq(userId, user.id), eq(wallet, "income"), lt(createdAt, askedBefore)));
  // The binding may have been replaced since; the withdrawal keeps its payee.
  const typeOf = (payeeEnc: Buffer, keys: Settings) => (JSON.parse(decrypt(payeeEnc, keys)) as Payee).type;
  return rows.filter(({ type, payeeEnc }) => (type ?? (settings && typeOf(payeeEnc, settings))) === "alipay");
}
