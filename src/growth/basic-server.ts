import type { RewardBoard } from "../../contract/rewards";
import { creditSumsOf } from "../../rules/credit-sums";
import { isListedFriend, leastRanked } from "../../rules/growth";
import { api, apiBase } from "../client/api";
import { supplement } from "../client/replies";
import { serverNow } from "../common/server-time";
import { dateTimeText, localDayKey } from "../common/time-text";
import { wallet } from "../wallet/wallet";
import { thisMonth } from "./boards";
import { inviteCode } from "./invitations";

/** A basic server tells all friends at once, and of the user's rank only his row among the others. */
supplement({
  "GET /invites/mine"(reply, sent) {
    if (!sent || reply.inviteUrl) return;
    const { stats, items = [], loginRedPacket } = reply;
    const newToday = items.filter(({ boundAt }) => dateTimeText(boundAt).startsWith(localDayKey()));
    const newFriends = newToday.filter(({ level }) => level === 1).length;
    const { ledger } = wallet.value || { ledger: [] };
    const rewards = ledger.filter(({ kind }) => /invite/i.test(kind));
    return {
      ...reply,
      inviteUrl: apiBase.replace(/api\/v1$/, `register?inviteCode=${inviteCode()}`),
      stats: {
        ...stats,
        totalCount: stats.totalCount || stats.level1Count + stats.level2Count,
        todayLevel1Count: stats.todayLevel1Count || newFriends,
        todayLevel2Count: stats.todayLevel2Count || newToday.length - newFriends,
        todayRewardCents: stats.todayRewardCents || creditSumsOf(rewards, new Date(serverNow())).todayCents,
      },
      loginRedPacket: {
        ...loginRedPacket,
        pendingCount: loginRedPacket.pendingCount || loginRedPacket.pendingPackets.length,
      },
    };
  },
  async "GET /invites/friends"(reply, sent, { query }) {
    if (sent) return;
    const { items = [], stats } = await api("GET /invites/mine");
    // Whoever counts friends and names none does not tell them at all.
    if (items.length < 1 && stats.totalCount > 0) throw new Error("暂时无法查看好友名单");
    return { ...reply, items: items.filter((friend) => isListedFriend(friend, query)) };
  },
  "GET /leaderboards/rewards"(reply, sent, { query }) {
    const { task, game, promotion } = reply.boards;
    if (!sent || task.mine.gap !== undefined) return;
    const running = reply.period || thisMonth();
    const { period = running } = query;
    function whole(board: RewardBoard, activityType: RewardBoard["activityType"]): RewardBoard {
      // It has only the running month, whichever was asked for.
      const items = period === running ? board.items : [];
      const row = items.find(({ publicId }) => publicId === inviteCode());
      const own = row ? { rank: items.indexOf(row) + 1, metric: row.metric } : board.mine;
      const next = own.rank ? items[own.rank - 2] : { metric: leastRanked({ ...board, activityType }) };
      const gap = Math.max(0, (next || own).metric - own.metric);
      return { ...board, activityType, period, items, mine: { ...board.mine, ...own, gap } };
    }
    return {
      period,
      boards: {
        task: whole(task, "task"),
        game: whole(game, "game"),
        promotion: whole(promotion, "promotion"),
      },
    };
  },
});
