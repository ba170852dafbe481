/*
 * Runs the money forms of the wallet in a real browser against a real server, and breaks the
 * replies on purpose. The payee fixture gives each test an open page and a reading of the income
 * balance that does not pass through that page. Routes set on the page decide which replies are
 * lost, held or replaced, while the write itself still reaches the server. So a test can compare
 * what the user is told with what the server has booked. Routes and dialog listeners must be in
 * place before the press that they concern.
 */
import { expect, type Page, type Route } from "@playwright/test";
import { eq } from "drizzle-orm";
import { users } from "../server/database/schema";
import { fund } from "../server/testing/money";
import { test as base, button, goBack, isTold, press } from "./helpers/journey";
import { bindAlipay, decide, field, openMine, records, verified } from "./helpers/money-steps";
import type { Person } from "./helpers/people";
import { expectUsable } from "./helpers/usable";

/** Somebody with ¥100 in each wallet and an account to be paid to, on the tab 我的 */
const test = base.extend<{ payee: { page: Page; person: Person; income: () => Promise<number> } }>({
  payee: async ({ db, newMember, openApp }, use) => {
    const person = await newMember(verified);
    await fund({ db }, person.session.user, { incomeCents: 100_00, bountyCents: 100_00 });
    await bindAlipay(db, person);
    // Asks the server as the person and not through the page, so routes that cut off the page
    // leave this reading intact. Cents become yuan: 9000 gives 90.
    const income = async () => (await person.get("/wallet")).account.income_balance_cents / 100;
    await use({ page: await openMine(await openApp(person)), person, income });
  },
});

/**
 * Both moves take their ten yuan from the income wallet, although the transfer form is opened from
 * the bounty wallet. That is why one reading of the income balance serves for both.
 */
const moves = [
  {
    name: "withdrawal",
    wallet: /^收益余额/,
    form: "提现",
    path: "**/wallet/withdrawals",
    done: "提现申请已提交",
  },
  { name: "transfer", wallet: /^悬赏余额/, form: "划转", path: "**/income-to-bounty", done: "已划转 ¥10.00" },
];

/** The next write is carried out; what becomes of its reply is up to `reply`. */
const afterWrite = (
  page: Page,
  path: string,
  reply: (route: Route, passOn: () => Promise<void>) => unknown,
) =>
  page.route(
    path,
    async (route) => {
      // The request really goes to the server here, before the page hears anything. Aborting the
      // route afterwards therefore loses the reply and not the write. With times set to 1, the
      // next write passes untouched.
      const response = await route.fetch();
      await reply(route, () => route.fulfill({ response }));
    },
    { times: 1 },
  );

/** Keeps the next reply back until the function given is called. */
async function holdReply(page: Page, path: string) {
  let release = () => {};
  // The promise runs its function at once, so release is already the real resolver when it is
  // returned. Calling it before the write arrives is harmless: the reply then passes without
  // waiting.
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await afterWrite(page, path, (_route, passOn) => released.then(passOn));
  return release;
}

for (const { name, wallet, form, path, done } of moves) {
  const amount = (page: Page) => page.getByRole("textbox", { name: form });
  async function ask(page: Page) {
    await press(page, form);
    await amount(page).fill("10");
    await press(page, `确认${form}`);
  }

  // The income goes 100, 90, 80, 70: three moves of ten yuan are carried out, though five presses
  // confirm one. The second press only learns of the first move, and the fourth is declined in the
  // dialog.
  test(`a ${name} without a reply is made once, and an equal one after it is made too`, async ({ payee }) => {
    const { page, income } = payee;
    await press(page, wallet);
    await page.route("**/writes/*", (route) => route.abort());
    await afterWrite(page, path, (route) => route.fulfill({ status: 502, body: "Bad Gateway" }));
    await ask(page);
    await isTold(page, "请求失败（502）");
    await expect(page.locator("#walletPage")).toContainText("¥90.00");
    await press(page, `确认${form}`);
    await isTold(page, done);
    expect(await income()).toBe(90);

    await afterWrite(page, path, (route) => route.abort());
    await ask(page);
    await isTold(page, "无法连接后端");
    // The block has to be lifted before the reload, as the reloaded app can tell the outcome of
    // the lost move only when it gets through to ask for it.
    await page.unroute("**/writes/*");
    await page.reload();
    await isTold(page, "（¥10.00）已成功，无需重复操作");
    await press(await openMine(page), wallet);
    // The user may have missed that message, so the same request again asks him first.
    page.once("dialog", (question) => question.dismiss());
    await ask(page);
    await isTold(page, "没有重复操作");
    expect(await income()).toBe(80);

    // If the app learns of the success at once, it goes on as if no reply had been lost.
    await afterWrite(page, path, (route) => route.abort());
    // Playwright dismisses a dialog that has no listener, so consent must be registered before the
    // press. The form still holds the 10 from the declined attempt, hence no new call of ask.
    page.once("dialog", (question) => question.accept());
    await press(page, `确认${form}`);
    await isTold(page, done);
    await expect(records(page).getByText("10.00元")).toHaveCount(3);
    expect(await income()).toBe(70);
  });

  test(`a ${name} on a slow line takes no second press, spares the next form and needs no read`, async ({
    payee,
  }) => {
    const { page, income } = payee;
    await press(page, wallet);
    const release = await holdReply(page, path);
    await ask(page);
    // The server has booked the move while the page still waits, which is the state that the
    // following steps need.
    await expect.poll(income).toBe(90);
    await goBack(page);
    await press(page, form);
    await amount(page).fill("20");
    await expect(button(page, `确认${form}`)).toHaveClass(/busy/);
    // A dispatched event skips Playwright's own checks, so it reaches even a button that a normal
    // click would wait for. If it were taken, another 20 would leave the wallet and the last
    // reading would not be 90.
    await button(page, `确认${form}`).dispatchEvent("click");

    // Matches the reading of the wallet, with or without a query, but not the paths below it such
    // as /wallet/withdrawals. The success must show from the reply of the write alone.
    await page.route(/\/wallet(\?|$)/, (route) => route.abort());
    release();
    await isTold(page, done);
    await expect(amount(page)).toHaveValue("20");
    expect(await income()).toBe(90);
  });
}

