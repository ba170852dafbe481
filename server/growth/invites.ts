/*
 * Gathers all that a user sees about their invitations into one reply, and on request first brings
 * the stored state behind it up to date. Reading runs its independent queries side by side and
 * joins their results. Reconciling goes through its steps in order and returns an empty object, so
 * its effect shows only in a later read.
 */
import type { Id } from "../../contract/common";
import { type InviteProgramState, ReadInvites, ReconcileInvites } from "../../contract/invites";
import { chinaMonth } from "../../rules/china-time";
import { clock } from "../base/clock";
import type { Database } from "../database/connection";
import { inTransaction } from "../database/connection";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, writeInSteps } from "../http/transact";
import { readCreditSum } from "../ledger/credit-sums";
import { updateEligibility } from "./eligibility";
import { countLevel } from "./friends";
import { readLeaderApplication } from "./leaders";
import { readMilestones } from "./milestones";
import { endClaimWindows, payDueRewards } from "./payouts";
import { boardRules, inviteProgramme, leaderTerms, rulesOf, runningProgramme } from "./programme";
import { placeOf } from "./rankings";
import { readRedPackets } from "./red-packets";
import { readRelation } from "./relation";
import { readPrize } from "./reward-boards";
import { readSubsidy } from "./subsidies";

export const inviteRoutes: Routes = async (app) => {
  answer(app, ReconcileInvites, writeInSteps(reconcile));
  answer(app, ReadInvites, read(readInvites));
};

/** Does for one user at once what the sweep would do within seconds. */
async function reconcile(db: Database, { user }: Asked<typeof ReconcileInvites>) {
  // The result is dropped: the call matters because nothing below runs if it throws.
  await runningProgramme(db);
  // Eligibility gets a transaction of its own, finished before the next steps start. If one of
  // those fails, this update stays.
  await inTransaction(db, (tx) => updateEligibility(tx, user.id));
  await endClaimWindows(db, user.id);
  await payDueRewards(db, user.id);
  return {};
}

async function readInvites(db: Database, asked: Asked<typeof ReadInvites>): Promise<InviteProgramState> {
  const { id, publicId } = asked.user;
  // One moment serves the month, the counts, the prize and the subsidy, so a reply built around
  // midnight does not mix two days.
  const now = clock.now();
  const periodKey = chinaMonth(now);
  const [relation, stats, growth, { rank }, promotionReward, packets, leaderApplication, configuration] =
    await Promise.all([
      readRelation(db, id),
      readStats(db, id, now),
      readMilestones(db, id, periodKey),
      boardRules(db).then((boards) => placeOf(db, rulesOf(boards, "promotion"), periodKey, id)),
      readPrize(db, id, now),
      readRedPackets(db, id, now),
      readLeaderApplication(db, id),
      inviteProgramme(db),
    ]);
  // An ISO string or null. Without an activation the list of subsidy periods stays empty.
  const { activatedAt } = leaderApplication;
  // Units differ: `stats` holds cents, while `maximumReward` is divided by 100, so 880 cents go
  // out as 8.8.
  return {
    ...relation,
    inviteUrl: `${asked.origin}/register?inviteCode=${publicId}`,
    stats,
    growth,
    leaderPromotionQualification: {
      periodKey,
      qualified: rank !== null,
      rank,
      rewardQualifiedCount: growth.completedLevel1Count,
    },
    leaderSubsidyPeriods: activatedAt ? [await readSubsidy(db, id, new Date(activatedAt), now)] : [],
    leaderSubsidyRates: await leaderTerms(db),
    promotionReward,
    loginRedPacket: { maximumReward: configuration.loginPacketMaximumCents / 100, ...packets },
    leaderApplication,
    programConfiguration: { configuration },
  };
}

async function readStats(db: Database, userId: Id<"user">, now: Date): Promise<InviteProgramState["stats"]> {
  // Both levels are counted at the same `now`, so their figures for today mean the same day.
  const [first, second, earned] = await Promise.all([
    countLevel(db, userId, 1, now),
    countLevel(db, userId, 2, now),
    readCreditSum(db, userId, "invite"),
  ]);
  return {
    level1Count: first.all,
    level2Count: second.all,
    totalCount: first.all + second.all,
    todayLevel1Count: first.today,
    todayLevel2Count: second.today,
    rewardCents: earned.totalCents,
    todayRewardCents: earned.todayCents,
  };
}
