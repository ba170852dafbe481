/*
 * Browser journeys through the growth pages: invitations, daily rewards, monthly boards, packets
 * and the leader's application. The helpers at the end set the stage: one checks a person's name
 * and accounts, another has tasks submitted and approved so that pay and commission arise, and
 * others read the packet and the wallet sums. The tests act on the pages and then compare with the
 * wallet, which shows whether something was paid once, twice or not at all. Time and failure are
 * staged by writing dates to the database or by changing replies on their way.
 */
import { expect, type Page } from "@playwright/test";
import { and, eq } from "drizzle-orm";
import jsQR from "jsqr";
import sharp from "sharp";
import { chinaMonth, nextChinaDay } from "../rules/china-time";
import { addHours } from "../rules/deadlines";
import { monthBefore } from "../rules/months";
import { replaceBinding } from "../server/account/payout-bindings";
import { type Database, only } from "../server/database/connection";
import { leaderApplications, rankings, rewards, users } from "../server/database/schema";
import { prizeKey } from "../server/growth/reward-boards";
import { addRewards } from "../server/growth/rewards";
import { displayTask } from "../server/starting-data/task";
import { journeySettings } from "./helpers/database";
import { button, goBack, isTold, openTab, press, review, submit, test } from "./helpers/journey";
import { bindAlipay, decide, field, verified } from "./helpers/money-steps";
import { enter, newPhone, type Person, personAt, register } from "./helpers/people";
import { walkThrough } from "./helpers/usable";

test("a newcomer comes by the poster, and the inviter earns packet, commission and milestone", async ({
  db,
  newMember,
  openApp,
  page: stranger,
  baseURL,
}) => {
  const [inviter, publisher] = await Promise.all([newMember(), newMember()]);
  const page = await openApp(inviter);
  await openHub(page);
  await press(page, "立即邀请好友");
  // The download is awaited together with the press, so that it cannot start unseen.
  const [poster] = await Promise.all([page.waitForEvent("download"), press(page, "保存海报")]);
  expect(poster.suggestedFilename()).toBe(`榕帆集邀请海报-${inviter.session.user.publicId}.png`);
  const picture = sharp(await poster.path());
  expect(await picture.metadata()).toMatchObject({ width: 750, height: 1050 });
  const link = await page.locator("#inviteShareLink").inputValue();
  // As it is, and after a messenger has packed it.
  for (const copy of [picture, sharp(await picture.clone().jpeg({ quality: 40 }).toBuffer())]) {
    // The reader of the code wants four bytes a pixel, and a JPEG has no alpha, so it is added:
    // 750 × 1050 × 4 = 3,150,000 bytes.
    const pixels = await copy.clone().ensureAlpha().raw().toBuffer();
    expect(jsQR(new Uint8ClampedArray(pixels), 750, 1050)?.data).toBe(link);
  }

  const phone = newPhone();
  await register(stranger, phone, link);
  // The same newcomer again, now for direct API calls beside the browser he registered in.
  const friend = await personAt(`${baseURL}`, phone);
  await prove(db, friend);
  await earn(db, publisher, friend, 4);
  await press(stranger, "新人福利");
  await expect(stranger.getByText(`邀请人：${inviter.session.user.publicId}`)).toBeVisible();
  // Each gift waits for the one before it, so claiming the first brings the number of waiting ones
  // from 2 to 1.
  await expect(stranger.getByText("需先领取上一项奖励")).toHaveCount(2);
  await press(stranger, "立即领取");
  await expect(button(stranger, "已领取")).toBeDisabled();
  await expect(stranger.getByText("需先领取上一项奖励")).toHaveCount(1);

  await goBack(page);
  await press(page, "查看我的推广好友");
  await expect(
    page.getByRole("listitem").filter({ hasText: `下级 ID ${friend.session.user.publicId}` }),
  ).toContainText("尚未完成终身首次提现");
  await expect(page.getByRole("region", { name: "今日新增" })).toContainText("一级好友 1 人");
  // 8% of the 18.00 that each task has paid
  await expect(page.getByRole("region", { name: "推广收益" })).toContainText("今日收益 ¥5.76");
  await goBack(page);
  await press(page, "打开好友首登微信红包");
  await press(page, "拆红包");
  await expect(button(page, "已到账")).toBeDisabled();
  // The packet's amount is read from its row, so the sums below hold whatever it contains.
  const packetCents = (await packetOf(db, inviter)).amountCents;
  await expect(page.getByText(`已到账 ${(packetCents / 100).toFixed(2)}元`)).toBeVisible();

  // With two more who earn and withdraw, the first milestone is reached.
  const others = await Promise.all([1, 2].map(() => newMember({ deviceId: newPhone() })));
  // Each is bound to the inviter before earning, because the total below counts a commission on
  // their tasks too.
  for (const other of others) {
    await other.post("/invites/bind", { inviterPublicId: inviter.session.user.publicId });
    await prove(db, other);
    await earn(db, publisher, other, 1);
  }
  for (const one of [friend, ...others]) {
    // The person has an Alipay binding already, but the step that made it gave no id back, and the
    // withdrawal needs one.
    const bindingId = await bindAlipay(db, one);
    await one.post("/wallet/withdrawals", { walletType: "income", amount: "10", bindingId });
    await decide(page, "withdrawals", one, { decision: "mark_paid", providerReference: newPhone() });
  }
  await goBack(page);
  await press(page, /^福利八.*1060元/);
  await press(page, "查看裂变阶梯");
  await expect(page.getByText("进度 3/3 · 100% · 可领取")).toBeVisible();
  await press(page, "立即领取");
  await expect(page.getByText("进度 3/3 · 100% · 已到账")).toBeVisible();
  // The same three friends count towards the next step as well: 3 of 10 is 30%.
  await expect(page.getByText("进度 3/10 · 30%")).toBeVisible();
  await goBack(page);
  // Six tasks, four by the first friend and one by each of the others, give 6 × 1.44 = 8.64. Three
  // friends at 2.00 add 6.00 and the milestone 10.00, which makes 24.64 plus the packet.
  const totalCents = 6 * 1_44 + packetCents + 3 * 2_00 + 10_00;
  await expect(page.getByText(`¥${(totalCents / 100).toFixed(2)}累计奖励`)).toBeVisible();
  expect(await incomeOf(inviter)).toMatchObject({ inviteCents: totalCents });
});

