/*
 * Completes the replies of a server that tells less than the growth pages read. Importing the
 * module is enough, as `supplement` is called while it loads. The friends are filtered out of the
 * invitations, which are asked for through `api` and so have passed their own handler first. The
 * boards are joined with the reward configurations and searched for the user's row. A handler
 * returns nothing where the reply already has what it would add.
 */
import type { RewardBoard } from "../../contract/rewards";
import { creditSumsOf } from "../../rules/credit-sums";
import { isListedFriend, leastRanked } from "../../rules/growth";
import { api, apiBase } from "../client/api";
import { known, supplement } from "../client/replies";
import { serverNow } from "../common/server-time";
import { dateTimeText, localDayKey } from "../common/time-text";
import { wallet } from "../wallet/wallet";
import { thisMonth } from "./boards";
import { inviteCode } from "./invitations";

/**
 * A status outside the list is read as the second argument: a tier as still in progress, a prize
 * as expired. Neither can then be taken for claimable.
 */
const milestoneState = known(["claimable", "claimed", "pending_review", "expired"], "in_progress");
const prizeState = known(["claimable", "claimed", "pending_review", "rejected"], "expired");

/**
 * "2026-08" passes; "monthly" or "2026-13" gives the running month.
 */
const monthIn = (text: string) => (/^\d{4}-(0[1-9]|1[0-2])$/.test(text) ? text : thisMonth());

/** A basic server tells all friends at once, and of the user's rank only his row among the others. */
supplement({
  "GET /invites/mine"(reply, sent) {
    // A reply with an `inviteUrl` is taken as complete.
    if (!sent || reply.inviteUrl) return;
    const { growth, promotionReward: prize, stats, loginRedPacket } = reply;
    // Only the number 2 makes a second-level friend. A missing level or a 3 counts as 1.
    const items = (reply.items ?? []).map(
      (friend) => ({ ...friend, level: friend.level === 2 ? 2 : 1 }) as const,
    );
    // Compares days as text, so both helpers must write the date in the same form.
    const newToday = items.filter(({ boundAt }) => dateTimeText(boundAt).startsWith(localDayKey()));
    const newFriends = newToday.filter(({ level }) => level === 1).length;
    // The wallet is not waited for. Until it has been read the sums are 0, and the told amounts
    // stand.
    const { ledger } = wallet.value || { ledger: [] };
    const rewards = ledger.filter(({ kind }) => /invite/i.test(kind));
    const code = encodeURIComponent(inviteCode());
    const { totalCents, todayCents } = creditSumsOf(rewards, new Date(serverNow()));
    // With `||` a told 0 counts as not told and gives way to the derived figure. `rewardCents`
    // takes the larger of the two, so an unread wallet cannot lower it.
    return {
      ...reply,
      items,
      inviteUrl: apiBase.replace(/api\/v1$/, `register?inviteCode=${code}`),
      stats: {
        ...stats,
        totalCount: stats.totalCount || stats.level1Count + stats.level2Count,
        todayLevel1Count: stats.todayLevel1Count || newFriends,
        todayLevel2Count: stats.todayLevel2Count || newToday.length - newFriends,
        rewardCents: Math.max(stats.rewardCents, totalCents),
        todayRewardCents: stats.todayRewardCents || todayCents,
      },
      growth: {
        ...growth,
        tiers: growth.tiers.map((tier) => ({ ...tier, status: milestoneState(tier.status) })),
      },
      promotionReward: prize && { ...prize, status: prizeState(prize.status) },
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
  async "GET /leaderboards/rewards"({ boards, period: told, items: taskItems }, sent, { query }) {
    const { task, game, promotion } = boards;
    // A gap on the task board marks all three boards as complete.
    if (!sent || task.mine.gap !== undefined) return;
    const running = monthIn(task.period || told);
    const { period = running } = query;
    // Without the configurations the boards are still shown, only with fewer terms.
    const { items: terms } = await api("GET /reward-configurations").catch(() => ({ items: [] }));
    function whole(board: RewardBoard, activityType: RewardBoard["activityType"]): RewardBoard {
      const inForce = terms.find((one) => one.activityType === activityType);
      // It has only the running month, whichever was asked for.
      const items = period === running ? board.items : [];
      // Gives -1 when the user is not listed. `items[-1]` is undefined, so `row` is too, and his
      // own entry is taken from `board.mine`.
      const at = items.findIndex(({ publicId }) => publicId === inviteCode());
      const row = items[at];
      const own = row ? { rank: row.rank || at + 1, metric: row.metric } : board.mine;
      // The goal is the row above, or without a row the least metric for a rank. The first row has
      // none above it, so `next || own` below makes its gap 0.
      const next = row ? items[at - 1] : { metric: leastRanked({ ...inForce, ...board, activityType }) };
      // `board` is spread last and would cover the configured terms even with empty text, so
      // `claimWindow` and `tieBreak` are chosen again after it.
      return {
        ...inForce,
        ...board,
        activityType,
        claimWindow: inForce?.claimWindow || board.claimWindow,
        tieBreak: inForce?.tieBreak || board.tieBreak,
        period,
        items,
        mine: { ...board.mine, ...own, gap: Math.max(0, (next || own).metric - own.metric) },
      };
    }
    // A bare list beside `boards` is taken as the task board's rows; the other two keep their own.
    return {
      period,
      boards: {
        task: whole(taskItems ? { ...task, items: taskItems } : task, "task"),
        game: whole(game, "game"),
        promotion: whole(promotion, "promotion"),
      },
    };
  },
});
