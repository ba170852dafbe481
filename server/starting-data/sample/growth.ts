/*
 * Tells the part of the sample about invitations, leaders and reward boards, in two strands. Last
 * month belongs to the leader, whose friends, boards, month closing and payouts are placed by
 * calendar date; the last few days belong to the worker and are placed by hours back from now. The
 * inner functions go through the same calls as real users and administrators. Calling tellGrowth
 * only plans the events with at(); they happen when the story is played.
 */
import { eq } from "drizzle-orm";
import type { ReviewWithdrawal } from "../../../contract/admin/queues";
import type { Id, TaskCategory } from "../../../contract/common";
import type { ActivateLeader, ApplyAsLeader } from "../../../contract/invites";
import type { Withdraw } from "../../../contract/wallet";
import { chinaMonth } from "../../../rules/china-time";
import { addHours } from "../../../rules/deadlines";
import { claimWindow, monthBefore, monthSpan } from "../../../rules/months";
import { replaceBinding } from "../../account/payout-bindings";
import { reviewWithdrawal } from "../../admin/withdrawals";
import { clock } from "../../base/clock";
import type { Settings } from "../../base/settings";
import type { Tx } from "../../database/connection";
import { rewards } from "../../database/schema";
import { bindInviter } from "../../growth/inviter";
import { activateLeader, applyAsLeader, readLeaderApplication } from "../../growth/leaders";
import { closeMonth } from "../../growth/month-closing";
import { payRewards } from "../../growth/payouts";
import { credit } from "../../growth/rewards";
import { withdraw } from "../../wallet/withdrawals";
import { displayTask } from "../task";
import type { Asking } from "./asked";
import type { ordersIn } from "./orders";
import { members } from "./people";
import type { newStory } from "./story";

type UserId = Id<"user">;

/**
 * Shared with the rest of the story. user() finds only those who have joined by the time it is
 * called.
 */
interface Stage {
  at: ReturnType<typeof newStory>["at"];
  asked: Asking;
  orders: ReturnType<typeof ordersIn>;
  settings: Settings;
  join: (name: string, values?: { deviceId: string }) => Promise<UserId>;
  user: (name: string) => UserId;
}

type Cast = Record<"worker" | "leader" | "administrator", string>;

/** Of the tasks in this part of the story. They are all full, so none stands in the hall. */
const PUBLISHER = "拾光测评";
const idempotencyKey = "";

const leadersFriends = "晚风 小树 阿哲 糖不甩 北巷 向日葵 大熊 半夏 麦田 小舟 云朵 青柠 石头".split(" ");

/**
 * Invitations and boards. The worker is a newcomer with his first friends, so last month's prize and subsidy
 * belong to somebody who has been here longer.
 */
