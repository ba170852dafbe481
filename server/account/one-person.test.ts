/*
 * Drives one test server, mostly through its routes, to pin down when two accounts count as one
 * person and who may hold an identity or a payout account. Tries that the rules leave in doubt
 * become pending, and the shared administrator decides them, while bans, restorations and
 * deletions change who holds what in between. The tests share the server's state and its clock,
 * which the deletion test moves 30 days ahead and does not set back, so identity numbers and
 * payout accounts are made afresh for each case.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { advanceClock, clock } from "../base/clock";
import { deletions, users } from "../database/schema";
import { carryOutDeletions } from "../privacy/deletions";
import { findUser } from "../records/users";
import { bindAlipay, newAlipay, newIdNumber, review, verify } from "../testing/identity";
import { fund } from "../testing/money";
import { openTestServer, type TestUser } from "../testing/server";
import { replaceBinding } from "./payout-bindings";

const server = await openTestServer();
const administrator = await server.newUser({ role: "admin" });
const { db } = server;

type Reply = Awaited<ReturnType<TestUser["ask"]>>;
/**
 * Undefined stands for a reply without an error, so `toBeUndefined` below means that the request
 * was accepted.
 */
const codeOf = (reply: Reply) => reply.json().error?.code;
const statusOf = async (user: TestUser) => (await user.read("/profile")).profile.realNameStatus;
const bindingsOf = async (user: TestUser) => (await user.read("/profile/bindings")).items;

async function verifiedUser(values: object = {}) {
  const user = await server.newUser();
  expect((await verify(user, values)).json().verification.status).toBe("verified");
  return user;
}

/**
 * The deletion is due at once, so the job carries it out without any waiting. The user's row must
 * outlive it: its status and digests are what later tells a returning person, and `dueAt` is where
 * the rest of the identity starts.
 */
async function erase({ id }: TestUser) {
  await db.insert(deletions).values({ userId: id, dueAt: clock.now() });
  await carryOutDeletions(server.app.storage)(db);
  expect(await db.$count(users, eq(users.id, id))).toBe(1);
}

/**
 * The key is made of action and user, so a second ban of the same user in one test would repeat a
 * key already used.
 */
async function dispose({ id: userId }: TestUser, action: "ban" | "restore") {
  const reply = await administrator.ask("POST", "/admin/violations", {
    ...{ userId, action, reason: "核实" },
    idempotencyKey: `${action}-${userId}`,
  });
  expect(reply.statusCode).toBe(200);
}

test("who comes back after a deletion is the same person, who only inherits the number is not", async () => {
  const [phone, idNumber] = ["13600000001", newIdNumber()];
  const first = await server.newUser({ phone });
  await verify(first, { idNumber });
  // Written directly, without the deletion job. Clearing `phone` frees the number for the heir,
  // while the digests of number and identity stay on the row to be found by.
  await db.update(users).set({ status: "deleted", phone: null }).where(eq(users.id, first.id));
  const personOf = async ({ id }: TestUser) => (await findUser(db, id)).personId;

  expect(await personOf(await verifiedUser({ idNumber }))).toBe(first.id);
  const heir = await server.newUser({ phone });
  // Until he is verified, the number is all that is known of the heir, so he passes for the
  // deleted person.
  expect(await personOf(heir)).toBe(first.id);
  await verify(heir);
  // His identity differs from the one on the deleted account, so he becomes a person of his own,
  // under his own id.
  expect(await personOf(heir)).toBe(heir.id);
});

test("one identity serves one user, also when two ask at once", async () => {
  const idNumber = newIdNumber();
  const two = await Promise.all([server.newUser(), server.newUser()]);
  const replies = await Promise.all(two.map((user) => verify(user, { idNumber })));
  // Either request may win. Sorting puts undefined last, so the expected order holds whoever does.
  expect(replies.map(codeOf).sort()).toEqual(["IDENTITY_IN_USE", undefined]);
});

