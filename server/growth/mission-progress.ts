import { and, eq, inArray, like, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { chinaDay, nextChinaDay, startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { GAME_CATEGORY } from "../../rules/growth";
import { MICROS_PER_CENT } from "../../rules/money";
import { type Database, only, type Tx } from "../database/connection";
import { applications, ledger, rewards, tasks, users } from "../database/schema";
import { configured } from "../records/configuration";
import type { BenefitMission } from "./configured-terms";
import { isCountedIncome } from "./friend-facts";
import { readNewcomerTime, type Who } from "./newcomer-time";

const missionsInForce = (db: Database | Tx) => configured<BenefitMission[]>(db, "benefit_missions");

/** A newcomer mission is paid once a person, a daily one once a day. */
export function claimKey({ id, type }: BenefitMission, personId: Id<"user"> | "%", day: string): string {
  return type === "daily" ? `mission:${id}:${personId}:${day}` : `mission:${id}:${personId}`;
}

/** Publishers and the clock approve until midnight: what a day has brought can be claimed until the next one's noon. */
const CLAIM_HOURS = 12;

/** How far a user has come with one mission. */
export interface MissionProgress {
  mission: BenefitMission;
  /** Yesterday, while what it has brought can be claimed and is not; else today. */
  day: string;
  done: number;
  claimedAt: Date | undefined;
  /** Null for what comes again every day. */
  endsAt: Date | null;
  /** Whether the mission before it, if there is one, has been claimed. */
  isUnlocked: boolean;
}

export type Progress = Awaited<ReturnType<typeof readProgress>>;

/** Who a user is, and how far he has come with each mission at one moment. */
export async function readProgress(db: Database | Tx, who: Who, now: Date) {
  const missions = await missionsInForce(db);
  const user = await readUser(db, who.user.id);
  const today = chinaDay(now);
  // Until noon, this is yesterday.
  const since = addHours(now, -CLAIM_HOURS);
  const days = [chinaDay(since), today];
  const claims = await readClaims(db, who.user.id, user, missions, days);
  const approved = await approvedSince(db, [who.user.id], since, now);
  const newcomer = await readNewcomerTime(db, who, user.createdAt, missions, now);

  const claimedAt = (missionId: string, day: string) =>
    claims.find((claim) => claim.missionId === missionId && (claim.day ?? day) === day)?.createdAt;

  function progressOf(mission: BenefitMission): MissionProgress {
    const doneOn = (day: string) =>
      mission.conditionType === "withdrawal"
        ? newcomer.withdrawalCount
        : approved.filter(fits(mission)).filter(({ paidAt }) => chinaDay(paidAt) === day).length;
    const day = days.find((one) => doneOn(one) >= mission.target && !claimedAt(mission.id, one)) ?? today;
    const dayEndsAt = day === today ? null : addHours(startOfChinaDay(now), CLAIM_HOURS);
    return {
      mission,
      day,
      done: doneOn(day),
      claimedAt: claimedAt(mission.id, day),
      endsAt: mission.validityDays ? newcomer.endsAt : dayEndsAt,
      isUnlocked: !mission.after || claimedAt(mission.after, day) !== undefined,
    };
  }
  return { ...user, now, missions: missions.map(progressOf) };
}

type User = Awaited<ReturnType<typeof readUser>>;

/** A person's claims of these days. Those of newcomer missions name none. */
async function readClaims(
  db: Database | Tx,
  userId: Id<"user">,
  { personId, accounts }: User,
  missions: BenefitMission[],
  days: string[],
) {
  const keysOf = (id: Id<"user"> | "%") =>
    days.flatMap((day) => missions.map((mission) => claimKey(mission, id, day)));
  // A verification or a new number may show that the user is somebody else: what they claimed before stays claimed.
  const isOwn = and(
    eq(rewards.userId, userId),
    eq(rewards.type, "mission"),
    or(...keysOf("%").map((key) => like(rewards.key, key))),
  );
  const claims = await db
    .select({ key: rewards.key, createdAt: rewards.createdAt })
    .from(rewards)
    .where(or(inArray(rewards.key, [personId, ...accounts].flatMap(keysOf)), isOwn));
  return claims.map(({ key, createdAt }) => {
    const [, missionId, , day] = key.split(":");
    return { missionId, day, createdAt };
  });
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

/** Whole days, from that of `since` to today */
function approvedSince(db: Database | Tx, userIds: Id<"user">[], since: Date, now: Date) {
  const span = { start: startOfChinaDay(since), end: nextChinaDay(now) };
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