test("a daily reward is paid once: to two devices, and after a reply that was cut off", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  await earn(db, publisher, worker, 3);
  const devices = [await openApp(worker), await openApp(worker)];
  for (const page of devices) {
    await press(page, "每日福利");
    await expect(page.getByText("进度 3/3")).toBeVisible();
    // The claim reaches the server and is carried out, but the page sees a broken connection and
    // has to find out for itself that the reward was paid.
    await page.route("**/benefits/*/claim", (route) => route.fetch().then(() => route.abort()));
  }
  // Both devices claim at the same moment, before either can know of the other.
  await Promise.all(devices.map((page) => press(page, "立即领取")));
  for (const page of devices) await expect(button(page, "已领取")).toBeDisabled();
  // The reward is 20 cents; a second payment would make it 40.
  expect(await incomeOf(worker)).toMatchObject({ benefitCents: 20 });
});

test("a new day shows at once, is asked for until it is read, and yesterday's key is not used again", async ({
  db,
  newMember,
  openApp,
}) => {
  const [worker, publisher] = await Promise.all([newMember(), newMember()]);
  await earn(db, publisher, worker, 3);
  const page = await openApp(worker);
  // Here the claim never reaches the server, so the reward stays open and can be pressed again.
  await page.route("**/benefits/*/claim", (route) => route.abort());
  await press(page, "每日福利");
  // Presses the button and gives back the key that the claim carried. The request can be seen even
  // though the route cuts it off.
  async function keyOfPress() {
    const [request] = await Promise.all([page.waitForRequest("**/claim"), press(page, "立即领取")]);
    return request.postDataJSON().idempotencyKey;
  }
  const key = await keyOfPress();
  // A repeated press is the same claim and must keep its key, so that the server can tell it from
  // a new one.
  expect(await keyOfPress()).toBe(key);

  // The app follows the time that the server's replies tell.
  const aheadMs = nextChinaDay(new Date()).getTime() - Date.now() + 60_000;
  // The offset lands one minute past the next midnight in China and keeps running with the real
  // clock.
  const tomorrow = () => new Date(Date.now() + aheadMs).toUTCString();
  let isDown = true;
  // Claims are left out of the pattern: this later route would otherwise take them from the one
  // that cuts them off.
  await page.route(/\/(health$|api\/v1\/(?!.*claim))/, async (route) => {
    if (route.request().url().endsWith("/benefits") && isDown) {
      // Even a failed reply carries the date, so the app learns of the new day while it cannot yet
      // read the progress.
      return route.fulfill({ status: 502, headers: { date: tomorrow() } });
    }
    const response = await route.fetch();
    await route.fulfill({ response, headers: { ...response.headers(), date: tomorrow() } });
  });
  await keyOfPress();
  // One minute past midnight leaves 23:59:00, and the seconds gone since then bring it to 23:58.
  await expect(page.getByRole("timer")).toContainText("23时58分");
  // The app itself starts the new day at zero, without waiting for the server.
  await expect(page.getByText("进度 0/5")).toBeVisible();
  isDown = false;
  // Asked again after the failures, the server tells the progress that it knows.
  await expect(page.getByText("进度 3/5")).toBeVisible();
  // The new day's claim is another claim, and under the old key it could be taken for yesterday's.
  expect(await keyOfPress()).not.toBe(key);
  // Requests may still be under way in the handlers, and their errors no longer matter here.
  await page.unrouteAll({ behavior: "ignoreErrors" });
});