test("whose identity a banned thief has used is verified by an administrator, and the thief no longer is", async () => {
  const [idNumber, alipayAccount] = [newIdNumber(), newAlipay()];
  const [thief, owner] = [await verifiedUser({ idNumber }), await server.newUser()];
  expect(codeOf(await verify(owner, { idNumber }))).toBe("IDENTITY_IN_USE");
  await dispose(thief, "ban");
  // The two amounts add up to the 23_00 that the administrator is shown as the holder's balance.
  await fund(server, thief, { incomeCents: 3_00, bountyCents: 20_00 });

  // The holder is closed by now, so the same identity that was refused above becomes a doubt for
  // the administrator instead of a fault.
  const { id, status } = (await verify(owner, { idNumber, alipayAccount }, "2")).json().verification;
  expect(status).toBe("pending");
  const { items } = await administrator.read("/admin/identity-verifications?status=pending");
  expect(items).toMatchObject([
    { id, user: { publicId: owner.publicId }, holder: { publicId: thief.publicId, balanceCents: 23_00 } },
  ]);
  expect((await review(administrator, `identity-verifications/${id}`, "approve")).statusCode).toBe(200);
  // Approving the identity does not approve the payout account sent along with it, which waits for
  // a decision of its own.
  expect([await statusOf(owner), (await bindingsOf(owner))[0].status]).toEqual(["verified", "pending"]);

  await dispose(thief, "restore");
  const restored = await server.signIn(thief);
  // The approval took the identity from the thief for good: opening his account again does not
  // bring it back, and he is refused like anybody else.
  expect(await statusOf(restored)).toBe("rejected");
  expect(codeOf(await verify(restored, { idNumber }, "2"))).toBe("IDENTITY_IN_USE");
});

test("a holder who is restored meanwhile keeps his identity", async () => {
  const idNumber = newIdNumber();
  const holder = await verifiedUser({ idNumber });
  await dispose(holder, "ban");
  // This claim is accepted as pending only because the holder is banned at this moment.
  const { id } = (await verify(await server.newUser(), { idNumber })).json().verification;
  await dispose(holder, "restore");
  // The holder must be looked at again when the decision falls. Going by his state at the time of
  // the claim would take the identity from an active user.
  expect(codeOf(await review(administrator, `identity-verifications/${id}`, "approve"))).toBe(
    "STATE_CONFLICT",
  );
  expect(await statusOf(await server.signIn(holder))).toBe("verified");
});

test("an identity that a deletion has freed rests for 30 days, and goes to its holder's inviter or friend only by an administrator", async () => {
  const idNumber = newIdNumber();
  const [inviter, holder, friend, other] = [
    await server.newUser(),
    await verifiedUser({ idNumber }),
    await server.newUser(),
    await server.newUser(),
  ];
  // One relation in each direction: the holder is the invited one here and the inviter in the next
  // line. `other` has no relation to him and shows the plain case.
  await holder.ask("POST", "/invites/bind", { inviterPublicId: inviter.publicId });
  await friend.ask("POST", "/invites/bind", { inviterPublicId: holder.publicId });
  await erase(holder);

  const refusal = async (user: TestUser, key: string) =>
    (await verify(await server.signIn(user), { idNumber }, key)).json().error?.message;
  // After 29 days the identity still rests, and the refusal names the date from which it is free.
  // The next step adds a day and a millisecond, which passes the 30 days.
  advanceClock(29 * 24 * 3_600_000);
  expect(await refusal(other, "early")).toMatch(/\d{4}-\d{2}-\d{2}/);
  advanceClock(24 * 3_600_000 + 1);
  // One person may have invited himself. Or a thief has named its owner as his inviter, to shut him out for ever.
  const claims = [];
  // Also where the provider has a doubt of its own.
  for (const [user, name] of [
    [inviter, "张小明"],
    [friend, "张待审"],
  ] as const) {
    const reply = await verify(await server.signIn(user), { name, idNumber }, "late");
    expect(reply.json().verification.status).toBe("pending");
    claims.push(reply.json().verification.id);
  }
  const decider = await server.signIn(administrator);
  const { items } = await decider.read("/admin/identity-verifications?status=pending");
  // The spaces around the id belong to the message. They keep a longer id that merely begins or
  // ends alike from matching.
  const told = { providerMessage: expect.stringContaining(`用户 ${holder.publicId} `) };
  // Claims of earlier tests may still be pending in the same list, so only the last two are
  // compared.
  expect(items.slice(-2)).toEqual(claims.map((id) => expect.objectContaining({ id, ...told })));
  expect((await review(decider, `identity-verifications/${claims[0]}`, "approve")).statusCode).toBe(200);
  expect(await statusOf(await server.signIn(inviter))).toBe("verified");
  // The rest is over, but the inviter now holds the identity on an active account, so the refusal
  // has another reason than the first one.
  expect(await refusal(other, "late")).toBe("该身份信息已用于其他账号，请登录该账号，或联系客服核实");
});

