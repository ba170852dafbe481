import { randomInt, randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { hashPassword } from "../account/passwords";
import { clock, setClock } from "../base/clock";
import { users } from "../database/schema";
import { newListing } from "../testing/publisher";
import { allRoutes } from "../testing/routes";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const password = "rongfan-2026";
const passwordHash = await hashPassword(password);

const codeOf = async (reply: ReturnType<TestUser["ask"]>) => (await reply).json().error?.code;
const prove = ({ ask }: TestUser, typed = password) =>
  ask("POST", "/auth/password/prove", { password: typed });

test("an old session names no payee and nobody's identity, not even the first", async () => {
  const alipay = { account: `${randomUUID()}@example.com` };
  const person = { name: "张小明", idNumber: "11010119900307888X" };
  const cases = [
    ["POST", "/auth/wechat/official-account/bind/start", {}, "verified"],
    ["PUT", "/profile/bindings/alipay", alipay, "verified"],
    ["POST", "/profile/real-name", { ...person, idempotencyKey: "name" }, "unverified"],
  ] as const;
  for (const [method, path, body, identityStatus] of cases) {
    const thief = await server.signIn(await server.newUser({ identityStatus, passwordHash }), {
      minutesAgo: 18,
    });
    const ask = () => codeOf(thief.ask(method, path, body));
    expect([path, await ask()]).toEqual([path, "SIGN_IN_AGAIN"]);
    await prove(thief);
    expect([path, await ask()]).toEqual([path, undefined]);
  }
});

test("an old session spends at most 100.00 of the bounty wallet a day, until it has the password", async () => {
  setClock(addHours(startOfChinaDay(clock.now()), 36));
  // 23.00, which the next day knows nothing of
  const { id, publisher, shown } = await newListing(server, {}, 1000_00);
  setClock(addHours(clock.now(), 24));
  await server.db.update(users).set({ passwordHash }).where(eq(users.id, publisher.id));
  const thief = await server.signIn(publisher, { minutesAgo: 780 });
  async function addSlots(additionalSlots: number) {
    const { version: expectedVersion } = await shown();
    const body = { additionalSlots, expectedVersion, idempotencyKey: `${additionalSlots}` };
    return codeOf(thief.ask("POST", `/publisher/tasks/${id}/adjust`, body));
  }
  const order = { productId: "membership-monthly", paymentMethod: "wallet", idempotencyKey: "join" };
  const buy = () => codeOf(thief.ask("POST", "/product-orders", order));
  // 46.00, then 59.00 or 57.50
  expect([await addSlots(20), await buy(), await addSlots(25)]).toEqual([
    undefined,
    "SIGN_IN_AGAIN",
    "SIGN_IN_AGAIN",
  ]);
  await prove(thief);
  expect([await buy(), await addSlots(25)]).toEqual([undefined, undefined]);
});

test("an administrator's session reads for a month, and writes for twelve hours", async () => {
  const old = await server.signIn(await server.newUser({ role: "admin" }), { minutesAgo: 726 });
  const fresh = await server.signIn(old, { minutesAgo: 714 });
  for (const { method, url } of await allRoutes()) {
    if (!url.startsWith("/admin/")) continue;
    const ask = (user: TestUser) => codeOf(user.ask(method as "GET", url, method === "GET" ? undefined : {}));
    expect([method, url, (await ask(old)) === "SIGN_IN_AGAIN"]).toEqual([method, url, method !== "GET"]);
    expect([method, url, await ask(fresh)]).not.toContain("SIGN_IN_AGAIN");
  }
});

test("only the right password proves a session, only that one, and guesses count as at the sign-in", async () => {
  const phone = `137${String(randomInt(100_000_000)).padStart(8, "0")}`;
  const user = await server.newUser({ phone, passwordHash, identityStatus: "verified" });
  const [thief, other] = [
    await server.signIn(user, { minutesAgo: 60 }),
    await server.signIn(user, { minutesAgo: 60 }),
  ];
  const bind = ({ ask }: TestUser) =>
    codeOf(ask("PUT", "/profile/bindings/alipay", { account: `${randomUUID()}@example.com` }));
  const wrong = await prove(thief, "guess");
  expect([wrong.statusCode, await codeOf(Promise.resolve(wrong))]).toEqual([400, "PASSWORD_INCORRECT"]);
  expect(await bind(thief)).toBe("SIGN_IN_AGAIN");
  await prove(thief);
  expect([await bind(thief), await bind(other)]).toEqual([undefined, "SIGN_IN_AGAIN"]);

  for (let guess = 0; guess < 10; guess++) await prove(other, "guess");
  expect(await codeOf(prove(other))).toBe("RATE_LIMITED");
  expect(await codeOf(server.ask("POST", "/auth/login", { phone, password }))).toBe("RATE_LIMITED");
});
