import { and, eq, inArray, like, lt, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { chinaDay, nextChinaDay, startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { GAME_CATEGORY } from "../../rules/growth";
import { MICROS_PER_CENT } from "../../rules/money";
import { idsSince } from "../base/ids";
import { decrypt } from "../base/secrets";
import type { Settings } from "../base/settings";
import { type Database, only, type Tx } from "../database/connection";
import {
  applications,
  ledger,
  type Payee,
  payoutBindings,
  rewards,
  tasks,
  users,
  withdrawals,
} from "../database/schema";
import { configured } from "../records/configuration";
import type { BenefitMission } from "./configured-terms";
import { isCountedIncome } from "./friend-facts";

export const missionsInForce = (db: Database | Tx) => configured<BenefitMission[]>(db, "benefit_missions");

/** A newcomer mission is paid once a person, a daily one once a day. */
export function claimKey({ id, type }: BenefitMission, personId: Id<"user"> | "%", day: Date): string {
  return type === "daily" ? `mission:${id}:${personId}:${chinaDay(day)}` : `mission:${id}:${personId}`;
}

/** Publishers and the clock approve until midnight: what a day has brought can be claimed until the next one's noon. */
const CLAIM_HOURS = 12;

export type Progress = Awaited<ReturnType<typeof readProgress>>;

export interface Who {
  user: { id: Id<"user"> };
  /** Without them, a withdrawal to an account that has been replaced since does not count. */
  settings?: Settings;
}

/** How far a user has come with the missions at one moment. */
export async function readProgress(db: Database | Tx, who: Who, missions: BenefitMission[], now: Date) {
  const { createdAt, personId, accounts, isVerified, bindings } = await readUser(db, who.user.id);
  const days = startOfChinaDay(now) > addHours(now, -CLAIM_HOURS) ? [addHours(now, -24), now] : [now];
  const keysOf = (id: Id<"user"> | "%") =>
    days.flatMap((day) => missions.map((mission) => claimKey(mission, id, day)));
  // A verification or a new number may show that the user is somebody else: what they claimed before stays claimed.
  const isOwn = and(
    eq(rewards.userId, who.user.id),
    eq(rewards.type, "mission"),
    or(...keysOf("%").map((key) => like(rewards.key, key))),
  );
  const claims = await db
    .select({ key: rewards.key, createdAt: rewards.createdAt })
    .from(rewards)
    .where(or(inArray(rewards.key, [personId, ...accounts].flatMap(keysOf)), isOwn));
  const approved = await approvedSince(db, [who.user.id], days[0] ?? now, now);
  const programmeHours = 24 * Math.max(0, ...missions.map(({ validityDays = 0 }) => validityDays));
  // Others decide about what was sent in time, however late: a day is left after that. A withdrawal asked for until
  // then has its day too, and nothing else, or an active worker's programme would never end.
  const regularEnd = addHours(createdAt, programmeHours);
  const decidedAt = await lastDecision(db, who.user.id, regularEnd, now);
  const firstEnd = latest([regularEnd, addHours(decidedAt ?? createdAt, 24)]);
  const toAlipay = await alipayWithdrawals(db, who, firstEnd);
  const end = latest([firstEnd, ...toAlipay.map(({ decidedAt }) => addHours(decidedAt ?? now, 24))]);

  const claimedAt = (id: string, day: Date) =>
    claims.find(({ key }) => {
      const [, missionId, , claimedDay = chinaDay(day)] = key.split(":");
      return missionId === id && claimedDay === chinaDay(day);
    })?.createdAt;
  const doneOf = (mission: BenefitMission, day: Date) =>
    mission.conditionType === "withdrawal"
      ? toAlipay.filter(({ status }) => status === "paid").length
      : approved.filter(fits(mission)).filter(({ paidAt }) => chinaDay(paidAt) === chinaDay(day)).length;
  return {
    now,
    personId,
    isVerified,
    bindings,
    claimedAt,
    doneOf,
    /** Yesterday, while what it has brought can be claimed and is not; else today. */
    dayOf: (mission: BenefitMission) =>
      days.find((day) => doneOf(mission, day) >= mission.target && !claimedAt(mission.id, day)) ?? now,
    endOf(mission: BenefitMission, day: Date) {
      if (mission.validityDays) return end;
      return day < startOfChinaDay(now) ? addHours(startOfChinaDay(now), CLAIM_HOURS) : null;
    },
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

function readUser(db: Database | Tx, id: Id<"user">) {
  return only(
    db
      .select({
        createdAt: users.createdAt,
        personId: users.personId,
        isVerified: sql<boolean>`${users.identityStatus} = 'verified'`,
        accounts: sql<
          Id<"user">[]
        >`ARRAY(SELECT same.id::text FROM users same WHERE same.person_id = users.person_id)`,
        bindings: sql<
          string[]
        >`ARRAY(SELECT b.type FROM payout_bindings b WHERE b.user_id = ${id} AND b.status = 'verified')`,
      })
      .from(users)
      .where(eq(users.id, id)),
  );
}

function approvedSince(db: Database | Tx, userIds: Id<"user">[], day: Date, now: Date) {
  const span = { start: startOfChinaDay(day), end: nextChinaDay(now) };
  return db
    .select({
      userId: ledger.userId,
      applicationId: applications.id,
      paidAt: ledger.createdAt,
      unitRewardMicros: applications.unitRewardMicros,
      featured: applications.featured,
      category: tasks.category,
    })
    .from(ledger)
    .innerJoin(applications, eq(applications.id, ledger.applicationId))
    .innerJoin(tasks, eq(tasks.id, applications.taskId))
    .where(and(inArray(ledger.userId, userIds), isCountedIncome(span)));
}

type Approved = Awaited<ReturnType<typeof approvedSince>>[number];

const fits =
  ({ conditionType, minTaskRewardCents }: BenefitMission) =>
  ({ unitRewardMicros, featured, category }: Approved) =>
    unitRewardMicros >= minTaskRewardCents * MICROS_PER_CENT &&
    (conditionType !== "game_tasks" || category === GAME_CATEGORY) &&
    (conditionType !== "featured_tasks" || featured);

/** Those of the users for whom these approvals have just completed the tasks of a newcomer mission. */
export async function withTasksCompleted(
  tx: Tx,
  userIds: Id<"user">[],
  approvedIds: Set<Id<"application">>,
  now: Date,
) {
  if (userIds.length === 0) return [];
  const missions = (await missionsInForce(tx)).filter(
    ({ type, conditionType }) => type === "newcomer" && conditionType !== "withdrawal",
  );
  const today = new Map(userIds.map((id): [Id<"user">, Approved[]] => [id, []]));
  for (const payout of await approvedSince(tx, userIds, now, now)) today.get(payout.userId)?.push(payout);
  return userIds.filter((id) =>
    missions.some((mission) => {
      const done = (today.get(id) ?? []).filter(fits(mission));
      const before = done.filter(({ applicationId }) => !approvedIds.has(applicationId));
      return done.length >= mission.target && before.length < mission.target;
    }),
  );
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
