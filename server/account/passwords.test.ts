import { randomInt } from "node:crypto";
import { setTimeout } from "node:timers/promises";
import { eq } from "drizzle-orm";
import { beforeEach, expect, test, vi } from "vitest";
import type { ProofPurpose } from "../../contract/account";
import { advanceClock } from "../base/clock";
import { digest } from "../base/secrets";
import { attempts, idempotency } from "../database/schema";
import { openTestServer } from "../testing/server";
import { openChallenge } from "./challenges";
import { hashPassword } from "./passwords";

/** Here a derivation costs nothing, and is watched. */
const derivations = vi.hoisted(() => ({ running: 0, before: async () => {} }));
vi.mock("node:crypto", async (original) => {
  const crypto = await original<typeof import("node:crypto")>();
  type Done = (error: null, hash: Buffer) => void;
  function scrypt(password: string, salt: Buffer, length: number, _cost: object, done: Done) {
    derivations.running++;
    void derivations.before().then(() => {
      derivations.running--;
      done(null, crypto.scryptSync(password, salt, length, { N: 2 }));
    });
  }
  return { ...crypto, scrypt };
});
beforeEach(() => {
  derivations.before = async () => {};
});

const server = await openTestServer();
const pool = server.db.$client;
const password = "rongfan-2026";
const passwordHash = await hashPassword(password);
const newPhone = () => `137${String(randomInt(100_000_000)).padStart(8, "0")}`;

async function newAccount() {
  const phone = newPhone();
  return { phone, ...(await server.newUser({ phone, passwordHash })) };
}

async function logIn(phone: string, password: string, remoteAddress = "127.0.0.1", device = "unknown") {
  const reply = await server.app.inject({
    method: "POST",
    url: "/api/v1/auth/login",
    headers: { "X-Device-Id": `${device}-device-0123456789` },
    payload: { phone, password },
    remoteAddress,
  });
  return reply.json().error?.code ?? "signed in";
}

async function proofOf(phone: string, purpose: ProofPurpose) {
  const proof = { purpose, phone, userId: null, secret: "secret", minutes: 10 };
  return server.db.transaction(async (tx) => {
    const smsId = await openChallenge(tx, "sms", proof, server.settings);
    return `${await openChallenge(tx, "phone_proof", { ...proof, smsId }, server.settings)}.secret`;
  });
}

test("no connection to the database waits for a password, and none is derived for a false proof", async () => {
  const [user, phone] = [await newAccount(), newPhone()];
  const versions = { userAgreementVersion: "2026-08-25", privacyPolicyVersion: "2026-08-25" };
  const registration = { phone, password, agreementAccepted: true, ...versions };
  const reset = { phone, newPassword: password };
  const change = { currentPassword: password, newPassword: password, logoutOtherSessions: false };
  const requests = [
    ["/auth/register", { ...registration, smsVerificationToken: "false" }, 400, []],
    ["/auth/register", { ...registration, smsVerificationToken: await proofOf(phone, "register") }, 200, [0]],
    ["/auth/password/reset", { ...reset, smsVerificationToken: "false" }, 400, []],
    [
      "/auth/password/reset",
      { ...reset, smsVerificationToken: await proofOf(phone, "reset_password") },
      200,
      [0],
    ],
    ["/auth/login", { phone, password }, 200, [0]],
    ["/auth/password/change", change, 200, [0, 0]],
  ] as const;
  for (const [path, body, status, expected] of requests) {
    const inUse: number[] = [];
    derivations.before = async () => void inUse.push(pool.totalCount - pool.idleCount);
    expect([path, (await user.ask("POST", path, body)).statusCode, inUse]).toEqual([path, status, expected]);
  }
});

test("of many who sign in at once, two at a time are checked and nobody is turned away", async () => {
  const [one, ...others] = await Promise.all(Array.from({ length: 10 }, newAccount));
  let most = 0;
  derivations.before = async () => {
    most = Math.max(most, derivations.running);
    await setTimeout(30);
  };
  const replies = await Promise.all(
    [...others, ...Array(15).fill(one)].map(({ phone }) => logIn(phone, password)),
  );
  expect(new Set(replies)).toEqual(new Set(["signed in"]));
  expect(most).toBeLessThanOrEqual(2);
});

