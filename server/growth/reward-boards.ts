/*
 * Serves the three monthly leaderboards with the user's own place on them, and lets a winner look
 * up and claim the promotion prize. Ranks and metrics come from the rankings for one period, while
 * prizes depend on whether that month is closed. A promotion prize is a stored reward found by
 * `prizeKey`, and `claimPrize` leaves locking, checks and payment to `claimByKey`.
 */
import type { Id } from "../../contract/common";
import type { PromotionReward } from "../../contract/invites";
import {
  ClaimPromotionPrize,
  ListRewardConfigurations,
  ReadLeaderboards,
  type RewardBoard,
} from "../../contract/rewards";
import { chinaMonth } from "../../rules/china-time";
import { prizeOf, SHOWN_RANKS } from "../../rules/growth";
import { monthBefore } from "../../rules/months";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import type { Board } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { findUser } from "../records/users";
import { isClosed } from "./open-months";
import { boardRules, rulesOf } from "./programme";
import { placeOf, topOf } from "./rankings";
import { claimByKey, claimStatus, findReward, holdReason } from "./rewards";

export const rewardBoardRoutes: Routes = async (app) => {
  answer(app, ReadLeaderboards, read(readBoards));
  answer(app, ListRewardConfigurations, read(listConfigurations));
  answer(app, ClaimPromotionPrize, transact(claimPrize));
};

/**
 * Claiming and reading both find the prize by this exact text, so the stored reward must carry a
 * key built the same way.
 */
export const prizeKey = (board: Board, period: string, userId: Id<"user">) =>
  `ranking:${board}:${period}:${userId}`;

async function readBoards(db: Database, { user, query }: Asked<typeof ReadLeaderboards>) {
  const period = query.period ?? chinaMonth(clock.now());
  const [boards, isFinal, { identityStatus }] = await Promise.all([
    boardRules(db),
    isClosed(db, period),
    findUser(db, user.id),
  ]);
  const needsRealName = identityStatus !== "verified";

  async function readBoard(board: Board): Promise<RewardBoard> {
    const rules = rulesOf(boards, board);
    const [top, mine] = await Promise.all([
      topOf(db, rules, period, SHOWN_RANKS),
      placeOf(db, rules, period, user.id),
    ]);
    // Until the month is closed the prize is worked out from the current rules and the rank, so it
    // may still change; afterwards the amount kept with the ranking is shown.
    const items = top.map(({ displayName, metric, prizeCents }, position) => ({
      rank: position + 1,
      displayName: masked(displayName),
      metric,
      prizeCents: isFinal ? prizeCents : prizeOf(rules, position + 1),
      ...(board === "promotion" && { rewardQualifiedCount: metric }),
    }));
    const { tiers: _tiers, ...texts } = rules;
    return { ...texts, period, items, mine: { ...mine, needsRealName } };
  }

  const [task, game, promotion] = await Promise.all([
    readBoard("task"),
    readBoard("game"),
    readBoard("promotion"),
  ]);
  return { boards: { task, game, promotion }, period };
}

/**
 * Spreading splits by code point, so a character outside the basic plane is not cut in half.
 * "Anna" becomes "A***a", a single "A" becomes "A***A", and an empty name is just "***".
 */
function masked(name: string) {
  const characters = [...name];
  return `${characters[0] ?? ""}***${characters.at(-1) ?? ""}`;
}

async function listConfigurations(db: Database, _asked: Asked<typeof ListRewardConfigurations>) {
  return { items: await boardRules(db) };
}

function claimPrize(tx: Tx, { user, params }: Asked<typeof ClaimPromotionPrize>) {
  return claimByKey(
    tx,
    user.id,
    prizeKey("promotion", params.periodKey, user.id),
    "该月没有可领取的推广榜奖励",
  );
}

/** What the user has won on last month's promotion board. */
export async function readPrize(
  db: Database,
  userId: Id<"user">,
  now: Date,
): Promise<PromotionReward | null> {
  // The month turns at midnight in China: at 17:00 UTC on 31 March it is already April there, and
  // March's prize is looked up.
  const periodKey = monthBefore(chinaMonth(now));
  const prize = await findReward(db, prizeKey("promotion", periodKey, userId));
  if (!prize) return null;
  return {
    status: claimStatus(prize, now),
    periodKey,
    rewardCents: prize.amountCents,
    reason: holdReason(prize),
  };
}
