/*
 * Compares how long a publisher's reads take with 200 sign-ups and with 5,000, to show whether
 * they grow with the data. `fillBusyPublisher` builds the publisher: the first 101 sign-ups go
 * through the ordinary steps, and the rest are inserted as copies of the one that was paid. Each
 * measurement makes a publisher of its own in the same database, so the large one runs beside the
 * data of the small ones. The filling is exported, since the benchmark of the publisher's
 * synchronisation starts from the same data.
 */
import { eq, sql } from "drizzle-orm";
import { createUser, type NewUser } from "../../server/account/users";
import { newId } from "../../server/base/ids";
import type { Settings } from "../../server/base/settings";
import { type Database, only } from "../../server/database/connection";
import { applications, audit, submissions } from "../../server/database/schema";
import { folderStorage } from "../../server/outside/storage";
import { askingIn } from "../../server/starting-data/sample/asked";
import { keepDrawing } from "../../server/starting-data/sample/drawings";
import { ordersIn } from "../../server/starting-data/sample/orders";
import { displayTask } from "../../server/starting-data/task";
import type { Bench } from "./measurement";
import { NO_GROWTH } from "./rows";
import type { BenchServer } from "./server";
import { timedReads } from "./timed-reads";

const TASKS = 100;
const RUNNING = 20;
const WAITING = 100;

export async function publisherReads({ server, report }: Bench) {
  // The first round only warms the server up.
  await measurePublisherReads(server, 200);
  const small = await measurePublisherReads(server, 200);
  const large = await measurePublisherReads(server, 5000);
  for (const [read, name] of [
    ["tasks", "任务"],
    ["figures", "数据"],
    ["submissions", "一页提交"],
  ] as const) {
    report({
      what: `悬赏主 100 个任务、5000 个报名：${name}`,
      measured: large[read],
      unit: "ms",
      baseline: [small[read], "200 个报名"],
      ratio: NO_GROWTH,
    });
  }
}

/** 100 tasks, 20 of them running. The newest has all the sign-ups: 100 wait for the review, the others are paid. */
export async function fillBusyPublisher(db: Database, settings: Settings, identity: NewUser, signUps = 5000) {
  const storage = folderStorage(settings);
  const proof = await keepDrawing(storage, "proof-profile");
  const filled = await db.transaction(async (tx) => {
    const publisher = await createUser(tx, identity, settings);
    const publisherId = publisher.id;
    for (let number = 1; number < TASKS; number++) {
      // Numbers 81 to 99 are active, which makes 19. The task created after the loop is the
      // twentieth, and being the last it is also the newest.
      const status = number > TASKS - RUNNING ? "active" : "ended";
      await displayTask(tx, { publisherId, status, title: `体验任务 ${number}` });
    }
    const task = await displayTask(tx, { publisherId, totalSlots: signUps + 1, reviewLimitMinutes: 4320 });
    const orders = ordersIn(tx, askingIn(tx, storage, settings), proof);
    const handIn = async () => {
      const member = await createUser(tx, { phone: null, passwordHash: "" }, settings);
      const id = await orders.signUp(task.id, member.id);
      await orders.submit(id);
      return id;
    };
    for (let number = 0; number < WAITING; number++) await handIn();
    // This one is handed in like the waiting ones but then approved, so that its rows can serve as
    // the pattern for the copies. It has to be read back after the approval, or the copies would
    // be waiting too.
    const paid = await handIn();
    await orders.approve(paid);
    return { publisher, task, paid };
  });

  // The rest are copies of the paid one. They are read like any other, but have no ledger entries.
  const order = await only(db.select().from(applications).where(eq(applications.id, filled.paid)));
  const handedIn = await only(db.select().from(submissions).where(eq(submissions.applicationId, order.id)));
  const line = await only(db.select().from(audit).where(eq(audit.entityId, order.taskId)));
  // With 5,000 sign-ups 4,899 are left, which makes nine batches of 500 and one of 399. Batches
  // are needed because every value of every row is a parameter, and PostgreSQL takes at most
  // 65,535 of them in one statement.
  for (let left = signUps - WAITING - 1; left > 0; left -= 500) {
    const ids = Array.from({ length: Math.min(left, 500) }, () => newId<"application">());
    const createdAt = new Date(Date.now() - 2 * 86_400_000);
    // The overrides must follow the spread to take effect. Using the new id as order number too
    // keeps the order numbers of the copies distinct.
    await db.insert(applications).values(ids.map((id) => ({ ...order, id, orderNo: id, createdAt })));
    await db.insert(submissions).values(ids.map((applicationId) => ({ ...handedIn, applicationId })));
    await db.insert(audit).values(ids.map(() => ({ ...line, id: newId<"audit">() })));
  }
  await db.execute(sql`ANALYZE`);
  return filled;
}

/** Milliseconds of each read of a publisher with so many sign-ups: the middle of several rounds. */
async function measurePublisherReads(server: BenchServer, signUps: number) {
  const { db, settings } = server;
  const { publisher, task } = await fillBusyPublisher(
    db,
    settings,
    { phone: null, passwordHash: "" },
    signUps,
  );
  const timed = await timedReads(server, publisher.id);
  // The reads are awaited one after another, so they do not compete with each other. The last one
  // asks for the group that grows: 100 of 200 sign-ups, but 4,900 of 5,000, while the waiting ones
  // stay at 100.
  return {
    tasks: await timed("/publisher/tasks"),
    figures: await timed("/publisher/figures"),
    submissions: await timed(`/publisher/tasks/${task.id}/applications?status=approved`),
  };
}
