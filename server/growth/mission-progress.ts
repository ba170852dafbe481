import { and, eq, inArray, like, lt, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { chinaDay, startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { GAME_CATEGORY } from "../../rules/growth";
import { MICROS_PER_CENT } from "../../rules/money";
import { decrypt } from "../base/secrets";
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
import type { Asked } from "../http/asked";
import type { BenefitMission } from "./configured-terms";
import { isCountedIncome } from "./friend-facts";

/** A newcomer mission is paid once a person, a daily one once a day. */
export function claimKey({ id, type }: BenefitMission, personId: Id<"user"> | "%", now: Date): string {
  return type === "daily" ? `mission:${id}:${personId}:${chinaDay(now)}` : `mission:${id}:${personId}`;
}

export type Progress = Awaited<ReturnType<typeof readProgress>>;

type Who = Pick<Asked, "user" | "settings">;

/** How far a user has come with the missions at one moment. */
export async function readProgress(db: Database | Tx, who: Who, missions: BenefitMission[], now: Date) {
  const { createdAt, personId, accounts, isVerified, bindings } = await readUser(db, who.user.id);
  const keysOf = (mission: BenefitMission) => [personId, ...accounts].map((id) => claimKey(mission, id, now));
  // A verification or a new number may show that the user is somebody else: what they claimed before stays claimed.
  const isOwn = and(
    eq(rewards.userId, who.user.id),
    eq(rewards.type, "mission"),
    or(...missions.map((mission) => like(rewards.key, claimKey(mission, "%", now)))),
  );
  const claims = await db
    .select({ key: rewards.key, createdAt: rewards.createdAt })
    .from(rewards)
    .where(or(inArray(rewards.key, missions.flatMap(keysOf)), isOwn));
  const approved = await approvedOn(db, who.user.id, now);
  const alipay = await db.query.payoutBindings.findFirst({
    where: and(eq(payoutBindings.userId, who.user.id), eq(payoutBindings.type, "alipay")),
  });
  /** Accounts are approved by hand: one named in time keeps the missions open until a day after its decision. */
  const regularEnd = ({ validityDays = 0 }: Pick<BenefitMission, "validityDays">) => {
    const end = addHours(createdAt, validityDays * 24);
    if (!alipay || alipay.createdAt >= end) return end;
    return latest([end, addHours(alipay.status === "pending" ? now : alipay.updatedAt, 24)]);
  };
  const toAlipay = await alipayWithdrawals(db, who, latest(missions.map(regularEnd)));

  return {
    now,
    personId,
    isVerified,
    bindings,
    claimedAt: (id: string) => claims.find(({ key }) => key.startsWith(`mission:${id}:`))?.createdAt,
    doneOf: (mission: BenefitMission) =>
      mission.conditionType === "withdrawal"
        ? toAlipay.filter(({ status }) => status === "paid").length
        : approved.filter(fits(mission)).length,
    /** Withdrawals are paid by hand: one asked for in time keeps the mission open until a day after its decision. */
    endOf: (mission: BenefitMission) =>
      mission.validityDays
        ? latest([regularEnd(mission), ...toAlipay.map(({ decidedAt }) => addHours(decidedAt ?? now, 24))])
        : null,
  };
}

const latest = (dates: Date[]) => new Date(Math.max(0, ...dates.map(Number)));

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

function approvedOn(db: Database | Tx, userId: Id<"user">, day: Date) {
  const start = startOfChinaDay(day);
  return db
    .select({
      unitRewardMicros: applications.unitRewardMicros,
      featured: applications.featured,
      category: tasks.category,
    })
    .from(ledger)
    .innerJoin(applications, eq(applications.id, ledger.applicationId))
    .innerJoin(tasks, eq(tasks.id, applications.taskId))
    .where(and(eq(ledger.userId, userId), isCountedIncome({ start, end: addHours(start, 24) })));
}

type Approved = Awaited<ReturnType<typeof approvedOn>>[number];

const fits =
  ({ conditionType, minTaskRewardCents }: BenefitMission) =>
  ({ unitRewardMicros, featured, category }: Approved) =>
    unitRewardMicros >= minTaskRewardCents * MICROS_PER_CENT &&
    (conditionType !== "game_tasks" || category === GAME_CATEGORY) &&
    (conditionType !== "featured_tasks" || featured);

/** Money that was topped up and paid out again does not count, so only the income wallet does. */
async function alipayWithdrawals(db: Database | Tx, { user, settings }: Who, askedBefore: Date) {
  const { userId, wallet, createdAt, status, decidedAt, payeeEnc } = withdrawals;
  const rows = await db
    .select({ status, decidedAt, payeeEnc })
    .from(withdrawals)
    .where(and(eq(userId, user.id), eq(wallet, "income"), lt(createdAt, askedBefore)));
  // The binding may have been replaced since; the withdrawal keeps its payee.
  return rows.filter((row) => {
    const payee: Payee = JSON.parse(decrypt(row.payeeEnc, settings));
    return payee.type === "alipay";
  });
}