test("last month's prize is claimed once; a late reply does not bring the page back", async ({
  db,
  newMember,
  openApp,
}) => {
  const winner = await newMember({ displayName: "状元郎" });
  const [userId, now] = [winner.session.user.id, new Date()];
  const period = monthBefore(chinaMonth(now));
  // As a closing leaves it, but with a window that is open whatever day it is.
  await db.transaction(async (tx) => {
    await tx
      .insert(rankings)
      .values({ board: "promotion", period, userId, metric: 1234, prizeCents: 100_00, reachedAt: now });
    // The key is made from board, month and winner, so it names this one prize.
    const prize = { userId, period, amountCents: 100_00, key: prizeKey("promotion", period, userId) };
    const detail = { board: "promotion", reason: "推广榜奖金" } as const;
    await addRewards(tx, [
      {
        ...prize,
        detail,
        type: "ranking",
        status: "claimable",
        availableAt: now,
        expiresAt: addHours(now, 1),
      },
    ]);
  });
  const page = await openApp(winner);
  await press(page, "推广奖励");
  await press(page, "上期榜单");
  // The name shows its first and last character only, 1234 gets a comma, and 100_00 cents read as
  // 100.00.
  await expect(page.getByRole("row", { name: "第1名 状***郎 1,234 100.00" })).toBeVisible();
  await goBack(page);
  await expect(page.locator("#featurePage")).toBeHidden();

  await press(page, "推广奖励");
  // Resolves when the claim arrives and hands over the function that lets it go on. Awaiting it
  // further down proves that the claim was sent before it is released.
  const held = new Promise<() => Promise<void>>((resolve) =>
    page.route("**/claim", (route) => resolve(() => route.continue())),
  );
  await press(page, "领取上月榜单奖金 100.00元");
  await goBack(page);
  await (await held)();
  await isTold(page, "推广榜奖金领取成功，收益钱包已更新");
  // The late reply may show its message, but it must not open the page that was left.
  await expect(page.locator("#featurePage")).toBeHidden();
  await press(page, "推广奖励");
  await expect(button(page, "上月奖金已领取")).toBeDisabled();
  expect(await incomeOf(winner)).toMatchObject({ inviteCents: 100_00 });
});