test.each([
  { crowd: "one household", address: (n: number) => `2001:db8:0:${n.toString(16)}::1`, strangersToo: true },
  { crowd: "many networks", address: (n: number) => `198.51.100.${n}`, strangersToo: false },
])(
  "a queue that $crowd fills keeps out neither known devices nor who has proved a number",
  async ({ address, strangersToo }) => {
    const [known, newcomer, stranger] = [await newAccount(), newPhone(), await newAccount()];
    await logIn(known.phone, password, "203.0.113.1", "own");
    const smsVerificationToken = await proofOf(newcomer, "register");
    let checked = 0;
    derivations.before = async () => {
      checked++;
      await setTimeout(50);
    };
    const crowd = Array.from({ length: 250 }, (_, n) => logIn(newPhone(), "wrong", address(n)));
    await Promise.race(crowd);
    const versions = { userAgreementVersion: "2026-08-25", privacyPolicyVersion: "2026-08-25" };
    const body = { phone: newcomer, password, smsVerificationToken, agreementAccepted: true, ...versions };
    const replies = await Promise.all([
      logIn(known.phone, password, "203.0.113.2", "own"),
      server.ask("POST", "/auth/register", body).then(({ statusCode }) => statusCode),
      strangersToo ? logIn(stranger.phone, password, "203.0.113.3") : "signed in",
    ]);
    expect(replies).toEqual(["signed in", 200, "signed in"]);
    expect(checked).toBeLessThan(150);
    derivations.before = async () => {};
    await Promise.all(crowd);
  },
);

test("whoever has proved a number cannot fill the queue with that one proof", async () => {
  const [{ phone }, nobodys] = [await newAccount(), newPhone()];
  // The number's account has taken another since, so the proof sets no password and is never spent.
  const smsVerificationToken = await proofOf(nobodys, "reset_password");
  let letThrough = () => {};
  const held = new Promise<void>((done) => {
    letThrough = done;
  });
  derivations.before = () => held;
  const reset = { phone: nobodys, newPassword: password, smsVerificationToken };
  const resets = Array.from({ length: 250 }, () => server.ask("POST", "/auth/password/reset", reset));
  await Promise.race(resets);
  const reply = logIn(phone, password);
  setTimeout(500).then(letThrough);
  expect(await reply).toBe("signed in");
  await Promise.all(resets);
});

test("whoever signs in often with the right password gets in, 200 times in 15 minutes, and holds up no neighbour", async () => {
  const [{ phone }, neighbour] = [await newAccount(), await newAccount()];
  derivations.before = () => setTimeout(20);
  const replies: string[] = [];
  const answered = async (reply: Promise<string>) => replies.push(await reply);
  const crowd = Array.from({ length: 52 }, () => answered(logIn(phone, password)));
  await answered(logIn(neighbour.phone, password).then((reply) => `the neighbour ${reply}`));
  expect(replies.length).toBeLessThan(20);
  await Promise.all(crowd);
  // One is at work, and fifty wait.
  expect(replies.sort()).toEqual(["RATE_LIMITED", ...Array(51).fill("signed in"), "the neighbour signed in"]);

  // All devices that are known count together when they are away.
  for (const device of ["one", "two"]) await logIn(phone, password, "203.0.113.98", device);
  const away = (n: number) => logIn(phone, password, `198.51.100.${n}`, n % 2 ? "one" : "two");
  expect(await away(0)).toBe("signed in");
  const count = (what: string, count: number) =>
    server.db
      .update(attempts)
      .set({ count })
      .where(eq(attempts.key, digest(what, server.settings)));
  await count(`sign-in:${phone}:away`, 199);
  expect([await away(1), await away(2), await logIn(phone, password)]).toEqual([
    "signed in",
    "RATE_LIMITED",
    "signed in",
  ]);

  // Whoever sets a new password begins anew.
  for (const what of ["sign-in", "wrong-password"]) await count(`${what}:${phone}:127.0.0.1`, 200);
  const smsVerificationToken = await proofOf(phone, "reset_password");
  await server.ask("POST", "/auth/password/reset", { phone, newPassword: password, smsVerificationToken });
  expect(await logIn(phone, password)).toBe("signed in");
});

