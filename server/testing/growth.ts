/*
 * Plays out the invitation programme on a test server, partly through its HTTP routes and partly
 * by calling the server's own functions in a transaction. The helpers build on one another: a
 * qualified friend is a new friend who binds both payout accounts, has one task approved and one
 * withdrawal paid. They share one administrator, who publishes tasks unless a test names another
 * publisher and who reviews withdrawals and devices. They also share the process clock, so a
 * journey in time by one helper holds for all that follow.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect } from "vitest";
import type { InviteProgramState } from "../../contract/invites";
import { chinaMonth } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { monthAfter, monthSpan } from "../../rules/months";
import { replaceBinding } from "../account/payout-bindings";
import { openSession } from "../account/sessions";
import { clock, setClock } from "../base/clock";
import { encrypt } from "../base/secrets";
import { only } from "../database/connection";
import { sessions, users, versions } from "../database/schema";
import { reviewFriendsOn } from "../growth/duplicate-devices";
import { bindInviter } from "../growth/inviter";
import { inviteProgramme } from "../growth/programme";
import { standingChanged } from "../growth/standing";
import { record } from "../records/audit";
import { workerOn } from "./orders";
import type { TestServer, TestUser } from "./server";

/** The words in which tests tell of inviters and their friends. */
export async function growthOn(server: TestServer) {
  const { db, settings } = server;
  const administrator = await server.newUser({ role: "admin" });
  let lastMonth = chinaMonth(new Date());

  /** A keyed write: 200, or the sentence that refuses it. */
  async function post(user: TestUser, path: string, body: object = {}): Promise<200 | string> {
    // The body comes after the random key, so a test can pass its own idempotencyKey to repeat a
    // write.
    const reply = await user.ask("POST", path, { idempotencyKey: randomUUID(), ...body });
    return reply.statusCode === 200 ? 200 : reply.json().error.message;
  }

  /** Sets the clock. Everybody stays signed in. */
  async function travel(moment: Date) {
    setClock(moment);
    // Has no condition on the user: each session gets thirty days from the new moment. After a
    // jump of months the old expiry would lie in the past.
    await db.update(sessions).set({ expiresAt: addHours(moment, 24 * 30) });
  }

  /** Goes to noon of the tenth in a month that no test has used. */
  async function beginMonth() {
    // Two months on, so that the month before is unused as well. If the real month is March, the
    // first call gives May and the second July.
    const month = monthAfter(monthAfter(lastMonth));
    lastMonth = month;
    await travel(addHours(monthSpan(month).start, 9 * 24 + 12));
    return { month, ...monthSpan(month) };
  }

  /** Verified by name, on a device of their own. */
  async function newFriend(inviter?: TestUser, values: Parameters<TestServer["newUser"]>[0] = {}) {
    const person = { identityStatus: "verified", realNameEnc: encrypt("张小明", settings) } as const;
    const { deviceId = randomUUID() } = values;
    // The device is drawn beforehand because the binding below needs the same one. The values come
    // last, so a test can undo the verified name.
    const friend = await server.newUser({ ...person, deviceId, ...values });
    if (inviter)
      await db.transaction((tx) => bindInviter(tx, { ...friend, deviceId }, inviter.id, "registration"));
    return friend;
  }

  // Writes a verified binding without any review. The random account keeps two users from sharing
  // one by accident.
  function bindAccount({ id }: TestUser, type: "wechat" | "alipay") {
    const binding = {
      type,
      status: "verified",
      account: randomUUID(),
      nameChecked: type === "wechat",
    } as const;
    return db.transaction((tx) => replaceBinding(tx, id, binding, settings));
  }

  /** From then on their inviter earns commission. */
  async function prove(friend: TestUser) {
    await bindAccount(friend, "wechat");
    await bindAccount(friend, "alipay");
  }

  // Spread last into the task, so these win even over the publisher and the reward that handIn was
  // given.
  type Terms = Partial<Parameters<TestServer["publish"]>[0]>;

  /** Gives the step that is left: the approval. */
  async function handIn(
    worker: TestUser,
    unitRewardCents: number,
    publisher = administrator,
    terms: Terms = {},
  ) {
    const task = await server.publish({ publisherId: publisher.id, unitRewardCents, ...terms });
    const order = await workerOn(server, publisher, task.id, worker);
    // The order matters: submit works on the application that signUp has stored. A refused step
    // fails the test here and not later in a confusing place.
    for (const step of [order.signUp, order.submit]) expect((await step()).statusCode).toBe(200);
    return order;
  }

  async function doTask(...order: Parameters<typeof handIn>) {
    expect((await (await handIn(...order)).approve()).statusCode).toBe(200);
  }

  /** One yuan. Gives the step that is left: the payment, or another decision. */
  async function askForPayout(user: TestUser, to: "alipay" | "wechat" = "alipay") {
    const { items } = await user.read("/profile/bindings");
    // Without a binding of this type the destructuring throws, so bindAccount or prove has to come
    // first.
    const { id: bindingId } = items.find(({ type }: { type: string }) => type === to);
    const wish = { walletType: "income", amount: "1", bindingId, idempotencyKey: randomUUID() };
    const { withdrawal } = (await user.ask("POST", "/wallet/withdrawals", wish)).json();
    // The withdrawal's own id serves as the reference, which gives each payment a different one.
    const paid = { decision: "mark_paid", providerReference: withdrawal.id };
    return async (decision: object = paid) =>
      expect(await post(administrator, `/admin/withdrawals/${withdrawal.id}/review`, decision)).toBe(200);
  }

  const withdraw = async (...payout: Parameters<typeof askForPayout>) => (await askForPayout(...payout))();

  /** Brings the inviter a red packet, 0.14 of commission and 2.00 for the withdrawal. */
  async function qualifiedFriend(inviter?: TestUser) {
    const friend = await newFriend(inviter);
    // Before the task, since commission is earned only from then on. The withdrawal comes last
    // because it needs both a bound account and the income from the task.
    await prove(friend);
    await doTask(friend, 2_00);
    await withdraw(friend);
    return friend;
  }

  // The friends go through their steps side by side, yet the result keeps the order of the array
  // and not that of finishing.
  async function qualifiedFriends(inviter: TestUser, count: number) {
    return Promise.all(Array.from({ length: count }, () => qualifiedFriend(inviter)));
  }

  /** As the app reads it. */
  async function stateOf(user: TestUser): Promise<InviteProgramState> {
    await user.ask("POST", "/invites/reconcile");
    return user.read("/invites/mine");
  }

  /** The user's entries of one kind, the oldest first. */
  async function creditsOf(user: TestUser, kind = "invite_reward"): Promise<number[]> {
    await user.ask("POST", "/invites/reconcile");
    const entries: { kind: string; amount_cents: number }[] = (await user.read("/wallet")).ledger;
    // Entries of other kinds become empty arrays and vanish. The reversal relies on the wallet
    // listing the newest entry first.
    return entries.flatMap((entry) => (entry.kind === kind ? entry.amount_cents : [])).reverse();
  }

  // Puts the user on the device stored for the owner. The review of friends on that device and the
  // new session share one transaction, so neither stays without the other.
  async function signInOn(user: TestUser, owner: TestUser) {
    const { deviceId } = await only(db.select().from(users).where(eq(users.id, owner.id)));
    await db.transaction(async (tx) => {
      await reviewFriendsOn(tx, deviceId ?? "", user.id);
      await openSession(tx, user.id, { deviceId, networkAddress: "", userAgent: "", settings });
    });
  }

  // Finds the case through the friend's own state, so the invitation must already have one.
  async function decideDevice(friend: TestUser, decision: "approve" | "reject") {
    const path = `/admin/appeals/${(await stateOf(friend)).invitation.riskCaseId}/review`;
    expect(await post(administrator, path, { decision, resolution: "已核实" })).toBe(200);
  }

  /** What an administrator's disposition does to rewards. His session outlives it. */
  function dispose({ id }: TestUser, action: "suspend" | "ban" | "restore") {
    return db.transaction(async (tx) => {
      // Suspending and banning give the same status; only the audit record below tells them apart.
      // Status, record and the change of standing are committed together.
      const status = action === "restore" ? "active" : "disabled";
      await tx.update(users).set({ status }).where(eq(users.id, id));
      await record(tx, { source: "user_violation", action, entityType: "user", entityId: id });
      await standingChanged(tx, id);
    });
  }

  let version = 100;
  async function changeProgramme(changes: object) {
    // A shallow merge: a nested object in the changes replaces the whole of the old one. The new
    // version takes effect at the clock's present moment, so travel first if it should start
    // elsewhere.
    const data = { ...(await inviteProgramme(db)), ...changes };
    await db
      .insert(versions)
      .values({ type: "invite_program", version: version++, data, effectiveAt: clock.now() });
  }

  return {
    administrator,
    ...{ post, travel, beginMonth, newFriend, bindAccount, prove, handIn, doTask, askForPayout, withdraw },
    ...{
      qualifiedFriend,
      qualifiedFriends,
      stateOf,
      creditsOf,
      signInOn,
      decideDevice,
      dispose,
      changeProgramme,
    },
  };
}