test("a notification leads to the packet, and one that has run out says so when pressed", async ({
  db,
  newMember,
  openApp,
  page: stranger,
  baseURL,
}) => {
  const inviter = await newMember();
  const phone = newPhone();
  await register(stranger, phone, `/register?inviteCode=${inviter.session.user.publicId}`);
  await expect(stranger).toHaveURL("/");
  await stranger.evaluate("korvelRealApi.logout()");
  await press(stranger, "注册");
  // The friend's code was used at registration and must not linger in the form after signing out.
  await expect(stranger.getByLabel("邀请码（选填）")).toHaveValue("");
  // Who comes back by a friend's link would hand on the friend's code by sharing the page.
  await stranger.goto("/register?inviteCode=528226");
  await press(stranger, "登录");
  await enter(stranger, phone);
  await expect(stranger).toHaveURL("/");
  // This time he is still signed in, so the address with the code leads straight home.
  await stranger.goto("/register?inviteCode=528226");
  await expect(stranger).toHaveURL("/");
  await prove(db, await personAt(`${baseURL}`, phone));

  const page = await openApp(inviter);
  await openTab(page, "我的");
  for (const way of [/^消息中心/, /^消息通知/, /收到好友首登红包/, "查看奖励"]) await press(page, way);
  await expect(page.getByText("您有1个待拆红包")).toBeVisible();
  // The packet runs out while the page still shows it as ready to open.
  await db
    .update(rewards)
    .set({ expiresAt: new Date() })
    .where(eq(rewards.id, (await packetOf(db, inviter)).id));
  // With this reading cut off, the page can learn of the expiry only from the answer to the press.
  await page.route("**/invites/mine", (route) => route.abort());
  await press(page, "拆红包");
  await expect(page.getByText("红包已过期")).toBeVisible();
  await expect(button(page, "已过期")).toBeDisabled();
});

test("everybody can use the growth pages, and back leads to where they were", async ({
  db,
  newMember,
  openApp,
}) => {
  const member = await newMember();
  const page = await openApp(member);
  // Sets the outcome in the database, to be used as a step in the walk below between two visits to
  // the same page.
  const passAssessment = () =>
    db
      .update(leaderApplications)
      .set({ status: "qualified", qualifiedAt: new Date() })
      .where(eq(leaderApplications.userId, member.session.user.id));
  // Every row goes on from the page where the last one ended, so the steps back belong to the
  // route and rows cannot be moved freely.
  await walkThrough(page, [
    ["需绑定微信", /^新人福利$/],
    ["今日进度", bindWechat, /^每日福利$/],
    ["距离上榜还差 20.00", goBack, /^任务奖励$/, "游戏奖励榜"],
    ["奖金次月1日自动到账", /^规则$/],
    ["游戏奖励榜 · 上期榜单", goBack, goBack, /^任务奖励$/, "上期榜单"],
    ["十重福利，一次看清", goBack, goBack, openHub],
    ["暂无待拆红包", "打开好友首登微信红包"],
    ["扫码注册", "立即邀请好友"],
    ["专属邀请链接", "链接邀请"],
    ["暂无二级好友", goBack, "查看我的推广好友", /^二级好友/],
    ["实用技巧", goBack, /^推广攻略/],
    ["适合人群", goBack, /^推广案例/],
    ["首次提现到账的人数计算，每人1元", goBack, /^福利九/],
    ["剩余 30 天", "申请掌门人"],
    [/^领取时间：.*-05 23:59；/, passAssessment, goBack, /^福利九/, "立即开通掌门人"],
    ["暂未进入榜单", goBack, /^福利七.*440元/, "查看推广榜单"],
    ["当前裂变收益", "裂变奖励"],
    ["规则说明", /^规则$/],
  ]);
  await goBack(page);
  // Coming back restores the place on the long page, not just the page itself.
  await expect(button(page, /^福利七/)).toBeInViewport();

  await press(page, "查看我的推广好友");
  // The spaces are dropped before the search, as the message below names a bare 58.
  await field(page, "一级好友下级 ID").fill(" 58 ");
  await press(page, "查找");
  await expect(page.getByText("当前一级好友中没有 ID 含“58”的记录。")).toBeVisible();
  await expect(field(page, "一级好友下级 ID")).toBeFocused();
  await press(page, /^二级好友/);
  // The two levels have separate search fields, so the 58 does not carry over.
  await expect(field(page, "二级好友下级 ID")).toHaveValue("");
});

