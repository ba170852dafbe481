/*
 * Works out a leader's monthly subsidy from the friends bound in that month, and shows and pays
 * it. `subsidiesOf` builds the reward rows for a closing but does not store them; its caller has
 * to. `readSubsidy` shows a live count until the closing has made a row, and from then on the
 * friends recorded in it. `claimSubsidy` finds that same row through `keyOf` and has it paid by
 * `claimByKey`.
 */
import { and, eq, gte, isNotNull, lt, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ClaimLeaderSubsidy, type LeaderSubsidyPeriod } from "../../contract/invites";
import { chinaMonth } from "../../rules/china-time";
import { claimWindow, isWithin, monthBefore, monthSpan } from "../../rules/months";
import type { Database, Tx } from "../database/connection";
import { type CountedFriend, inviteRelations, leaderApplications, rankings, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact } from "../http/transact";
import { findUser } from "../records/users";
import { askedAt, deviceOf } from "./friend-facts";
import { isClosed } from "./open-months";
import { leaderTerms } from "./programme";
import { claimByKey, claimStatus, findReward, holdReason, type NewReward } from "./rewards";

/** What a leader gets each month for the first steps of that month's new friends. */
export const subsidyRoutes: Routes = async (app) => {
  answer(app, ClaimLeaderSubsidy, transact(claimSubsidy));
};

const keyOf = (userId: Id<"user">, month: string) => `leader_subsidy:${month}:${userId}`;

function claimSubsidy(tx: Tx, { user, params }: Asked<typeof ClaimLeaderSubsidy>) {
  return claimByKey(tx, user.id, keyOf(user.id, params.periodKey), "该月没有可领取的掌门人补贴");
}

/**
 * A step that was not done has no amount and adds nothing. With 500 for a withdrawal and 300 for
 * the newcomer step, one friend with both and another with only the withdrawal make 1300.
 */
export function subsidyCents(friends: CountedFriend[]): number {
  return friends.reduce(
    (sum, { withdrawalCents = 0, newcomerCents = 0 }) => sum + withdrawalCents + newcomerCents,
    0,
  );
}

/** A friend whose device is under review is counted, and holds the subsidy until that is decided. */
async function subsidisedFriends(db: Database | Tx, leaderId: Id<"user">, month: string) {
  const span = monthSpan(month);
  const { withdrawalCents, newcomerCents } = await leaderTerms(db);
  const { userId, inviterId, boundAt, eligibleFrom, provedAt, firstWithdrawalAt, newcomerDoneAt } =
    inviteRelations;
  const rows = await db
    .select({ id: userId, askedAt, firstWithdrawalAt, newcomerDoneAt })
    .from(inviteRelations)
    .innerJoin(users, eq(users.id, userId))
    .innerJoin(leaderApplications, eq(leaderApplications.userId, inviterId))
    .where(
      and(
        eq(inviterId, leaderId),
        gte(boundAt, span.start),
        lt(boundAt, span.end),
        gte(boundAt, leaderApplications.activatedAt),
        eq(users.status, "active"),
        or(isNotNull(eligibleFrom), and(isNotNull(provedAt), eq(deviceOf, "under_review"))),
      ),
    );
  // A friend who asked on 28 April, was bound on 3 May and withdrew on 30 April counts for May,
  // since the span then starts at the asking. A step outside the span leaves its key out
  // altogether, which the counts in `readSubsidy` rely on.
  const friends = rows.map(({ id, askedAt, ...row }): CountedFriend => {
    // Bound in this month, they bring what they have done since they asked for it.
    const counted = { ...span, start: askedAt ?? span.start };
    return {
      id,
      ...(isWithin(row.firstWithdrawalAt, counted) && { withdrawalCents }),
      ...(isWithin(row.newcomerDoneAt, counted) && { newcomerCents }),
    };
  });
  return friends.filter((friend) => subsidyCents([friend]) > 0);
}

/** For the closing: of the leaders who stand on the month's final promotion board. */
export async function subsidiesOf(tx: Tx, period: string, leastFriends: number): Promise<NewReward[]> {
  const leaders = await tx
    .select({ userId: rankings.userId })
    .from(leaderApplications)
    .innerJoin(rankings, eq(rankings.userId, leaderApplications.userId))
    .where(
      and(
        eq(leaderApplications.status, "active"),
        eq(rankings.board, "promotion"),
        eq(rankings.period, period),
        sql`${rankings.listed} AND ${rankings.metric} >= ${leastFriends}`,
      ),
    );
  const subsidies: NewReward[] = [];
  for (const { userId } of leaders) {
    const friends = await subsidisedFriends(tx, userId, period);
    // Without a paying friend no row is made, and `readSubsidy` then reports the closed month as
    // `unavailable`.
    if (friends.length === 0) continue;
    subsidies.push({
      ...{ userId, period, amountCents: subsidyCents(friends) },
      type: "leader_subsidy",
      key: keyOf(userId, period),
      status: "claimable",
      detail: { reason: `${period} 掌门人补贴`, friends },
    });
  }
  return subsidies;
}

/** Last month's while it can be claimed, else the running month's. */
export async function readSubsidy(
  db: Database,
  userId: Id<"user">,
  activatedAt: Date,
  now: Date,
): Promise<LeaderSubsidyPeriod> {
  const running = chinaMonth(now);
  const last = monthBefore(running);
  // For a leader activated in March, 2 April shows March if its claim window is open; one
  // activated in April sees April at once. The months are compared as text, so their format must
  // sort in order of time.
  const month = chinaMonth(activatedAt) <= last && isWithin(now, claimWindow(last)) ? last : running;
  const isFinal = await isClosed(db, month);
  const subsidy = isFinal ? await findReward(db, keyOf(userId, month)) : undefined;
  // The friends stored with the subsidy keep the amounts of the closing, so later changes to the
  // terms or to a friend do not alter what is shown. Without a row they are counted afresh.
  const friends = subsidy?.detail.friends ?? (await subsidisedFriends(db, userId, month));
  const made = subsidy ? claimStatus(subsidy, now) : "unavailable";
  const { identityStatus } = await findUser(db, userId);
  const missing = identityStatus === "verified" ? "" : "完成实名认证后才能进入推广榜，领取掌门人补贴";
  // Applies only before the closing: the running month is still `waiting`, while last month is
  // over and `settling`.
  const coming = month === running ? "waiting" : "settling";
  const { start, end } = claimWindow(month);
  return {
    periodKey: month,
    status: isFinal ? (made === "rejected" ? "unavailable" : made) : coming,
    amountCents: subsidyCents(friends),
    reason: subsidy ? holdReason(subsidy) : missing,
    withdrawalCount: friends.filter((friend) => "withdrawalCents" in friend).length,
    newcomerCount: friends.filter((friend) => "newcomerCents" in friend).length,
    availableAt: start.toISOString(),
    expiresAt: end.toISOString(),
  };
}
