/*
 * Follows requests for deletion from the first call to the erased account, by HTTP and by running
 * the sweep directly. Time passes only on the test clock: a test asks, moves the clock, sweeps,
 * and looks at the request or searches the database and the disk for traces. The tests share one
 * server, one database filled with the sample, and that clock, which stays where it was moved
 * until it is set again. The searches for traces therefore also pass through rows that other tests
 * have left.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { and, eq, ne, sql } from "drizzle-orm";
import { afterAll, expect, test } from "vitest";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { hashPassword } from "../account/passwords";
import { clock, setClock } from "../base/clock";
import { decrypt } from "../base/secrets";
import { only } from "../database/connection";
import { files, idempotency, UNREAD, users } from "../database/schema";
import { fillSample, phones } from "../starting-data/sample";
import { fund, newPayee } from "../testing/money";
import { openOrder } from "../testing/orders";
import { twoLives, write } from "../testing/privacy";
import { openTestServer, type TestUser, waitingForLocks } from "../testing/server";
import { carryOutDeletions } from "./deletions";
import { eraseAccount } from "./erasure";

/**
 * A directory of its own, so that listing the disk shows only what this server has stored.
 */
const dataDir = mkdtempSync(join(tmpdir(), "deletions-"));
afterAll(() => rmSync(dataDir, { recursive: true }));
const server = await openTestServer({ environment: { DATA_DIR: dataDir } });
const { db } = server;
await fillSample(db, server.settings);

const password = "a long password";
const passwordHash = await hashPassword(password);

/**
 * Gives the user a known password first, since the route checks it. `body` is spread last and can
 * replace the password or the reason. The result is the parsed reply, be it a deletion or an
 * error, and its status code is lost.
 */
async function askForDeletion(user: TestUser, body: object = {}) {
  await db.update(users).set({ passwordHash }).where(eq(users.id, user.id));
  const idempotencyKey = crypto.randomUUID();
  return (
    await user.ask("POST", "/account/deletion", { password, reason: "", idempotencyKey, ...body })
  ).json();
}

/**
 * Days count from where the clock stands, so calls add up: 6.9 and then 0.2 make 7.1 days since
 * the request. The sweep is awaited, so its effects can be checked at once.
 */
async function sweepAfter(days: number) {
  setClock(addHours(clock.now(), days * 24));
  await carryOutDeletions(server.app.storage)(db);
}

/**
 * Makes a column's value searchable. JSON text also covers nested objects and lists. Bytes that
 * cannot be decrypted are searched as they are, so that plain text in a binary column is found
 * too.
 */
function readable(value: unknown): string {
  if (!Buffer.isBuffer(value)) return JSON.stringify(value);
  try {
    return decrypt(value, server.settings);
  } catch {
    return value.toString();
  }
}

/** Searches every column of every table there is, also what rests encrypted, and the names on the disk. */
async function placesOf(texts: string[]) {
  const found = new Set<string>();
  const search = (place: string, content: string) => {
    for (const text of texts) if (content.includes(text)) found.add(`${place}: ${text}`);
  };
  const tables = await db.execute<{ name: string }>(
    sql`SELECT tablename AS name FROM pg_tables WHERE schemaname = 'public'`,
  );
  for (const { name } of tables.rows) {
    for (const row of (await db.execute(`SELECT * FROM "${name}"`)).rows) {
      for (const [column, value] of Object.entries(row)) search(`${name}.${column}`, readable(value));
    }
  }
  // Only names and paths are searched here, not what the files contain.
  search("disk", readdirSync(dataDir, { recursive: true }).join());
  return [...found];
}

const filesOf = async (ownerId: Id<"user">) =>
  (await db.select().from(files).where(eq(files.ownerId, ownerId))).map(({ id }) => id);