/** Ten yuan leave the wallet, and the user reads that nothing could be reached. */
async function withdrawUnheard(page: Page) {
  await press(page, /^收益余额/);
  // This block outlives the function. Callers lift it when the app may learn what became of the
  // withdrawal, and find the form still open with 10 in it.
  await page.route("**/writes/*", (route) => route.abort());
  await afterWrite(page, "**/wallet/withdrawals", (route) => route.abort());
  await press(page, "提现");
  await field(page, "提现金额").fill("10");
  await press(page, "确认提现");
  await isTold(page, "无法连接后端");
}

// From 100, the unheard withdrawal leaves 90. The first press with 20 brings only the news of it,
// and the second, with consent, takes the 20 and leaves 70.
test("another amount after a lost reply is not withdrawn on top", async ({ payee }) => {
  const { page, income } = payee;
  await withdrawUnheard(page);
  await field(page, "提现金额").fill("20");
  await page.unroute("**/writes/*");
  await press(page, "确认提现");
  await isTold(page, "刚才的提现申请（¥10.00）已成功，请核对后再操作");
  await expect(field(page, "提现金额")).toHaveValue("20");
  expect(await income()).toBe(90);
  page.once("dialog", (question) => question.accept());
  await press(page, "确认提现");
  await isTold(page, "提现申请已提交");
  expect(await income()).toBe(70);
  await goBack(page);

  // The records explain the balance also when they are lost the first time.
  await page.route("**/wallet?walletType=income", (route) => route.abort(), { times: 1 });
  await press(page, /^收益余额 ¥70\.00/);
  await expect(records(page)).toContainText("-20.00元");
});

test("a withdrawal whose reply is lost is seen in a second tab, and told in the first", async ({
  payee,
  openApp,
}) => {
  const { page, person, income } = payee;
  await withdrawUnheard(page);

  // Routes belong to one page, so the second tab reaches the server freely while the first is
  // still cut off.
  const second = await openMine(await openApp(person));
  await press(second, /^收益余额 ¥90\.00/);
  await press(second, "提现记录");
  await expect(records(second).getByText("10.00元")).toHaveCount(1);

  await page.unroute("**/writes/*");
  // Stands for the user coming back to the tab, without a reload or a press.
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await isTold(page, "刚才的提现申请（¥10.00）已成功");
  await expect(button(page, "确认提现")).toBeHidden();
  expect(await income()).toBe(90);
});

test("the keyboard's own key closes it, and moves no money", async ({ payee }) => {
  const { page, income } = payee;
  for (const { wallet, form, done } of moves) {
    await press(page, wallet);
    await press(page, form);
    const amount = page.locator("#walletPage").getByRole("textbox");
    await amount.pressSequentially("10");
    await amount.press("Enter");
    await expect(amount).not.toBeFocused();
    await expect(amount).toHaveValue("10");
    // Read after Enter and before the button, so a withdrawal sent by the key would show here as
    // 90 instead of 100. The transfer starts at 90 because the withdrawal came first.
    const before = await income();
    await press(page, `确认${form}`);
    await isTold(page, done);
    expect([before, await income()]).toEqual(form === "提现" ? [100, 90] : [90, 80]);
    await goBack(page);
  }
});