test("right passwords in between give nobody more than 15 guesses in 15 minutes", async () => {
  const { phone } = await newAccount();
  const typed = ["right", ...Array(7).fill("wrong"), "right", ...Array(7).fill("wrong"), "right", "wrong"];
  const replies = [];
  for (const word of typed) replies.push(await logIn(phone, word === "right" ? password : word));
  expect(replies).toEqual(typed.map((word) => (word === "right" ? "signed in" : "LOGIN_INVALID")));
  const guesses = await Promise.all(Array.from({ length: 5 }, () => logIn(phone, "wrong")));
  expect([...guesses, await logIn(phone, password)]).toEqual(Array(6).fill("RATE_LIMITED"));
  advanceClock(15 * 60_000);
  expect(await logIn(phone, password)).toBe("signed in");

  // Right ones do not make the wrong ones last longer.
  for (const word of typed.slice(1, -1)) await logIn(phone, word === "right" ? password : word);
  for (const word of [password, password, "wrong"]) {
    advanceClock(10 * 60_000);
    await logIn(phone, word);
  }
  expect(await logIn(phone, password)).toBe("signed in");
});

test("a password that is replaced while it is compared opens no session", async () => {
  const { phone } = await newAccount();
  const reset = {
    phone,
    newPassword: "another-2026",
    smsVerificationToken: await proofOf(phone, "reset_password"),
  };
  derivations.before = async () => {
    derivations.before = async () => {};
    await server.ask("POST", "/auth/password/reset", reset);
  };
  expect(await logIn(phone, password)).toBe("LOGIN_INVALID");
});

test.each([
  { guesser: (n: number) => `2001:db8:0:7${n}::1`, same: "2001:DB8::7f:0:0:0:9", other: "2001:db8:0:170::1" },
  { guesser: () => "::ffff:203.0.113.7", same: "203.0.113.7", other: "::ffff:203.0.113.8" },
])(
  "wrong passwords count for the whole line of $same, and for no other",
  async ({ guesser, same, other }) => {
    const { phone } = await newAccount();
    for (let guess = 0; guess < 10; guess++) await logIn(phone, "wrong", guesser(guess));
    expect(await logIn(phone, password, same)).toBe("RATE_LIMITED");
    expect(await logIn(phone, password, other)).toBe("signed in");
  },
);

test("wrong passwords from a network keep no device out that is known", async () => {
  const { phone } = await newAccount();
  const fromHome = (typed: string, device: string) => logIn(phone, typed, "203.0.113.77", device);
  await fromHome(password, "own");
  for (let guess = 0; guess < 11; guess++) await fromHome("wrong", "neighbour");
  for (let guess = 0; guess < 190; guess++) await logIn(newPhone(), "wrong", "203.0.113.77", "neighbour");
  expect(await fromHome(password, "neighbour")).toBe("RATE_LIMITED");
  expect(await fromHome(password, "own")).toBe("signed in");
  expect(await logIn((await newAccount()).phone, password, "203.0.113.77", "own")).toBe("RATE_LIMITED");
  // The guesses of a known device count all the same.
  for (let guess = 0; guess < 10; guess++) await fromHome("wrong", "own");
  expect(await fromHome(password, "own")).toBe("RATE_LIMITED");
});

test("whoever has just reset his password gets in on his own phone, whatever his neighbours have typed", async () => {
  const { phone } = await newAccount();
  const fromHome = (device: string) => logIn(phone, "another-2026", "203.0.113.78", device);
  await logIn(phone, password, "203.0.113.78", "own");
  const smsVerificationToken = await proofOf(phone, "reset_password");
  const reset = { phone, newPassword: "another-2026", smsVerificationToken };
  await server.ask("POST", "/auth/password/reset", reset);
  await logIn(newPhone(), "wrong", "203.0.113.78", "neighbour");
  const ofNetwork = eq(attempts.key, digest("passwords:203.0.113.78", server.settings));
  await server.db.update(attempts).set({ count: 200 }).where(ofNetwork);
  expect([await fromHome("neighbour"), await fromHome("own")]).toEqual(["RATE_LIMITED", "signed in"]);
});

