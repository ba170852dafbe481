/*
 * Checks when an invited friend counts as proved and so brings the inviter a reward, on two
 * servers that differ only in whether WeChat can be paid. friendOn prepares an inviter and a
 * friend with income and an Alipay account, and returns the steps still open, so that a test can
 * take them in the order it needs. Both servers run with production settings and share one pair of
 * random keys.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { bindWechat } from "../account/wechat-payee";
import { growthOn } from "../testing/growth";
import { openTestServer } from "../testing/server";

const production = {
  NODE_ENV: "production",
  ENCRYPTION_KEY: randomBytes(32).toString("hex"),
  DIGEST_KEY: randomBytes(32).toString("hex"),
};
const server = await openTestServer({ environment: production });
const payingServer = await openTestServer({ environment: { ...production, WECHAT_PAYOUTS: "yes" } });

/** What an invited friend does who has an Alipay account and some income, and what it brings his inviter. */
async function friendOn(opened: typeof server) {
  const { beginMonth, newFriend, bindAccount, doTask, withdraw, creditsOf, stateOf } = await growthOn(opened);
  await beginMonth();
  const inviter = await newFriend();
  const friend = await newFriend(inviter);
  await bindAccount(friend, "alipay");
  await doTask(friend, 5_00);
  // A new openId at each call, so binding twice in one test binds two different WeChat accounts.
  const wechat = () => ({ openId: randomUUID(), nickname: "晓风", picture: null });
  return {
    friend,
    bindsWechat: () => opened.db.transaction((tx) => bindWechat(tx, friend.id, wechat(), opened.settings)),
    isPaid: (to: "alipay" | "wechat" = "alipay") => withdraw(friend, to),
    // cents lists the single credits, so an empty list means that none was booked, not that the
    // sum is zero.
    brings: async () => ({
      cents: await creditsOf(inviter),
      qualified: (await stateOf(inviter)).growth.completedLevel1Count,
    }),
  };
}

test.each([
  ["bindsWechat", "isPaid"],
  ["isPaid", "bindsWechat"],
] as const)("where WeChat cannot be paid, a friend who %s and %s is proved", async (first, last) => {
  const { friend, brings, ...steps } = await friendOn(server);
  // Either step alone must bring nothing. Both orders are run, because the reward has to come with
  // whichever step is last.
  await steps[first]();
  expect(await brings()).toEqual({ cents: [], qualified: 0 });
  await steps[last]();
  expect(await brings()).toEqual({ cents: [2_00], qualified: 1 });

  const { items } = await friend.read("/profile/bindings");
  // The Alipay account comes first in the list, hence index 1.
  expect(items[1]).toMatchObject({ type: "wechat", payoutEligible: false });
  const wish = { walletType: "income", amount: "1", bindingId: items[1].id, idempotencyKey: "to-wechat" };
  // The request names the WeChat binding directly, which shows that the server itself refuses it
  // and does not rely on the payoutEligible flag being heeded.
  const refused = await friend.ask("POST", "/wallet/withdrawals", wish);
  expect(refused.json().error.message).toBe("暂不支持提现到微信，请提现到支付宝");
});

test("where WeChat can be paid, a friend is proved by a payout to it alone", async () => {
  const { bindsWechat, isPaid, brings } = await friendOn(payingServer);
  await bindsWechat();
  // An Alipay payout and a second WeChat account together still prove nothing here, though the
  // same kinds of step suffice on the other server.
  await isPaid();
  await bindsWechat();
  expect(await brings()).toEqual({ cents: [], qualified: 0 });
  await isPaid("wechat");
  expect(await brings()).toEqual({ cents: [2_00], qualified: 1 });
});
