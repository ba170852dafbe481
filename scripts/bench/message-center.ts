/*
 * Measures whether the message center stays quick for a user with ten thousand unread
 * notifications. The same busy user is measured before and after the notifications are added, each
 * time over several fresh pages. The waiting is timed inside the page, so the way between test and
 * browser does not count.
 */
import type { Browser } from "@playwright/test";
import type { AuthSession } from "../../contract/account";
import type { Database } from "../../server/database/connection";
import { notices } from "../../server/database/schema";
import { keepSession } from "../../tests/helpers/people";
import { type Bench, median, newIdentity, signIn } from "./measurement";
import { NO_GROWTH } from "./rows";
import { fillBusyUser } from "./synchronisation";

const AT_A_TIME = 1000;

export async function messageCenter({ server, browser, report }: Bench) {
  const identity = await newIdentity();
  await fillBusyUser(server.db, server.settings, identity);
  const busy = await signIn(server, identity.phone);
  const withFew = await measureMessageCenter(browser, server.address, busy);
  await addNotifications(server.db, busy, 10_000);
  const withMany = await measureMessageCenter(browser, server.address, busy);
  for (const [step, name] of [
    ["openMs", "打开"],
    ["pageMs", "下一页"],
  ] as const) {
    report({
      what: `消息中心，10000 条未读通知：${name}`,
      measured: withMany[step],
      unit: "ms",
      baseline: [withFew[step], "加入这些通知之前"],
      ratio: NO_GROWTH,
      aim: ["≤", 300],
    });
  }
}

/** Gives a user so many more unread notifications. */
async function addNotifications(db: Database, { user }: AuthSession, count: number) {
  const notice = { userId: user.id, type: "wallet" as const, title: "提现已到账", body: "请查看收款账户" };
  // The last batch takes just what is left: 2500 would go in as 1000, 1000 and 500.
  for (let added = 0; added < count; added += AT_A_TIME) {
    await db.insert(notices).values(Array.from({ length: Math.min(AT_A_TIME, count - added) }, () => notice));
  }
}

/** On a page that has just been loaded: from the tap until the center stands, and until a further page does. */
async function measureMessageCenter(browser: Browser, address: string, session: AuthSession, rounds = 7) {
  const times: { openMs: number; pageMs: number }[] = [];
  for (let round = 0; round < rounds; round++) {
    // Has a browser context of its own, so nothing cached or stored in an earlier round helps; the
    // session must therefore be put in each time, before the page opens.
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
    await keepSession(page, session);
    await page.goto(address);
    // Playwright waits for the promise, so the synchronisation is over before the tap and does not
    // count towards it.
    await page.evaluate("korvelRealApi.sync()");
    // The function is sent to the page as text, so it can use only its argument and what the page
    // itself offers. The awaited element must not be there beforehand, or the time is next to
    // nothing.
    const timed = (control: string, awaited: string) => page.evaluate(timeUntilShown, { control, awaited });
    const openMs = await timed('[data-mine-action="messages"]', "[data-kvl-message-notifications]");
    // Only leads to the notifications and waits for the button that asks for more; its time is not
    // kept.
    await timed("[data-kvl-message-notifications]", "[data-phase6-notification-more]");
    await page.evaluate("korvelRealApi.sync()");
    // The fortieth record tells that the further page has been added to the list.
    const pageMs = await timed("[data-phase6-notification-more]", ".message-record:nth-child(40)");
    times.push({ openMs, pageMs });
    await page.close();
  }
  return {
    openMs: median(times.map(({ openMs }) => openMs)),
    pageMs: median(times.map(({ pageMs }) => pageMs)),
  };
}

async function timeUntilShown({ control, awaited }: { control: string; awaited: string }) {
  const start = performance.now();
  document.querySelector<HTMLElement>(control)?.click();
  // Looks once per frame, so the result is exact to about one frame, some 16 ms on a 60 Hz screen.
  while (!document.querySelector(awaited)) await new Promise(requestAnimationFrame);
  return performance.now() - start;
}
