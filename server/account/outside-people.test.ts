/*
 * Plays the identity service by replacing the global `fetch`, and checks what a server in
 * production mode makes of its answers. Each test queues the replies, sends verifications through
 * the usual route, and compares the outcome, the user's status and often the number of calls. That
 * number matters as much as the outcome, since tries are limited and some requests must be settled
 * without asking.
 */
import { randomBytes } from "node:crypto";
import { eq } from "drizzle-orm";
import { afterEach, expect, test, vi } from "vitest";
import { setClock } from "../base/clock";
import { sessions } from "../database/schema";
import { newIdNumber, verify } from "../testing/identity";
import { openTestServer, type TestUser } from "../testing/server";

// Production asks the real services, which are played here.
const server = await openTestServer({
  environment: {
    NODE_ENV: "production",
    ENCRYPTION_KEY: randomBytes(32).toString("hex"),
    DIGEST_KEY: randomBytes(32).toString("hex"),
    ALIYUN_KEY_ID: "id",
    ALIYUN_KEY_SECRET: "secret",
  },
});
const asked = vi.spyOn(globalThis, "fetch");
const told = vi.spyOn(console, "error").mockImplementation(() => {});
// Drops the counted calls and any answer left in the queue, as the tests count calls exactly.
// `told` is not reset, so what was logged for earlier cases is looked through again with each
// later one.
afterEach(() => void asked.mockReset());

const answerWith = (...answers: unknown[]) => {
  for (const answer of answers) {
    asked.mockImplementationOnce(async () => new Response(JSON.stringify(answer)));
  }
};
/**
 * Both codes may be given as text or as a number, because the server has to read "1" and 1 alike.
 */
const found = (BizCode: unknown, Code: unknown = "200") => ({ Code, ResultObject: { BizCode } });
const outcomeOf = (reply: Awaited<ReturnType<TestUser["ask"]>>) =>
  reply.json().verification?.status ?? reply.json().error.code;

test.each([
  [found("1"), "verified"],
  [found(1, 200), "verified"],
  [found("2"), "rejected"],
  [found("3"), "pending"],
  [found("4"), "failed"],
  [{ Code: "401" }, "rejected"],
  [{ Code: 402 }, "failed"],
  [{ Code: "1" }, "failed"],
  [{ Code: "SignatureDoesNotMatch", Message: "张小明" }, "failed"],
  ["<h1>502</h1>", "failed"],
  [{ Code: "410" }, "IDENTITY_UNAVAILABLE"],
  [{ Code: 411 }, "IDENTITY_UNAVAILABLE"],
  [{ Code: "412" }, "IDENTITY_UNAVAILABLE"],
])("the identity service's answer %j is %s", async (answer, outcome) => {
  answerWith(answer);
  const user = await server.newUser();
  expect(outcomeOf(await verify(user))).toBe(outcome);
  // A closed service says nothing about the person, so the profile stays as if nobody had tried.
  expect((await user.read("/profile")).profile.realNameStatus).toBe(
    outcome === "IDENTITY_UNAVAILABLE" ? "unverified" : outcome,
  );
  expect(JSON.stringify(told.mock.calls)).not.toContain("张小明");
});

test("a try counts whatever fails after the service was asked, but not where it is closed to us", async () => {
  const user = await server.newUser();
  // One more than the ten tries that count, so a single counted one would already show up as a
  // different outcome below.
  answerWith(...Array(11).fill({ Code: "412" }));
  for (let tries = 0; tries < 11; tries++) {
    expect(outcomeOf(await verify(user, {}, `closed-${tries}`))).toBe("IDENTITY_UNAVAILABLE");
  }
  asked.mockImplementation(async () => {
    // The session ends while the service is being asked. Its answer is good, but the write after
    // it is refused, and the try must count all the same.
    await server.db.update(sessions).set({ endedAt: new Date() }).where(eq(sessions.userId, user.id));
    return new Response(JSON.stringify(found("1")));
  });
  const outcomes = [];
  for (let tries = 0; tries < 11; tries++) {
    outcomes.push(outcomeOf(await verify(await server.signIn(user), {}, `lost-${tries}`)));
  }
  expect(outcomes).toEqual([...Array(10).fill("UNAUTHORIZED"), "RATE_LIMITED"]);
  // 11 calls while it was closed and 10 whose result was lost. The last try is refused before any
  // call.
  expect(asked).toHaveBeenCalledTimes(21);
});

test("nobody is asked about a child, nor twice about a repeated request", async () => {
  setClock(new Date("2026-03-04T15:59:00Z")); // in China the last minute of the 4th
  const user = await server.newUser();
  // The eight digits after the first six are the date of birth, 5 March 2008, so this person turns
  // 18 in China one minute after the clock set above.
  const idNumber = `${newIdNumber().slice(0, 6)}200803051234`;
  const child = await verify(user, { idNumber }, "1");
  expect([child.statusCode, child.json().error.message]).toEqual([400, expect.stringContaining("18周岁")]);
  expect(asked).not.toHaveBeenCalled();

  setClock(new Date("2026-03-04T16:00:00Z"));
  answerWith(found("2"));
  expect(outcomeOf(await verify(user, { idNumber }, "2"))).toBe("rejected");
  // The same key again gets the stored outcome. Only one answer was queued, and the count below
  // stays at one.
  expect(outcomeOf(await verify(user, { idNumber }, "2"))).toBe("rejected");
  expect(asked).toHaveBeenCalledTimes(1);
});
