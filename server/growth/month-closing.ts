import { and, eq, isNotNull, max, min, type SQL } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { RewardConfiguration } from "../../contract/rewards";
import { chinaDay, chinaMonth } from "../../rules/china-time";
import { addHours, addMinutes } from "../../rules/deadlines";
import { leastRanked, prizeOf } from "../../rules/growth";
import { yuanText } from "../../rules/money";
import { claimWindow, monthAfter, monthBefore } from "../../rules/months";
import { clock } from "../base/clock";
import { type Database, inTransaction, only, type Tx } from "../database/connection";
import { type CountedFriend, closedMonths, qualifiedFriends, rankings, users } from "../database/schema";
import { friendsOf } from "./friend-facts";
import { holdIfReviewed } from "./holds";
import { takeMonth } from "./open-months";
import { boardRules, rulesOf } from "./programme";
import { raiseScores, scoreOf, tidyBoards, topOf } from "./rankings";
import { prizeKey } from "./reward-boards";
import { addRewards, type NewReward, tellOfReward } from "./rewards";
import { subsidiesOf } from "./subsidies";

/** Closes the months that are over, a minute late: clocks differ, and a write may just have read its own. */
export async function closeMonths(db: Database) {
  const running = chinaMonth(addMinutes(clock.now(), -1));
  for (let month = await firstOpenMonth(db, running); month < running; month = monthAfter(month)) {
    if (!(await inTransaction(db, (tx) => closeMonth(tx, month)))) return;
  }
}

async function firstOpenMonth(db: Database, running: string): Promise<string> {
  const { last } = await only(db.select({ last: max(closedMonths.period) }).from(closedMonths));
  if (last) return monthAfter(last);
  const { first } = await only(db.select({ first: min(rankings.period) }).from(rankings));
  return first && first < running ? first : monthBefore(running);
}

/** Freezes the boards and makes prizes and subsidies, once. False while it has to wait. */
export async function closeMonth(tx: Tx, period: string): Promise<boolean> {
  if (!(await takeMonth(tx, period))) return false;
  const [closing] = await tx.insert(closedMonths).values({ period }).onConflictDoNothing().returning();
  if (!closing) return true;
  await countHeldFriends(tx, period);
  await tidyBoards(tx, period);

  const boards = await boardRules(tx);
  // These prizes are only stored here, and paid by the sweep of due rewards. Paying them here could deadlock: it
  // needs the winners' wallets, which may be locked by writes that wait for the month.
  for (const board of ["task", "game"] as const) {
    await addRewards(tx, await awardPrizes(tx, rulesOf(boards, board), period));
  }
  const promotion = rulesOf(boards, "promotion");
  const leastFriends = leastRanked(promotion);
  for (const prize of await awardPrizes(tx, promotion, period)) {
    const friends = (await friendsAtClosing(tx, friendsOf(prize.userId, period))).map(({ id }) => ({ id }));
    await offer(tx, { ...prize, detail: { ...prize.detail, friends, leastFriends } }, period);
  }
  for (const subsidy of await subsidiesOf(tx, period, leastFriends)) {
    const qualified = await friendsAtClosing(tx, friendsOf(subsidy.userId, period));
    const isPlaceCertain = qualified.filter(({ heldAt }) => !heldAt).length >= leastFriends;
    await offer(tx, isPlaceCertain ? subsidy : restingOnPlace(subsidy, qualified, leastFriends), period);
  }
  return true;
}

const boardNames = { task: "任务榜", game: "游戏榜", promotion: "推广榜" };

async function awardPrizes(tx: Tx, rules: RewardConfiguration, period: string): Promise<NewReward[]> {
  const board = rules.activityType;
  const lastRank = Math.max(0, ...rules.tiers.map(({ rankTo }) => rankTo));
  const prizes: NewReward[] = [];
  for (const [position, { userId }] of (await topOf(tx, rules, period, lastRank)).entries()) {
    const amountCents = prizeOf(rules, position + 1);
    if (amountCents === 0) continue;
    await tx
      .update(rankings)
      .set({ prizeCents: amountCents })
      .where(scoreOf(board, period, userId));
    prizes.push({
      ...{ userId, period, amountCents },
      type: "ranking",
      key: prizeKey(board, period, userId),
      status: "waiting",
      availableAt: clock.now(),
      detail: { board, reason: `${period} ${boardNames[board]}第${position + 1}名奖励` },
    });
  }
  return prizes;
}

/** A suspended or banned friend may be held too, but would not count whatever the review finds. */
function friendsAtClosing(tx: Tx, which: SQL | undefined) {
  const { friendId, inviterId, qualifiedAt, heldAt } = qualifiedFriends;
  return tx
    .select({ id: friendId, inviterId, qualifiedAt, heldAt })
    .from(qualifiedFriends)
    .innerJoin(users, eq(users.id, friendId))
    .where(and(which, eq(users.status, "active")));
}

/** Friends under review count for the final rank. What it wins is held until the review is decided. */
async function countHeldFriends(tx: Tx, month: string) {
  const isHeld = and(eq(qualifiedFriends.period, month), isNotNull(qualifiedFriends.heldAt));
  for (const { inviterId, qualifiedAt } of await friendsAtClosing(tx, isHeld)) {
    await raiseScores(tx, month, [{ board: "promotion", userId: inviterId, metric: 1 }], qualifiedAt);
  }
}

/** A subsidy needs a place on the board. Where that depends on held friends, the subsidy does too. */
function restingOnPlace(subsidy: NewReward, qualified: CountedFriend[], leastFriends: number): NewReward {
  const friends = new Map<Id<"user">, CountedFriend>();
  for (const friend of subsidy.detail?.friends ?? [])
    friends.set(friend.id, { ...friend, isUnqualified: true });
  for (const { id } of qualified) friends.set(id, { ...friends.get(id), id, isUnqualified: false });
  return { ...subsidy, detail: { ...subsidy.detail, friends: [...friends.values()], leastFriends } };
}

/** Stores a reward that its owner has to claim, and tells him so. */
async function offer(tx: Tx, reward: NewReward, month: string) {
  const { start: availableAt, end: expiresAt } = claimWindow(month);
  // A closing that comes days late must not cost anybody their reward.
  const creditsItself = addHours(clock.now(), 24) > expiresAt;
  const detail = { ...reward.detail, creditsItself };
  const offered = await only(
    addRewards(tx, [{ ...reward, status: "claimable", availableAt, expiresAt, detail }]),
  );
  if ((await holdIfReviewed(tx, offered)) || creditsItself) return;
  const lastDay = chinaDay(addHours(expiresAt, -1));
  const body = `${detail.reason} ¥${yuanText(reward.amountCents)}，请在北京时间 ${lastDay} 23:59 前领取。`;
  await tellOfReward(tx, offered, { title: "有奖励待领取", body, deadlineSms: "有奖励待领取，逾期失效" });
}
