/*
 * Lists the benefit missions with one user's progress. Missions come from configuration, while
 * progress is worked out on each request from approved applications, paid withdrawals, verified
 * payout bindings and claimed rewards. Rewards are matched to missions by the text of their key,
 * so claimKey ties the whole list together. Nothing is written here: a mission is only reported as
 * claimable.
 */
import { and, eq, gte, inArray, sql } from "drizzle-orm";
import { type Benefit, ListBenefits } from "../../contract/benefits";
import type { Id } from "../../contract/common";
import { chinaDay, startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { MICROS_PER_CENT } from "../../rules/money";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { clock } from "../clock";
import { configured } from "../configuration";
import type { Database } from "../database/connection";
import { applications, payoutBindings, rewards, tasks, users, withdrawals } from "../database/schema";
import { read } from "../transact";

/** What a benefit mission asks for and pays; how far a user has come is counted. */
export type BenefitMission = Pick<
  Benefit,
  | "id"
  | "type"
  | "title"
  | "description"
  | "rewardCents"
  | "target"
  | "validityDays"
  | "conditionType"
  | "minTaskRewardCents"
> & {
  /** The mission that has to be claimed before this one. */
  after?: string;
  /**
   * Left out, the mission asks for no payout binding.
   */
  requiredBindingType?: "alipay" | "wechat";
};

export const benefitRoutes: Routes = async (app) => {
  answer(app, ListBenefits, read(listBenefits));
};

/** Every mission with how far the user has come today. */
async function listBenefits(db: Database, { user: { id: userId } }: Asked<typeof ListBenefits>) {
  // One moment serves the keys, the start of the day and the end of validity, so a request around
  // midnight does not mix two days.
  const now = clock.now();
  const missions = await configured<BenefitMission[]>(db, "benefit_missions");
  const keys = missions.map((mission) => claimKey(mission, userId, now));
  // The queries do not depend on each other and run together. The user and the count of
  // withdrawals need no mission, so they are read whatever is configured.
  const [claims, approved, [user], bindings, paidToAlipay] = await Promise.all([
    db
      .select({ key: rewards.key, settledAt: rewards.settledAt })
      .from(rewards)
      .where(and(inArray(rewards.key, keys), eq(rewards.status, "claimed"))),
    approvedToday(db, userId, now),
    db.select({ createdAt: users.createdAt }).from(users).where(eq(users.id, userId)),
    db
      .select({ id: payoutBindings.id, type: payoutBindings.type })
      .from(payoutBindings)
      .where(and(eq(payoutBindings.userId, userId), eq(payoutBindings.status, "verified"))),
    countAlipayWithdrawals(db, userId),
  ]);
  // The key is built with today's date for a daily mission, so a daily prerequisite has to be
  // claimed today; yesterday's claim is not found.
  const claimOf = (mission: BenefitMission) =>
    claims.find(({ key }) => key === claimKey(mission, userId, now));

  const items = missions.map((mission): Benefit => {
    const { after, requiredBindingType = null, ...shown } = mission;
    const claim = claimOf(mission);
    // An `after` that matches no configured mission holds nobody back, as there is nothing left to
    // claim first.
    const previous = missions.find(({ id }) => id === after);
    const prerequisiteMet = !previous || claimOf(previous) !== undefined;
    const isBound = !requiredBindingType || bindings.some(({ type }) => type === requiredBindingType);
    // Withdrawals are counted over all time, approved applications only since the start of the
    // China day. This is why progressScope below differs.
    const done =
      mission.conditionType === "withdrawal" ? paidToAlipay : approved.filter(counts(mission)).length;
    // Validity runs from the creation of the account: 7 days are 168 hours, to the minute and not
    // to the end of a day. Without validityDays there is no end.
    const endsAt = user && mission.validityDays && addHours(user.createdAt, mission.validityDays * 24);
    // Progress stops at the target, so 5 done of 3 shows as 3, while claimable compares the full
    // count. At the exact instant of endsAt the mission is already over.
    return {
      ...shown,
      progress: Math.min(done, mission.target),
      claimed: claim !== undefined,
      claimable: !claim && done >= mission.target && prerequisiteMet && isBound && !(endsAt && endsAt <= now),
      claimDate: claim?.settledAt ? chinaDay(claim.settledAt) : null,
      progressScope: mission.conditionType === "withdrawal" ? "campaign" : "daily",
      requiresPreviousCampaign: after !== undefined,
      prerequisiteMet,
      requiresWechatBinding: requiredBindingType === "wechat",
      wechatBindingMet: bindings.some(({ type }) => type === "wechat"),
      requiredBindingType,
    };
  });
  return { items };
}

/** The key of a claim's reward: a newcomer mission is paid once, a daily one once a day. */
function claimKey({ id, type }: BenefitMission, userId: Id<"user">, now: Date): string {
  // For mission "a" of user "u" the key is mission:a:u, with the China day added if it is daily.
  // Stored rewards are found by this exact text, so another format would make claimed missions
  // look unclaimed.
  return type === "daily" ? `mission:${id}:${userId}:${chinaDay(now)}` : `mission:${id}:${userId}`;
}

/**
 * Returns the rows rather than a count, because each mission filters them by its own conditions.
 */
function approvedToday(db: Database, userId: Id<"user">, now: Date) {
  return db
    .select({
      unitRewardMicros: applications.unitRewardMicros,
      featured: applications.featured,
      category: tasks.category,
    })
    .from(applications)
    .innerJoin(tasks, eq(tasks.id, applications.taskId))
    .where(
      and(
        eq(applications.memberId, userId),
        eq(applications.status, "approved"),
        gte(applications.reviewedAt, startOfChinaDay(now)),
      ),
    );
}

type Approved = Awaited<ReturnType<typeof approvedToday>>[number];

/**
 * The minimum is given in cents and is scaled to micros before comparing; a reward equal to it
 * counts. Condition types other than the two named here ask for nothing beyond the minimum.
 */
const counts =
  ({ conditionType, minTaskRewardCents }: BenefitMission) =>
  ({ unitRewardMicros, featured, category }: Approved) =>
    unitRewardMicros >= minTaskRewardCents * MICROS_PER_CENT &&
    (conditionType !== "game_tasks" || category === "游戏试玩") &&
    (conditionType !== "featured_tasks" || featured);

/** Money that was topped up and paid out again does not count, so only the income wallet does. */
async function countAlipayWithdrawals(db: Database, userId: Id<"user">): Promise<number> {
  // PostgreSQL counts in bigint, which drivers commonly hand over as text; the cast makes it a
  // plain integer.
  const [paid] = await db
    .select({ count: sql<number>`count(*)::int` })
    .from(withdrawals)
    .innerJoin(payoutBindings, eq(payoutBindings.id, withdrawals.bindingId))
    .where(
      and(
        eq(withdrawals.userId, userId),
        eq(withdrawals.status, "paid"),
        eq(withdrawals.wallet, "income"),
        eq(payoutBindings.type, "alipay"),
      ),
    );
  return paid?.count ?? 0;
}