test("who tops up is asked only while he is not verified, also when that has changed since", async ({
  db,
  newMember,
  openApp,
}) => {
  const member = await newMember({ identityStatus: "pending" });
  const page = await openMine(await openApp(member));
  const questions: string[] = [];
  // Stays for both rounds and collects every question. It must also answer, since a dialog with a
  // listener blocks the page until it is dismissed or accepted.
  page.on("dialog", (dialog) => {
    questions.push(dialog.message());
    void dialog.dismiss();
  });
  for (const identityStatus of ["pending", "verified"] as const) {
    await db.update(users).set({ identityStatus }).where(eq(users.id, member.session.user.id));
    await press(page, /^悬赏余额/);
    // The wait begins before the press, so that a quick response is not missed. Confirming before
    // the profile has arrived could still act on the old status in the second round.
    const isRead = page.waitForResponse("**/profile");
    await press(page, "充值");
    await (await isRead).finished();
    await field(page, "充值金额").fill("20");
    await press(page, /^确认充值/);
    // The same list is right in both rounds: the first adds the one question, and the second,
    // after the verification, must add none.
    expect(questions).toEqual([expect.stringContaining("还没有完成实名认证")]);
    await goBack(page);
    await goBack(page);
  }
});

test("a withdrawal keeps the whole yuan of what is typed or pasted", async ({ payee: { page } }) => {
  await press(page, /^收益余额/);
  await press(page, "提现");
  const amount = field(page, "提现金额");
  // A comma before three digits groups thousands, so 1,000 stays 1000, but 12,5 ends at 12 and
  // 0,125 at 0. Full-width digits and marks count like the plain ones.
  const cases = {
    "12.5": "12",
    "0.4": "0",
    ".5": "0",
    "12,5": "12",
    "12，50": "12",
    "0,125": "0",
    "1,000": "1000",
    "1,000,5": "1000",
    "¥ 1,200.50": "1200",
    "１２。５": "12",
  };
  // Filling sets the text at once, like a paste. Typing passes through each unfinished form, such
  // as "1," on the way to 1,000, and must end at the same value.
  for (const [written, kept] of Object.entries(cases)) {
    await amount.fill(written);
    await expect(amount, `pasted ${written}`).toHaveValue(kept);
    await amount.clear();
    await amount.pressSequentially(written);
    await expect(amount, `typed ${written}`).toHaveValue(kept);
  }
  // The last case left 12. Backspace makes it 1, and 50 makes it 150, so nothing of the dropped
  // fraction lingers.
  await amount.press("Backspace");
  await amount.pressSequentially("50");
  await expect(amount).toHaveValue("150");
});

// Income is 100 plus 100 times 0.01, less 12.34, so 88.66; the returned 7 cancels out. Bounty is
// 100 less 30 plus 12.34, so 82.34, and 112.34 once the 30 come back.
test("each wallet's lists explain its own balance, however long they are", async ({ db, payee }) => {
  const { page, person } = payee;
  for (let time = 0; time < 100; time++) await fund({ db }, person.session.user, { incomeCents: 1 });
  const [{ id: bindingId }] = (await person.get("/profile/bindings")).items;
  await person.post("/wallet/withdrawals", { walletType: "income", amount: "7", bindingId });
  await decide(page, "withdrawals", person, { decision: "reject", reason: "收款账户姓名不符" });
  await person.post("/wallet/withdrawals", { walletType: "bounty", amount: "30", bindingId });
  await person.post("/wallet/transfers/income-to-bounty", { amount: "12.34" });
  // Only the rows near the view stand in the page.
  const sum = async () => {
    const amounts = await records(page).evaluate(async (list) => {
      const read: string[] = [];
      // Each stretch is scrolled into view and given two frames to draw before its amounts are
      // read. The next sibling is looked up only then, so stretches added meanwhile are counted
      // too.
      for (let stretch = list.firstElementChild; stretch; stretch = stretch.nextElementSibling) {
        stretch.scrollIntoView();
        await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
        read.push(...[...stretch.querySelectorAll(".money")].map((amount) => amount.textContent ?? ""));
      }
      return read;
    });
    // Parsing stops at the first character that is no number, so "-20.00元" counts as -20. Two
    // fixed decimals remove the rounding errors of a hundred additions.
    return amounts.reduce((total, text) => total + Number.parseFloat(text), 0).toFixed(2);
  };

  await press(page, /^收益余额/);
  await expect(page.locator(".balance")).toContainText("¥88.66");
  await button(page, "加载更多").scrollIntoViewIfNeeded();
  await expect.poll(sum).toBe("88.66");
  await press(page, "提现记录");
  await expect(records(page)).toContainText("原因：收款账户姓名不符");
  expect(await sum()).toBe("-7.00");
  await expectUsable(page, "a returned withdrawal");
  await goBack(page);

  await press(page, /^悬赏余额 ¥82\.34/);
  await expect.poll(sum).toBe("82.34");
  await press(page, "提现记录");
  await expect.poll(sum).toBe("-30.00");
  await decide(page, "withdrawals", person, { decision: "reject", reason: "重复申请" });
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await expect(page.locator(".balance")).toContainText("¥112.34");

  await page.evaluate("korvelOpenMessageNotificationThread()");
  await button(page, "查看钱包").first().click();
  await expect(page.locator("#walletPage h1")).toHaveText("悬赏钱包");
  await expect(page.locator("#walletPage")).not.toHaveAttribute("inert");
});
