// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import { saveSession } from "../client/session";
import type { View } from "../shell/views";
import { wallet } from "../wallet/wallet";
import "./basic-server";
import { benefitView } from "./benefit-view";
import { milestonesView, rankingView } from "./promotion-views";
import { recordsView } from "./records-view";
import { rewardView } from "./reward-views";

/**
 * Holds the server's answers by path, shared by the tests and not emptied between them. A path
 * without an entry is answered with 404, as by a server that lacks it.
 */
const replies: Record<string, object> = {};
vi.spyOn(globalThis, "fetch").mockImplementation(async (address) => {
  // Cuts the address down to its path: ".../api/v1/leaderboards/rewards?period=2026-07" becomes
  // "/leaderboards/rewards". With the query gone, a board is the same whichever month is asked
  // for.
  const reply = replies[String(address).replace(/^.*\/api\/v1|\?.*/g, "")];
  const gone = { error: { code: "NOT_FOUND", message: "没有这个接口" } };
  return Response.json(reply ?? gone, { status: reply ? 200 : 404 });
});

test("friends are listed and counted from the invitations, unless these only count them", async () => {
  // Three shapes of one record: the id under two names or inside `user`, the level missing, a
  // number or text. The first has no level and must count as level 1, and only it was bound today.
  const items = [
    { userPublicId: "731904", createdAt: new Date().toISOString() },
    { level: 1, publicId: "418377", boundAt: "2026-01-01T00:00:00.000Z" },
    { level: "2", user: { publicId: "850463" } },
  ];
  // No total is told, so the expected 3 is 2 + 1.
  replies["/invites/mine"] = { stats: { invitedCount: 2, level2Count: 1 }, items };
  const { stats } = await api("GET /invites/mine");
  expect(stats).toMatchObject({ level1Count: 2, totalCount: 3, todayLevel1Count: 1, todayLevel2Count: 0 });
  const friends = async (level: number, search?: string) =>
    (await api("GET /invites/friends", { query: { level, search } })).items.map(({ publicId }) => publicId);
  expect(await friends(1)).toEqual(["731904", "418377"]);
  expect(await friends(1, "83")).toEqual(["418377"]);
  expect(await friends(2)).toEqual(["850463"]);

  // Two friends are counted but none is named, so the list must fail instead of looking empty.
  replies["/invites/mine"] = { stats: { level1Count: 2 } };
  await expect(friends(1)).rejects.toThrow("暂时无法查看好友名单");
});

test("the user's rank is read off the board, which is the running month's, whichever is asked for", async () => {
  // The id is that of the board's second row, so the user is found at index 1: rank 2, and 9000 -
  // 5000 = 4000 short of the row above.
  saveSession({ token: "t", user: { id: "u", publicId: "632613" } } as never);
  const items = [
    { publicId: "1", metric: 9000 },
    { publicId: "632613", metric: 5000 },
  ];
  replies["/leaderboards/rewards"] = { boards: { task: { items } }, period: "2026-08" };
  const { boards } = await api("GET /leaderboards/rewards");
  expect(boards.task.mine).toMatchObject({ rank: 2, metric: 5000, gap: 4000 });
  // Without a row there is no rank, and the gap runs to the least metric that earns one.
  expect(boards.game.mine).toMatchObject({ rank: null, gap: 2000 });
  // The stub sends the August rows again. They must not pass for July's.
  const before = await api("GET /leaderboards/rewards", { query: { period: "2026-07" } });
  expect(before.boards.task).toMatchObject({ period: "2026-07", items: [] });
});

test("each page says where the user stands, whatever a server calls it, and where it tells no time", async () => {
  // No listed status matches this one, so each reader has to fall back to its default.
  const state = { status: "under_way" };
  const friends = [
    { publicId: "731904", level: 3, qualificationReasonCode: "PLATFORM_IDENTITY_NOT_VERIFIED" },
    { publicId: "418377", qualificationReasonCode: "TOO_YOUNG", qualificationStatus: "NOT_QUALIFIED" },
  ];
  const programme = {
    items: friends,
    growth: { tiers: [{ ...state, targetCount: 5 }] },
    promotionReward: state,
    leaderApplication: state,
    leaderSubsidyPeriods: [state],
  };
  const task = { activityType: "task", claimWindow: "次月领取", tieBreak: "按先后" };
  // The rows lie beside `boards` instead of in it, and "monthly" is no month. The told rank 7 must
  // win over the row's position, which would give 1.
  Object.assign(replies, {
    "/invites/mine": programme,
    "/leaderboards/rewards": { items: [{ publicId: "632613", rank: 7, metric: 5000 }], period: "monthly" },
    "/reward-configurations": { items: [task] },
    "/wallet": { account: {}, ledger: [{ kind: "invite_reward", amount_cents: 773 }] },
  });
  // The invitation rewards are summed from the wallet as it stands, so it has to be read before
  // the pages: 773 cents become ¥7.73.
  await wallet.read();
  // Tags and white space are dropped, so the patterns below run across elements and contain no
  // spaces.
  async function textOf(page: View) {
    await page.read?.();
    return String(page.draw()).replace(/<[^>]+>|\s/g, "");
  }
  expect(await textOf(rewardView)).toMatch(/任务收入50\.00当前排名第7名.*按先后·奖励领取：次月领取/);
  expect(await textOf(rankingView)).toMatch(/至少3名.*继续邀请/);
  expect(await textOf(milestonesView)).toContain("去完成");
  expect(await textOf(recordsView)).toMatch(
    /总收益¥7\.73.*731904·邀请关系已记录·平台实名未完成.*418377·.*暂未达标/,
  );
  // The closing `$` demands that the apply button is the last thing on the page.
  expect(await textOf(benefitView("leader"))).toMatch(
    /考核进行中.*领取状态.*笔须进入.*暂不可领取.*申请掌门人$/,
  );
  replies["/invites/mine"] = { ...programme, leaderApplication: { status: "ACTIVE", activatedAt: null } };
  expect(await textOf(benefitView("leader"))).toContain("掌门人资格已开通");
});