test.each([
  ["worker", "publisher"],
  ["publisher", "worker"],
] as const)(
  "a deleted %s leaves no name, number, word or picture, and the %s loses none",
  async (gone, staying) => {
    const lives = await twoLives(server);
    const [person, other] = [lives[gone], lives[staying]];
    await write(person, "POST", "/account/data-exports", { format: "json" });
    const [avatarId] = await filesOf(person.id);
    await server.ask("GET", `/files/pictures/${avatarId}?size=avatar`);
    expect(await askForDeletion(person, { reason: person.says("注销") })).toMatchObject({
      deletion: { status: "pending" },
    });

    const words = [...person.words, lives.reasonForBarring];
    const traces = [...person.secrets, ...person.names, ...words, ...(await filesOf(person.id))];
    const workbook = `/publisher/application-exports/${lives.workbookId}/download`;
    const before = (await placesOf(traces)).join();
    // Shows that the search does find the traces while the account exists. Otherwise the empty
    // result after the deletion would prove nothing. Names are excepted, as they need not all be
    // stored at this point.
    expect(traces.filter((trace) => !before.includes(trace) && !person.names.includes(trace))).toEqual([]);
    // An earlier release has not noted whom a stored reply names.
    if (gone === "worker") await db.update(idempotency).set({ names: [UNREAD] });
    await sweepAfter(7);
    // Back to a time at which the workbook would not have expired: it is gone all the same.
    setClock(null);

    expect(await placesOf(traces)).toEqual([]);
    expect((await person.ask("GET", "/auth/me")).statusCode).toBe(401);
    // The publisher who stays learns that the workbook with the worker's data is gone. A publisher
    // who was erased has no session left and is turned away before that.
    expect((await lives.publisher.ask("GET", workbook)).statusCode).toBe(gone === "worker" ? 410 : 401);
    const kept = (await placesOf(other.words)).join();
    expect(other.words.filter((text) => !kept.includes(text))).toEqual([]);
    const { items } = (await other.ask("GET", "/conversations")).json();
    // The conversation outlives the account, and the one who stays sees a placeholder for the
    // other.
    expect(items[0].peer).toMatchObject({ displayName: "已注销用户", avatarUrl: "" });
    expect((await other.ask("GET", `/conversations/${items[0].id}/messages`)).statusCode).toBe(200);
  },
);

// The sample has some of everything, also of what is built later.
test.each([phones.worker, phones.publisher])(
  "nothing names the sample's %s once it is erased",
  async (phone) => {
    const account = await only(db.select().from(users).where(eq(users.phone, phone)));
    const pictures = await filesOf(account.id);
    // `eraseAccount` only reports the files it has released. It is called without the sweep here,
    // so nothing deletes them afterwards.
    expect(await db.transaction((tx) => eraseAccount(tx, account))).toEqual(expect.arrayContaining(pictures));
    const places = await placesOf([phone, account.displayName, ...pictures]);
    // Files and their download links are deleted only after the commit.
    expect(places.filter((place) => !/^(files\.|download_tokens\.|disk)/.test(place))).toEqual([]);
  },
);

/**
 * The worker is signed up in any case. The steps then run one after the other, as each builds on
 * the state the last one left.
 */
async function orderAfter(...steps: ("submit" | "reject" | "appeal")[]) {
  const order = await openOrder(server);
  await order.signUp();
  for (const step of steps) await order[step]();
  return order;
}

const disputed = () => orderAfter("submit", "reject", "submit", "reject", "submit", "reject", "appeal");

