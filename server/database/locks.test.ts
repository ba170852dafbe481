import { eq } from "drizzle-orm";
import { expect, onTestFinished, test, vi } from "vitest";
import { addMinutes } from "../../rules/deadlines";
import { endWechatRequests } from "../account/challenges";
import { closeMonths } from "../growth/month-closing";
import { keepMonthOpen } from "../growth/open-months";
import { payDueRewards } from "../growth/payouts";
import { lockUser } from "../records/users";
import { growthOn } from "../testing/growth";
import { fund, newPayee } from "../testing/money";
import { openTestServer, type TestUser, waitingForLocks } from "../testing/server";
import type { Tx } from "./connection";
import { lockWallets } from "./locks";
import { applications, inviteRelations, payoutBindings, rewards } from "./schema";

const server = await openTestServer();
const { db } = server;
const { post, newFriend, prove, doTask, stateOf, ...more } = await growthOn(server);

type Lock = (tx: Tx) => PromiseLike<unknown>;

/** A write, and two locks that another transaction takes in the right order while the write is under way. */
interface Crossing {
  first: Lock;
  write: () => Promise<unknown>;
  second: Lock;
}

const walletOf = (user: TestUser) => (tx: Tx) => lockWallets(tx, [user.id]);
const rewardsOf = (user: TestUser) => (tx: Tx) =>
  tx.select().from(rewards).where(eq(rewards.userId, user.id)).for("no key update");
const relationOf = (user: TestUser) => (tx: Tx) =>
  tx.select().from(inviteRelations).where(eq(inviteRelations.userId, user.id)).for("no key update");

async function closeAfter(end: Date) {
  await more.travel(addMinutes(end, 1));
  await closeMonths(db);
}

const crossings: Record<string, (month: Awaited<ReturnType<typeof more.beginMonth>>) => Promise<Crossing>> = {
  async "paying commissions takes the wallet before the rewards"() {
    const inviter = await newFriend();
    await more.qualifiedFriend(inviter);
    return { first: walletOf(inviter), write: () => payDueRewards(db), second: rewardsOf(inviter) };
  },
  async "opening a red packet takes the wallet before the reward"() {
    const inviter = await newFriend();
    await prove(await newFriend(inviter));
    const [packet] = (await stateOf(inviter)).loginRedPacket.packets;
    const write = () => post(inviter, `/invites/login-red-packets/${packet?.id}/reveal`);
    return { first: walletOf(inviter), write, second: rewardsOf(inviter) };
  },
  async "claiming a prize takes the wallet before the reward"({ month, end }) {
    const inviter = await newFriend();
    await more.qualifiedFriends(inviter, 3);
    await closeAfter(end);
    const write = () => post(inviter, `/leaderboards/rewards/promotion/${month}/claim`);
    return { first: walletOf(inviter), write, second: rewardsOf(inviter) };
  },
  async "a closing lets go of its month before it pays"({ month, end }) {
    const winner = await newFriend();
    await doTask(winner, 50_00);
    const write = () => closeAfter(end).then(() => payDueRewards(db));
    return { first: walletOf(winner), write, second: (tx) => keepMonthOpen(tx, month) };
  },
  async "paying a withdrawal takes the user and his payout accounts before his relation"() {
    const user = await newPayee(server, { incomeCents: 1_00 }, { type: "wechat" });
    const { withdrawal } = (await user.withdraw("income", "1")).json();
    const paid = { decision: "mark_paid", providerReference: "W1" };
    const write = () => post(more.administrator, `/admin/withdrawals/${withdrawal.id}/review`, paid);
    const first: Lock = async (tx) => {
      await lockUser(tx, user.id);
      await tx.delete(payoutBindings).where(eq(payoutBindings.userId, user.id));
    };
    return { first, write, second: relationOf(user) };
  },
  async "binding an inviter takes the relations by id"() {
    const [inviter, user] = [await newFriend(), await newFriend()];
    const write = () => post(user, "/invites/bind", { inviterPublicId: inviter.publicId });
    return { first: relationOf(inviter), write, second: relationOf(user) };
  },
  async "an approval takes the relations of worker, publisher and their inviters by id"() {
    const worker = await newFriend(await newFriend());
    const publisher = await newFriend(await newFriend());
    await prove(worker);
    await fund(server, worker, { incomeCents: 1_00 });
    await more.withdraw(worker);
    const { approve } = await more.handIn(worker, 2_00, publisher);
    return { first: relationOf(worker), write: approve, second: relationOf(publisher) };
  },
  async "restoring a worker takes his rejected sign-ups before his account"() {
    const worker = await newFriend();
    await (await more.handIn(worker, 1_00)).reject();
    await more.dispose(worker, "suspend");
    const restoration = { userId: worker.id, action: "restore", reason: "核查无误" };
    const first: Lock = (tx) =>
      tx.select().from(applications).where(eq(applications.memberId, worker.id)).for("no key update");
    const write = () => post(more.administrator, "/admin/violations", restoration);
    return { first, write, second: (tx) => lockUser(tx, worker.id) };
  },
  async "WeChat's answer takes the user before its request"() {
    const user = await newFriend();
    const started = await user.ask("POST", "/auth/wechat/official-account/bind/start", {});
    const state = new URL(started.json().authorizationUrl).searchParams.get("state");
    const write = async () => {
      const { body } = await server.ask(
        "POST",
        `/auth/wechat/official-account/callback?state=${state}&code=me`,
      );
      // The session has ended meanwhile, and with it the link.
      expect(body).toContain("授权链接已失效");
    };
    return { first: (tx) => lockUser(tx, user.id), write, second: (tx) => endWechatRequests(tx, user.id) };
  },
};

test.each(Object.entries(crossings))("%s, and needs no second try", async (_title, prepare) => {
  const { first, write, second } = await prepare(await more.beginMonth());
  const transactions = vi.spyOn(db, "transaction");
  onTestFinished(() => transactions.mockRestore());
  let written: Promise<unknown> | undefined;
  await db.transaction(async (tx) => {
    await first(tx);
    written = write();
    await expect.poll(() => waitingForLocks(db), { timeout: 15_000 }).toBe(1);
    await second(tx);
  });
  await written;
  expect(transactions.mock.settledResults.filter(({ type }) => type === "rejected")).toEqual([]);
});
