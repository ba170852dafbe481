import { and, asc, eq, lte, sql } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import {
  ListRewardConfigurations,
  ReadLeaderboards,
  type RewardBoard,
  type RewardConfiguration,
} from "../../contract/rewards";
import { chinaMonth } from "../../rules/china-time";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { clock } from "../clock";
import { configured } from "../configuration";
import type { Database } from "../database/connection";
import { rankings, users } from "../database/schema";
import { read } from "../transact";

export const rewardBoardRoutes: Routes = async (app) => {
  answer(app, ReadLeaderboards, read(readBoards));
  answer(app, ListRewardConfigurations, read(listConfigurations));
};

/** Everyone sees the first hundred, and the list goes on to the user's own rank. */
const SHOWN_ROWS = 100;
const MOST_ROWS = 500;

async function readBoards(db: Database, { user }: Asked<typeof ReadLeaderboards>) {
  const period = chinaMonth(clock.now());
  const own = alias(rankings, "own");
  const ownRank = db
    .select({ rank: own.rank })
    .from(own)
    .where(and(eq(own.board, rankings.board), eq(own.period, period), eq(own.userId, user.id)));
  const [configured, ranked] = await Promise.all([
    boardConfigurations(db),
    db
      .select({
        board: rankings.board,
        rank: rankings.rank,
        publicId: users.publicId,
        displayName: users.displayName,
        metric: rankings.metric,
        prizeCents: rankings.prizeCents,
      })
      .from(rankings)
      .innerJoin(users, eq(users.id, rankings.userId))
      .where(
        and(
          eq(rankings.period, period),
          lte(rankings.rank, sql`least(${MOST_ROWS}, greatest(${SHOWN_ROWS}, (${ownRank})))`),
        ),
      )
      .orderBy(asc(rankings.rank)),
  ]);
  const board = (activityType: RewardConfiguration["activityType"]): RewardBoard => {
    const {
      claimWindow = "",
      tieBreak = "",
      minimumQualifiedCount,
    } = configured.find((row) => row.activityType === activityType) ?? {};
    return {
      activityType,
      period,
      claimWindow,
      tieBreak,
      ...(minimumQualifiedCount && { minimumQualifiedCount }),
      items: ranked.filter((row) => row.board === activityType).map(boardRow),
      mine: { rank: null, metric: 0, gap: 0 },
    };
  };
  return { boards: { task: board("task"), game: board("game"), promotion: board("promotion") }, period };
}

function boardRow({ board, displayName, ...row }: Ranked) {
  return {
    ...row,
    displayName: `${displayName.slice(0, 1)}***${displayName.slice(-1)}`,
    ...(board === "promotion" && { rewardQualifiedCount: row.metric }),
  };
}

type Ranked = Pick<typeof rankings.$inferSelect, "board" | "rank" | "metric" | "prizeCents"> &
  Pick<typeof users.$inferSelect, "publicId" | "displayName">;

async function listConfigurations(db: Database, _asked: Asked<typeof ListRewardConfigurations>) {
  return { items: await boardConfigurations(db) };
}

function boardConfigurations(db: Database) {
  return configured<RewardConfiguration[]>(db, "reward_boards");
}
