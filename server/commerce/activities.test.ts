/*
 * Checks the refund of a yearly membership's fee against a test server, chiefly through its HTTP
 * routes. The tests share that server, its clock and two running activities, "running" and
 * "another", while the members are made afresh in each test, so their wallets do not mix. A member
 * is given a balance, buys a plan from it and asks for the refund; replies, wallet and membership
 * are then compared. Where a case needs a state such as a lapsed membership, it is written
 * straight into the tables. The clock is moved forward and never back, so a later test may run
 * years after an earlier one.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { addHours } from "../../rules/deadlines";
import { advanceClock, clock } from "../base/clock";
import { inviteRelations, memberships, users, versions } from "../database/schema";
import { bindInviter } from "../growth/inviter";
import { inviteProgramme } from "../growth/programme";
import { runningActivity } from "../starting-data/activities";
import { newPromoter } from "../testing/promotion";
import { openTestServer } from "../testing/server";

const server = await openTestServer();
const { db } = server;
// One activity is stored under two keys, so that a refund in "running" can be set against one in
// "another". The key and the id inside the data have to agree.
await db.insert(versions).values(
  ["running", "another"].map((id) => ({
    ...runningActivity,
    key: id,
    data: { ...runningActivity.data, id },
  })),
);

type Member = Awaited<ReturnType<typeof newPromoter>>;

/**
 * A fresh idempotency key makes each call a request of its own. With a shared key, a second refund
 * could be answered as a repetition of the first, and the rule under test would not be reached.
 */
const refund = ({ user }: Member, activity = "running") =>
  user.ask("POST", `/official-activities/${activity}/refund`, { idempotencyKey: randomUUID() });

async function newMember(plan = "yearly") {
  const member = await newPromoter(server, 1000_00);
  await member.buy(`membership-${plan}`);
  return member;
}

test("the fee comes back once, however often and at once it is asked for, and the membership stays", async () => {
  const member = await newMember();
  const replies = await Promise.all([refund(member), refund(member), refund(member)]);
  // The order's row lock lets one of the three through at a time. Which one wins is open, hence
  // the sorting: the two others find its reward and are refused.
  expect(replies.map(({ statusCode }) => statusCode).sort()).toEqual([200, 409, 409]);
  // The purchase left 501.00 of the 1000.00 yuan, and the 499.00 paid back fill the wallet up
  // again.
  expect(await member.mine()).toMatchObject({ planId: "yearly", bountyCents: 1000_00 });

  const first = await member.get("/official-activities/running");
  expect(first).toMatchObject({ eligibility: { refunded: true }, refund: { amountCents: 499_00 } });
  // A second yearly purchase makes a new paid order, but the refund is bound to person and
  // activity. It is refused, and the first refund is still shown with its own order.
  await member.buy("membership-yearly");
  expect((await refund(member)).json().error.message).toBe("已返还至悬赏余额");
  expect((await member.get("/official-activities/running")).refund).toEqual(first.refund);
});

// The share of 449.10 is 90 percent of the fee of 499.00.
test.each([
  { first: "refund", refundCents: 499_00, shareCents: 0 },
  { first: "share", refundCents: 0, shareCents: 449_10 },
])("a fee is paid out as refund or as its inviter's share, never both: $first first", async (expected) => {
  // With exactly the fee as balance, the member has nothing left after buying, so his balance at
  // the end is the refund and nothing else.
  const [inviter, member] = [await server.newUser(), await newPromoter(server, 499_00)];
  await db.transaction(async (tx) => {
    await bindInviter(tx, { ...member.user, deviceId: randomUUID() }, inviter.id, "registration");
    await tx
      .update(inviteRelations)
      .set({ eligibleFrom: clock.now(), reason: null })
      .where(eq(inviteRelations.userId, member.user.id));
  });
  await member.buy("membership-yearly");
  const steps = [() => refund(member), () => inviter.ask("POST", "/invites/reconcile", {})];
  // The steps run one after the other, because the second has to find what the first has booked.
  for (const step of expected.first === "refund" ? steps : steps.reverse()) await step();
  expect((await member.mine()).bountyCents).toBe(expected.refundCents);
  expect((await inviter.ask("GET", "/wallet")).json().sums.inviteCents).toBe(expected.shareCents);
});