test("whoever is not verified reads why missions and boards leave him out", async ({
  newMember,
  openApp,
}) => {
  // The same member meets the reason on all three pages, and the way out leads to the form for the
  // papers.
  await walkThrough(await openApp(await newMember({ identityStatus: "unverified" })), [
    ["完成实名认证后才能领取每日福利", /^每日福利$/],
    ["完成实名认证后才会进入榜单", goBack, /^任务奖励$/],
    ["完成实名认证后才会进入榜单", goBack, /^推广奖励$/],
    ["证件信息", "去认证"],
  ]);
});

/** From the newcomer's page and back, which then asks for it no more. */
async function bindWechat(page: Page) {
  // A hidden page reads no news, which would bring it too within half a minute.
  await page.evaluate('Object.defineProperty(document, "hidden", { value: true, configurable: true })');
  await press(page, "去绑定");
  const started = page.waitForResponse("**/bind/start");
  await press(page, "微信授权绑定");
  // The state ties the callback to the binding just started, so it is taken from the address the
  // server gave out. The test then posts the callback in WeChat's place.
  const state = new URL((await (await started).json()).authorizationUrl).searchParams.get("state");
  await page.request.post(`/api/v1/auth/wechat/official-account/callback?state=${state}&code=${newPhone()}`);
  await isTold(page, "微信授权绑定成功");
  await goBack(page);
  await expect(page.getByText("需绑定微信")).toHaveCount(0);
  // The override sat on the document object itself, so deleting it uncovers the browser's own
  // property. It could not be deleted had it not been made configurable.
  await page.evaluate("delete document.hidden");
}

async function openHub(page: Page) {
  await openTab(page, "我的");
  await page.locator('[data-mine-action="invite"]').click();
}

/** Name, WeChat and Alipay, all checked */
async function prove(db: Database, person: Person) {
  const { id } = person.session.user;
  await db
    .update(users)
    .set({ identityStatus: "verified", ...verified })
    .where(eq(users.id, id));
  // A new phone number stands for the account, so no two people share one.
  const wechat = { type: "wechat", status: "verified", nameChecked: true, account: newPhone() } as const;
  await db.transaction((tx) => replaceBinding(tx, id, wechat, journeySettings()));
  await bindAlipay(db, person);
}

/** Tasks of 20.00, approved */
async function earn(db: Database, publisher: Person, worker: Person, count: number) {
  // With a single slot, each task is used up by one submission, so every round below needs a new
  // one.
  const values = { publisherId: publisher.session.user.id, unitRewardCents: 20_00, totalSlots: 1 };
  for (let done = 0; done < count; done++) {
    const task = await db.transaction((tx) => displayTask(tx, { ...values, bountyName: newPhone() }));
    // The pay arises from the approval, so the publisher has to review each submission before the
    // next round.
    await review(publisher, await submit(db, worker, task), { decision: "approve" });
  }
}

const packetOf = (db: Database, { session }: Person) =>
  only(
    db
      .select()
      .from(rewards)
      .where(and(eq(rewards.userId, session.user.id), eq(rewards.type, "red_packet"))),
  );

/**
 * Sums come from the wallet's API in cents, so the tests can compare exact amounts instead of
 * formatted text.
 */
const incomeOf = async (person: Person) => (await person.get("/wallet")).sums;