test("whoever has copied a device's id with its token keeps its owner from no password", async () => {
  const { phone } = await newAccount();
  await logIn(phone, password, "203.0.113.80", "own");
  for (let guess = 0; guess < 20; guess++) await logIn(phone, "wrong", `198.51.100.${guess}`, "own");
  expect(await logIn(phone, password, "198.51.100.99", "own")).toBe("RATE_LIMITED");
  expect(await logIn(phone, password, "203.0.113.80", "own")).toBe("signed in");
});

test("after 100 wrong passwords from anywhere only the account's own devices get in that day", async () => {
  const { phone } = await newAccount();
  await logIn(phone, password, "198.51.100.200", "own");
  for (let guess = 0; guess < 100; guess++) {
    expect(await logIn(phone, "wrong", `198.51.100.${guess}`)).toBe("LOGIN_INVALID");
  }
  expect(await logIn(phone, password, "198.51.100.201")).toBe("RATE_LIMITED");
  expect(await logIn(phone, password, "198.51.100.201", "own")).toBe("signed in");
  advanceClock(24 * 3_600_000);
  expect(await logIn(phone, password, "198.51.100.201")).toBe("signed in");
});

test("a key that the endpoint does not ask for stores no reply, which may hold a token", async () => {
  const user = await newAccount();
  const idempotencyKey = "unasked";
  const change = { currentPassword: password, newPassword: password, logoutOtherSessions: false };
  const replies = [
    await user.ask("POST", "/auth/wechat/official-account/bind/start", { idempotencyKey }),
    await user.ask("POST", "/auth/password/change", { ...change, idempotencyKey }),
  ];
  expect(replies.map(({ statusCode }) => statusCode)).toEqual([200, 200]);
  expect(await server.db.$count(idempotency)).toBe(0);
});

test("a link that an intruder made binds his WeChat account no more once the password is reset", async () => {
  const user = await newAccount();
  const wechat = "/auth/wechat/official-account";
  const { authorizationUrl } = (await user.ask("POST", `${wechat}/bind/start`, {})).json();
  await server.ask("POST", "/auth/password/reset", {
    phone: user.phone,
    newPassword: "another-2026",
    smsVerificationToken: await proofOf(user.phone, "reset_password"),
  });
  const state = new URL(authorizationUrl).searchParams.get("state");
  expect((await server.ask("POST", `${wechat}/callback?state=${state}&code=intruder`)).body).toContain(
    "授权链接已失效",
  );
});

test.each(["reset", "change"])(
  "a %s of the password takes back a deletion that a thief has asked for",
  async (way) => {
    const { id, phone, ask } = await newAccount();
    const wish = { password, reason: "", idempotencyKey: "delete" };
    expect((await ask("POST", "/account/deletion", wish)).json().deletion.status).toBe("pending");
    const body =
      way === "reset"
        ? { phone, newPassword: "another-2026", smsVerificationToken: await proofOf(phone, "reset_password") }
        : { currentPassword: password, newPassword: "another-2026", logoutOtherSessions: true };
    expect((await ask("POST", `/auth/password/${way}`, body)).statusCode).toBe(200);
    const owner = await server.signIn({ id, publicId: "" });
    expect((await owner.read("/account/privacy")).deletion.status).toBe("cancelled");
    expect((await owner.read("/notifications")).items[0].body).toContain("注销申请已撤销");
  },
);

test("neither the commonest passwords nor one's own number become a password", async () => {
  const { phone, ask } = await newAccount();
  for (const newPassword of [
    "12345678",
    "Password1",
    "woaini1314",
    "87654321",
    "88888888",
    phone,
    `a${phone}`,
  ]) {
    const smsVerificationToken = await proofOf(phone, "reset_password");
    const change = { currentPassword: password, newPassword, logoutOtherSessions: false };
    const replies = [
      await ask("POST", "/auth/password/reset", { phone, newPassword, smsVerificationToken }),
      await ask("POST", "/auth/password/change", change),
    ];
    expect([newPassword, ...replies.map((reply) => reply.json().error?.code)]).toEqual([
      newPassword,
      "PASSWORD_WEAK",
      "PASSWORD_WEAK",
    ]);
  }
});