const unverify = ({ user }: Member) =>
  db.update(users).set({ identityStatus: "unverified" }).where(eq(users.id, user.id));

/**
 * An hour in the past is enough, since a membership counts only while its end lies after the
 * present moment.
 */
const expire = ({ user }: Member) =>
  db
    .update(memberships)
    .set({ expiresAt: addHours(clock.now(), -1) })
    .where(eq(memberships.userId, user.id));

const WEEK = { action: "extend", days: 7 };

/** By the console, so many days after the purchase */
const adjusted =
  (daysLater: number, ...steps: object[]) =>
  async ({ user }: Member) => {
    advanceClock(daysLater * 86_400_000);
    // Signing in anew gives a session that is valid after the leap in time. The user is changed in
    // place, so the member passed in carries it into the refund that follows.
    Object.assign(user, await server.signIn(user));
    const admin = await server.newUser({ role: "admin" });
    for (const [position, step] of steps.entries()) {
      // Each adjustment has to name the revision that the one before it left: the first step
      // expects 1, the second 2.
      const body = {
        expectedRevision: position + 1,
        reason: "人工更正",
        idempotencyKey: randomUUID(),
        ...step,
      };
      const reply = await admin.ask("POST", `/admin/memberships/${user.id}/adjustments`, body);
      expect(reply.statusCode).toBe(200);
    }
  };

test("a fee comes back also after the console has ended the membership by mistake", async () => {
  const member = await newMember();
  // On day 30 the paid year is still running, so ending and extending the membership counts as a
  // correction, not as a new gift.
  await adjusted(30, { action: "expire" }, WEEK)(member);
  expect((await refund(member)).statusCode).toBe(200);
});

// Each row breaks one condition. The 1000 days lie beyond the paid year: the extension makes the
// membership live again, but it is no longer the one that was paid for.
test.each([
  { activity: runningActivity.key, message: "活动尚未开始" },
  { plan: "halfyear", message: "未找到当前有效的年费会员权益" },
  { before: unverify, message: "完成实名认证后才能返还" },
  { before: expire, message: "未找到当前有效的年费会员权益" },
  { before: adjusted(1000, WEEK), message: "未找到当前有效的年费会员权益" },
  { before: (member: Member) => refund(member, "another"), message: "该订单已在其他活动中返还" },
])("nothing is paid: $message", async ({ activity, plan, before, message }) => {
  // A row without a plan or an activity passes undefined, which brings in the defaults "yearly"
  // and "running".
  const member = await newMember(plan);
  await before?.(member);
  expect((await refund(member, activity)).json().error).toMatchObject({
    code: "REFUND_NOT_ELIGIBLE",
    message,
  });
});

test("once the operator has ended the invitation rewards, nobody is warned of them before he buys", async () => {
  const inviter = await server.newUser();
  const newInvited = async () => {
    const member = await newPromoter(server, 499_00);
    const friend = { ...member.user, deviceId: randomUUID() };
    await db.transaction((tx) => bindInviter(tx, friend, inviter.id, "registration"));
    return member;
  };
  const shareOf = async (member: Member) => (await member.get("/official-activities/running")).inviterShare;
  const [early, late] = [await newInvited(), await newInvited()];
  await early.buy("membership-yearly");
  expect([await shareOf(early), await shareOf(late)]).toEqual(["possible", "possible"]);

  const data = { ...(await inviteProgramme(db)), enabled: false };
  await db.insert(versions).values({ type: "invite_program", version: 2, data, effectiveAt: clock.now() });
  // The share of the first member was booked with his order and is still waiting, so it stays
  // possible. The second has no order yet, and for him the programme in force decides.
  expect([await shareOf(early), await shareOf(late)]).toEqual(["possible", "none"]);
  await late.buy("membership-yearly");
  expect(await shareOf(late)).toBe("none");
});