test("no person and no payee is approved for an account that is shut, perhaps because a thief has named them", async () => {
  const [payee, person] = [await verifiedUser({ alipayAccount: newAlipay() }), await server.newUser()];
  // Nobody else has this identity, so it is the name that makes the test's provider leave the case
  // pending.
  const { verification } = (await verify(person, { name: "张待审" })).json();
  const waiting = [
    `bindings/${(await bindingsOf(payee))[0].id}`,
    `identity-verifications/${verification.id}`,
  ];
  for (const user of [payee, person]) await dispose(user, "ban");
  for (const path of waiting) {
    // The failed approval must leave the case undecided, or the rejection after it would fail too.
    // Rejecting stays possible, so that cases of shut accounts can still be closed.
    expect(codeOf(await review(administrator, path, "approve"))).toBe("STATE_CONFLICT");
    expect(codeOf(await review(administrator, path, "reject"))).toBeUndefined();
  }
});

test("only a payout account that was approved, for a user who is not closed, is taken", async () => {
  const alipayAccount = newAlipay();
  // Two users may wait with the same account, as only an approval takes it. The second writes it
  // in lower case, which must not make it another account.
  const [blocker, owner, late] = [
    await verifiedUser({ alipayAccount }),
    await verifiedUser({ alipayAccount: alipayAccount.toLowerCase() }),
    await verifiedUser(),
  ];
  const decide = async (user: TestUser, decision: "approve" | "reject") =>
    codeOf(await review(administrator, `bindings/${(await bindingsOf(user))[0].id}`, decision));
  expect(await decide(owner, "approve")).toBeUndefined();
  expect(await decide(blocker, "approve")).toBe("STATE_CONFLICT");
  expect(await decide(blocker, "reject")).toBeUndefined();
  expect(codeOf(await bindAlipay(late, alipayAccount))).toBe("ALIPAY_ACCOUNT_IN_USE");

  await dispose(owner, "ban");
  // The ban frees the account, so what was refused three lines before is accepted now. Once it is
  // approved for the new user, the old owner finds his own binding rejected on his return.
  expect(codeOf(await bindAlipay(late, alipayAccount))).toBeUndefined();
  expect(await decide(late, "approve")).toBeUndefined();
  await dispose(owner, "restore");
  expect(await bindingsOf(await server.signIn(owner))).toMatchObject([{ status: "rejected" }]);

  // Of two who have both found it free, the first keeps it.
  const payee = { type: "alipay", status: "verified", account: alipayAccount } as const;
  // Called directly, past the route and its earlier look at whether the account is free, as a
  // request would arrive that lost the race.
  const take = db.transaction((tx) => replaceBinding(tx, owner.id, payee, server.settings));
  await expect(take).rejects.toThrow();
  expect(await bindingsOf(late)).toMatchObject([{ status: "verified" }]);
});
