/*
 * Measures a full synchronisation for a user with a long history, and checks that it reads nothing
 * twice. `fillBusyUser` writes the history in one transaction, so the data appears as a whole or
 * not at all. The user then signs in, and `measureSynchronisation` opens the app in a phone-sized
 * page and calls its `sync` repeatedly, noting the time and the addresses fetched. Both reported
 * figures come from the same round, the one with the middle time.
 */
import type { Browser } from "@playwright/test";
import type { AuthSession } from "../../contract/account";
import type { Id } from "../../contract/common";
import { createUser, type NewUser } from "../../server/account/users";
import type { Settings } from "../../server/base/settings";
import type { Database } from "../../server/database/connection";
import { notices } from "../../server/database/schema";
import { folderStorage } from "../../server/outside/storage";
import { askingIn } from "../../server/starting-data/sample/asked";
import { keepDrawing } from "../../server/starting-data/sample/drawings";
import { ordersIn } from "../../server/starting-data/sample/orders";
import { writeMessage } from "../../server/starting-data/sample/talk";
import { displayTask } from "../../server/starting-data/task";
import { keepSession } from "../../tests/helpers/people";
import { type Bench, newIdentity, signIn } from "./measurement";

const SIGN_UPS = 100;
const CONVERSATIONS = 50;
const NOTICES = 200;

export async function synchronisation({ server, browser, report }: Bench) {
  const identity = await newIdentity();
  await fillBusyUser(server.db, server.settings, identity);
  const busy = await signIn(server, identity.phone);
  const { milliseconds, requests, repeated } = await measureSynchronisation(browser, server.address, busy);
  report({
    what: "全量同步：100 个报名、50 个会话、200 条通知",
    measured: milliseconds,
    unit: "ms",
    aim: ["≤", 400],
  });
  report({
    what: `全量同步的 ${requests.length} 次读取中重复的`,
    measured: repeated.length,
    unit: "次",
    aim: ["≤", 0],
  });
}

/** A user with a long history: every second sign-up is paid, and every second conversation has news. */
export async function fillBusyUser(db: Database, settings: Settings, identity: NewUser) {
  const storage = folderStorage(settings);
  const proof = await keepDrawing(storage, "proof-profile");
  return db.transaction(async (tx) => {
    // The suffix keeps the publisher's phone different from the user's, so one identity can yield
    // both accounts.
    const publisher = await createUser(tx, { phone: `${identity.phone}-p`, passwordHash: "" }, settings);
    const user = await createUser(tx, identity, settings);
    const orders = ordersIn(tx, askingIn(tx, storage, settings), proof);
    for (let number = 0; number < SIGN_UPS; number++) {
      const task = await displayTask(tx, { publisherId: publisher.id, title: `体验任务 ${number}` });
      const application = await orders.signUp(task.id, user.id);
      await orders.submit(application);
      // Odd numbers are approved, which makes 50 of the 100; the even ones stay handed in.
      if (number % 2) await orders.approve(application);
      // Numbers 0 to 49 get a conversation. The sign-up and its submission come before this line,
      // so the later ones still have those.
      if (number >= CONVERSATIONS) continue;
      const conversation = { taskId: task.id, memberId: user.id, publisherId: publisher.id };
      await writeMessage(tx, conversation, user.id, "您好，请问今天还能提交吗？");
      // The publisher's answer must come after the user's question, so that the last word in these
      // 25 conversations is the other side's and counts as news.
      if (number % 2) await writeMessage(tx, conversation, publisher.id, "可以的，截图请包含用户ID。");
    }
    await tx
      .insert(notices)
      .values(Array.from({ length: NOTICES }, (_, number) => noticeFor(user.id, number)));
    return user;
  });
}

function noticeFor(userId: Id<"user">, number: number) {
  return {
    userId,
    type: "application" as const,
    title: "任务审核已通过",
    body: `第${number}个任务的奖励已到账`,
  };
}

/**
 * How long one full synchronisation takes, and what it asks. The middle of several, so that whatever else
 * the machine does counts little.
 */
async function measureSynchronisation(browser: Browser, address: string, session: AuthSession, rounds = 9) {
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  await keepSession(page, session);
  await page.goto(address);
  // The callback runs in the page and cannot reach this module's variables, so the number of
  // rounds is handed over as an argument. What it returns is serialised on the way back, hence
  // plain numbers and strings.
  const outcomes = await page.evaluate(async (count) => {
    const { korvelRealApi } = window as unknown as { korvelRealApi: { sync: () => Promise<void> } };
    // The one that the page began with
    await korvelRealApi.sync();
    const measured: { milliseconds: number; requests: string[] }[] = [];
    while (measured.length < count) {
      // Without this the entries of earlier rounds would still be listed, and every address would
      // look repeated.
      performance.clearResourceTimings();
      const start = performance.now();
      await korvelRealApi.sync();
      const milliseconds = performance.now() - start;
      const entries = performance.getEntriesByType("resource") as PerformanceResourceTiming[];
      // Images, scripts and the like have other initiator types and are left out.
      const requests = entries.filter(({ initiatorType }) => initiatorType === "fetch");
      measured.push({ milliseconds, requests: requests.map(({ name }) => name) });
    }
    return measured;
  }, rounds);
  await page.close();
  outcomes.sort((a, b) => a.milliseconds - b.milliseconds);
  // Of nine sorted rounds this is index 4. The whole round is taken, not just its time, so the
  // requests belong to the time reported.
  const { milliseconds, requests } = outcomes[Math.floor(rounds / 2)] as (typeof outcomes)[number];
  // `indexOf` finds the first occurrence, so each later one is kept: a, b, a, a gives two repeats.
  // The name includes the query, so two pages of one list are different reads.
  const repeated = requests.filter((request, position) => requests.indexOf(request) !== position);
  return { milliseconds, requests, repeated };
}