export function tellGrowth(tx: Tx, stage: Stage, { worker, leader, administrator }: Cast) {
  const { at, asked, orders, settings, join, user } = stage;
  const now = clock.now();
  const month = monthBefore(chinaMonth(now));
  const { start, end } = monthSpan(month);
  // Drops whatever lies in the future. Soon after a month begins, the later events of this strand
  // may therefore be missing.
  const on = (date: Date, happen: () => Promise<unknown>) => {
    if (date < now) at((now.getTime() - date.getTime()) / 3_600_000, happen);
  };
  // Half a day is taken off to land at noon: day 1 is 12 hours after the month began, day 3 is 60.
  const onDay = (day: number, happen: () => Promise<unknown>) =>
    on(addHours(start, (day - 0.5) * 24), happen);
  const apply = async (name: string) =>
    applyAsLeader(tx, await asked<typeof ApplyAsLeader>(user(name), "", { idempotencyKey }));

  onDay(1, () => join(PUBLISHER));
  onDay(2, () => apply(leader));
  // Ten friends come on days 3 to 12 and three on days 15 to 17. The first ten meet the
  // targetCount of 10 in the leader terms before the activation on day 14; the others come after
  // it.
  leadersFriends.forEach((name, position) => {
    onDay(position < 10 ? 3 + position : 5 + position, () => bringFriend(leader, name));
  });
  onDay(14, async () => {
    const { id = "" } = await readLeaderApplication(tx, user(leader));
    await activateLeader(tx, await asked<typeof ActivateLeader>(user(leader), id, { idempotencyKey }));
  });
  onDay(20, () => fillBoards(members.slice(0, 6)));
  // About 72 seconds into the new month, so that the closed month is complete.
  on(addHours(end, 0.02), () => closeMonth(tx, month).then(payWaiting));
  // Credits what is still unclaimed six hours before the claim window ends. While more of the
  // window is left, this is skipped and the rewards stay claimable.
  on(addHours(claimWindow(month).end, -6), async () => {
    for (const reward of await withStatus("claimable")) await credit(tx, reward);
  });

  at(95, () => apply(worker));
  at(90, () => invite(worker, "表哥阿强"));
  // Other people in reverse order, so this time's leaders differ from last month's.
  at(5, () => fillBoards(members.slice(4, 10).reverse()));
  at(3.2, () => bringFriend(worker, "阿青"));
  at(2.7, () => bringFriend(worker, "隔壁老何"));
  // A friend of a friend: 阿青 has to be there first, which happens half an hour... at 3.2 hours
  // back.
  at(1.7, () => bringFriend("阿青", "室友小郑"));
  at(0.7, () => bringFriend(worker, "同桌小林"));

  async function invite(inviter: string, name: string) {
    // The name in hex gives a different device to each friend. The same id goes to the account and
    // to the inviter's binding.
    const deviceId = `sample-phone-of-${Buffer.from(name).toString("hex")}`;
    const id = await join(name, { deviceId });
    await bindInviter(tx, { id, deviceId }, user(inviter), "registration");
    return id;
  }

  /** One who does everything that makes a friend count. */
  async function bringFriend(inviter: string, name: string) {
    // The order matters: the payout account and the earnings must exist before the withdrawal, and
    // the withdrawal before its review.
    const id = await invite(inviter, name);
    const account = { status: "verified", account: `sample-${id}` } as const;
    await replaceBinding(tx, id, { type: "wechat", nickname: name, nameChecked: true, ...account }, settings);
    const { id: bindingId } = await replaceBinding(tx, id, { type: "alipay", ...account }, settings);
    // At the 90% of a free member, 3 yuan bring 2.70, enough for the withdrawal of 2 yuan below.
    await doTask("新人体验问卷", "其他", 3_00, [id]);
    const wish = { walletType: "income" as const, bindingId, amount: "2", idempotencyKey };
    const { withdrawal } = await withdraw(tx, await asked<typeof Withdraw>(id, "", wish));
    const paid = { decision: "mark_paid" as const, providerReference: `样例流水${withdrawal.id.slice(-8)}` };
    await reviewWithdrawal(
      tx,
      await asked<typeof ReviewWithdrawal>(user(administrator), withdrawal.id, paid),
    );
    await payWaiting();
  }

  async function payWaiting() {
    // Takes waiting rewards of everybody, not just of the inviter at hand.
    const earned = await withStatus("waiting");
    await payRewards(
      tx,
      earned.map((reward) => reward.id),
    );
  }

  /** The earlier in the list, the more. */
  async function fillBoards(names: string[]) {
    const ids = names.map(user);
    // In task prices the first name reaches 66.50 yuan, the second and third 54.50 and the others
    // 36.
    await doTask("策略新游冲到30级", "游戏试玩", 36_00, ids);
    await doTask("连续七天使用记账本", "下载体验", 18_50, ids.slice(0, 3));
    await doTask("消除小游戏过百关", "游戏试玩", 12_00, ids.slice(0, 1));
  }

  async function doTask(title: string, category: TaskCategory, unitRewardCents: number, ids: UserId[]) {
    // As many slots as people, so the task is full once they have signed up.
    const terms = { title, bountyName: title, category, unitRewardCents, totalSlots: ids.length };
    const task = await displayTask(tx, { publisherId: user(PUBLISHER), ...terms });
    for (const memberId of ids) {
      const id = await orders.signUp(task.id, memberId);
      await orders.submit(id);
      await orders.approve(id);
    }
  }

  function withStatus(status: "waiting" | "claimable") {
    return tx.select().from(rewards).where(eq(rewards.status, status));
  }
}