// Each row has the expected codes, in the order of the reply, and a function that arranges the
// account. An empty list means that the request is accepted. The two rows about the wallet mark
// the limits: 200 cents of bounty block, while 99 cents of income together with 199 of bounty do
// not.
test.each<[string[], () => Promise<TestUser>]>([
  [["OPEN_APPLICATIONS"], async () => (await orderAfter()).worker],
  [["OPEN_APPLICATIONS", "OPEN_APPEALS"], async () => (await disputed()).worker],
  [["ACTIVE_TASKS", "OPEN_APPLICATIONS", "OPEN_APPEALS"], async () => (await disputed()).publisher],
  [
    ["ACTIVE_TASKS"],
    async () => {
      const publisher = await server.newUser();
      // A task that was taken down still holds its publisher's money.
      await server.publish({ publisherId: publisher.id, status: "violated" });
      return publisher;
    },
  ],
  [["WALLET_BALANCE"], () => newPayee(server, { bountyCents: 200 })],
  [[], () => newPayee(server, { incomeCents: 99, bountyCents: 199 })],
  [
    ["OPEN_WITHDRAWALS", "FROZEN_FUNDS"],
    async () => {
      // The withdrawal takes all of the 1000 cents, as 10 yuan. The money is then frozen and no
      // longer counts as a balance, so `WALLET_BALANCE` is not among the codes.
      const payee = await newPayee(server, { incomeCents: 1000 });
      await payee.withdraw("income", "10");
      return payee;
    },
  ],
  [
    ["LAST_ADMINISTRATOR"],
    async () => {
      // The server may have other administrators, so they are all demoted to make this one the
      // last.
      const last = await server.newUser({ role: "admin" });
      await db
        .update(users)
        .set({ role: "user" })
        .where(and(eq(users.role, "admin"), ne(users.id, last.id)));
      return last;
    },
  ],
])("a deletion waits for %j", async (codes, arrange) => {
  const { error } = await askForDeletion(await arrange());
  expect(error?.details.map(({ code }: { code: string }) => code) ?? []).toEqual(codes);
});

test("a request needs the password, cools off, waits for money that came meanwhile, and can be withdrawn", async () => {
  const [user, stranger] = [await server.newUser(), await server.newUser()];
  const standing = async () => (await user.ask("GET", "/account/privacy")).json().deletion;
  expect((await askForDeletion(user, { password: "a wrong one" })).error.code).toBe("PASSWORD_INCORRECT");
  const { deletion } = await askForDeletion(user);
  // Asking again while a request is open returns the same one, with its date unchanged.
  expect(await askForDeletion(user)).toEqual({ deletion });
  await sweepAfter(6.9);
  expect(await standing()).toEqual(deletion);

  // 100 cents of income are just enough to block. They arrive after the request was accepted, so
  // only the sweep at 7.1 days can notice them.
  await fund(server, user, { incomeCents: 100 });
  await sweepAfter(0.2);
  expect(await standing()).toMatchObject({
    status: "blocked",
    blockers: [{ code: "WALLET_BALANCE", count: 1 }],
  });
  const withdraw = async ({ ask }: TestUser) =>
    (await ask("DELETE", `/account/deletion/${deletion.id}`)).statusCode;
  // The calls run in order. A stranger is told that there is no such request, and the owner's
  // second call succeeds like the first.
  expect([await withdraw(stranger), await withdraw(user), await withdraw(user)]).toEqual([404, 200, 200]);
  // A blocked request is looked at again after 24 hours. Two days later that time has passed, so
  // only the withdrawal keeps the account.
  await sweepAfter(2);
  expect(await standing()).toMatchObject({ status: "cancelled", blockers: [] });
});

const stand = (status: "disabled" | "active") => (user: TestUser) =>
  db.update(users).set({ status }).where(eq(users.id, user.id));

// In both cases the obstacle is gone before the last sweep, which must still erase nobody. A
// closed account loses its request at day 7. Money puts it off at day 7 and daily up to day 14. At
// day 15 the limit of 14.5 days has passed, so the request is withdrawn although nothing blocks it
// any more.
test.each([
  { when: "it meets a closed account", days: 0, begin: stand("disabled"), end: stand("active") },
  {
    when: "money puts it off for a week",
    days: 7,
    begin: (user: TestUser) => fund(server, user, { incomeCents: 100 }),
    // Too little to be paid out from there, it blocks no deletion.
    end: (user: TestUser) =>
      user.ask("POST", "/wallet/transfers/income-to-bounty", { amount: "1.00", idempotencyKey: "move" }),
  },
])("a request is withdrawn when $when, and nobody is erased later", async ({ days, begin, end }) => {
  const user = await server.newUser();
  expect(await askForDeletion(user)).toMatchObject({ deletion: { status: "pending" } });
  await begin(user);
  await sweepAfter(7);
  // One day at a time, because each look that finds a blocker sets the next one 24 hours later.
  for (let day = 0; day < days; day++) await sweepAfter(1);
  await end(user);
  await sweepAfter(1);
  expect((await user.read("/account/privacy")).deletion).toMatchObject({ status: "cancelled", blockers: [] });
  expect((await user.read("/notifications")).items[0].title).toBe("账号注销申请已撤销");
  // Later tests start from the real time again.
  setClock(null);
});

test("whoever has paid for a membership since the request stays, until he asks again; a pack keeps nobody", async () => {
  const user = await server.newUser();
  const buy = async (productId: string, bountyCents: number) => {
    await fund(server, user, { bountyCents });
    const order = { productId, paymentMethod: "wallet", idempotencyKey: productId };
    expect((await user.ask("POST", "/product-orders", order)).json().order.status).toBe("paid");
  };
  await askForDeletion(user);
  // Bought after the request, so the sweep takes it as a wish to stay and withdraws the request.
  await buy("membership-monthly", 59_00);
  await sweepAfter(7);
  expect((await user.read("/account/privacy")).deletion.status).toBe("cancelled");

  await askForDeletion(user);
  await buy("membership-quarterly", 169_00);
  // The request is still open, but a membership was bought since. It is therefore begun anew with
  // a later creation time, and the purchase now lies before it and no longer counts.
  await askForDeletion(user);
  // Somebody else may have asked: the owner is told each time.
  const { items } = await user.read("/notifications");
  const told = items.filter(({ title }: { title: string }) => title === "账号注销申请已提交");
  expect(told).toHaveLength(3);
  // A pack has no membership benefits, so it does not withdraw the request, and the sweep erases
  // the account.
  await buy("refresh-10", 5_00);
  await sweepAfter(7);
  expect((await user.ask("GET", "/auth/me")).statusCode).toBe(401);
});

test("what was blocked is erased on the last day of its week too", async () => {
  const user = await server.newUser();
  await askForDeletion(user);
  await fund(server, user, { incomeCents: 100 });
  await sweepAfter(7);
  // Day 7 blocks the request and these sweeps lead to day 13. The money is then moved, and the
  // look at day 14 still lies within the 14.5 days, so the account is erased and not kept.
  for (let day = 0; day < 6; day++) await sweepAfter(1);
  await user.ask("POST", "/wallet/transfers/income-to-bounty", { amount: "1.00", idempotencyKey: "move" });
  await sweepAfter(1);
  expect((await user.ask("GET", "/auth/me")).statusCode).toBe(401);
});

test("what a user sends while the account is being erased is not kept", async () => {
  const user = await server.newUser();
  const isUser = eq(users.id, user.id);
  let late: ReturnType<TestUser["ask"]> | undefined;
  await db.transaction(async (tx) => {
    const account = await only(tx.select().from(users).where(isUser).for("update"));
    // Not awaited here: the request waits for the row that this transaction has locked, and each
    // would wait for the other.
    late = user.ask("PATCH", "/profile", { displayName: "迟到的名字" });
    // Erasing starts only once the request is seen waiting for the lock. Otherwise it might arrive
    // after the commit, and the test would miss the overlap.
    await expect.poll(() => waitingForLocks(db), { timeout: 15_000 }).toBe(1);
    await eraseAccount(tx, account);
  });
  // Once the lock is released, the waiting request finds the account erased and is refused.
  expect((await late)?.statusCode).toBe(401);
  expect(await placesOf(["迟到的名字"])).toEqual([]);
});
