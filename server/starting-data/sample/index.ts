/*
 * Fills an empty database with a lively sample and keeps that sample out of production. tellStory
 * plans events with at(), counted in hours before now, and play() at the end makes them happen;
 * hardly anything is written before that. People and tasks are found by name through two maps
 * filled along the way, so an event may only name what an earlier hour has created. Orders,
 * purchases, growth and talk share one transaction, so a failure leaves none of their rows behind.
 */
import { asc, eq, isNotNull, sql } from "drizzle-orm";
import type { ReviewWithdrawal } from "../../../contract/admin/queues";
import type { Id, TaskCategory } from "../../../contract/common";
import type { Withdraw } from "../../../contract/wallet";
import { productIdOf } from "../../../rules/memberships";
import { hashPassword } from "../../account/passwords";
import { replaceBinding } from "../../account/payout-bindings";
import type { createUser } from "../../account/users";
import { reviewWithdrawal } from "../../admin/withdrawals";
import { CannotStart } from "../../base/cannot-start";
import type { Settings } from "../../base/settings";
import { advisoryLocks } from "../../database/advisory-locks";
import type { Database, Tx } from "../../database/connection";
import { applications, ledger, tasks, users, versions } from "../../database/schema";
import { folderStorage } from "../../outside/storage";
import { recordTaskOperation } from "../../records/audit";
import { mark } from "../../records/marks";
import { approveName } from "../../tasks/project-names";
import { withdraw } from "../../wallet/withdrawals";
import { runningActivity } from "../activities";
import { displayTask, SAMPLE_MONEY } from "../task";
import { askingIn } from "./asked";
import { keepDrawing, picturesOf } from "./drawings";
import { tellGrowth } from "./growth";
import { ordersIn } from "./orders";
import { members, type PublisherName, publishers, recharge, verifiedUser } from "./people";
import { purchasesIn } from "./purchases";
import { stepsOf } from "./steps";
import { newStory } from "./story";
import { comment, post, writeMessage } from "./talk";
import { tellTaskStates } from "./task-states";
import { type SampleTask, sampleTasks } from "./tasks";

export const PASSWORD = "rongfan2026";
export const phones = { worker: "13800000001", publisher: "13800000002", administrator: "13800000003" };

const howToSignIn = `  会员    ${phones.worker}  密码 ${PASSWORD}
  悬赏主  ${phones.publisher}  密码 ${PASSWORD}
  管理员  ${phones.administrator}  密码 ${PASSWORD}`;

/** People, tasks and orders to look around with. Never on a production server. */
export async function fillSample(db: Database, settings: Settings): Promise<string> {
  // Looked at first without the lock, which spares later starts the hashing and the transaction.
  // Any user at all means there is nothing to fill.
  if (!(await db.query.users.findFirst())) {
    const passwordHash = await hashPassword(PASSWORD);
    await db.transaction(async (tx) => {
      // One server at a time, where several start on one new database.
      await tx.execute(sql`SELECT pg_advisory_xact_lock(${advisoryLocks.fillingSample})`);
      // Looked at again under the lock: a server that waited finds the users of the one before it.
      // Postgres frees the lock when the transaction ends.
      if (!(await tx.query.users.findFirst())) await tellStory(tx, settings, passwordHash);
    });
  }
  return howToSignIn;
}

/**
 * Who has read how to sign in to the sample would be an administrator of a production server that began with it. Its
 * people may have other numbers by now, or be gone: the first money in the books stays.
 */
export async function refuseSample(db: Database) {
  // What production has used already was looked at when that began.
  if ((await db.query.keyFingerprints.findFirst())?.production) return;
  // Sorted by id to get the oldest entry. An empty ledger has none and is let through by the
  // comparison below.
  const first = await db.query.ledger.findFirst({ orderBy: asc(ledger.id) });
  if (first?.detail.providerReference !== SAMPLE_MONEY) return;
  throw new CannotStart(
    "This database holds the sample with its public passwords: set another DATABASE_URL or DATA_DIR",
  );
}

const REAL_NAME = "样例";
const MAIN: PublisherName = "青禾工作室";

async function tellStory(tx: Tx, settings: Settings, passwordHash: string) {
  const storage = folderStorage(settings);
  const pictures = picturesOf(tx, storage);
  const asked = askingIn(tx, storage, settings);
  const purchases = purchasesIn(tx, asked);
  // The proof picture is written once and can be named by the files of many orders.
  const orders = ordersIn(tx, asked, await keepDrawing(storage, "proof-profile"));
  const userIds = new Map<string, Id<"user">>();
  const taskIds = new Map<string, Id<"task">>();
  // Looks the name up at the moment of the call, which is why events call it inside their
  // functions and not while the story is planned.
  const user = (name: string) => known(userIds, name);
  const task = (title: string) => known(taskIds, title);
  const { at, play } = newStory();

  let phoneNumber = 13_800_000_100;
  const join = async (name: string, values: Partial<Parameters<typeof createUser>[1]> = {}) => {
    // Counts on even where values brings another phone: the administrator joins first and leaves
    // 13800000100 unused.
    const phone = String(phoneNumber++);
    const identity = { realName: REAL_NAME, phone, passwordHash, displayName: name, ...values };
    const { id } = await verifiedUser(tx, settings, identity);
    userIds.set(name, id);
    return id;
  };

  // Who is there
  at(70 * 24, async () => {
    await join("榕帆运营", { phone: phones.administrator, role: "admin" });
    for (const name of Object.keys(publishers))
      await join(name, name === MAIN ? { phone: phones.publisher } : {});
    for (const name of members) await join(name);
  });
  // Twenty days back; tasks that rely on these plans and on this money have to be younger.
  at(480, async () => {
    for (const [name, { plan, avatar }] of Object.entries(publishers)) {
      const id = user(name);
      if (plan) await purchases.buy(id, productIdOf(plan));
      if (avatar) {
        const picture = await pictures.drawing(id, avatar);
        // Relies on picturePath ending in the id of the file.
        const avatarId = picture.split("/").at(-1) as Id<"file">;
        await tx.update(users).set({ avatarId }).where(eq(users.id, id));
      }
    }
    await recharge(tx, user(MAIN), 800_00);
    await tx.insert(versions).values(runningActivity);
  });

  // What they publish, and who has done it
  const all = Object.entries(sampleTasks).flatMap(([category, list]) =>
    list.map((sample) => ({ category: category as TaskCategory, ...sample })),
  );
  all.forEach((sample, index) => {
    const { title, age, extra } = sample;
    // Shifts the first member by five from task to task: task 0 starts at members[0], task 1 at
    // members[5], and the end wraps round. People on one task differ as long as there are no more
    // orders than members.
    const doer = (position: number) => user(members[(index * 5 + position) % members.length] as string);
    at(age, async () => {
      // The pictures belong to the publisher, so the steps are drawn under the publisher's id.
      const steps = stepsOf[sample.category](sample.project, siteOf(sample));
      const publisherId = user(sample.publisher);
      taskIds.set(title, await publish(tx, sample, publisherId, await pictures.steps(publisherId, steps)));
    });
    const done = extra.done ?? 0;
    for (let position = 0; position < done; position++) {
      // Spreads the finished orders evenly over the task's life: with an age of 100 and 3 done,
      // they start 75, 50 and 25 hours back. They are handed in after 12 minutes and paid 3
      // minutes later.
      order(age - ((position + 1) * age) / (done + 1), title, () => doer(position), 0.2, 0.25);
    }
    if (waiting.includes(title)) {
      // Signed up 5, 4 and 3 hours back, handed in half an hour later and never paid, so they wait
      // for review. Counting on from done picks people who have not done the task yet.
      for (const position of [0, 1, 2]) order(5 - position, title, () => doer(done + position), 0.5);
    }
  });

  /** Signs up, hands in and is paid, each so many hours later. */
  function order(
    hoursAgo: number,
    title: string,
    member: () => Id<"user">,
    submitted?: number,
    paid?: number,
  ) {
    // Set only when the sign-up happens. The later steps read it when they run, so their hours
    // must be smaller than hoursAgo.
    let id: Id<"application">;
    at(hoursAgo, async () => {
      id = await orders.signUp(task(title), member());
    });
    // Without a value the step is left out, and the order stays as it was.
    if (submitted) at(hoursAgo - submitted, () => orders.submit(id));
    if (paid) at(hoursAgo - paid, () => orders.approve(id));
    return {
      at: (ago: number, act: (application: typeof id) => Promise<unknown>) => at(ago, () => act(id)),
      /** Handed in and refused again and again, each time within an hour. */
      refused(...times: number[]) {
        // Each refusal follows 0.3 hours, 18 minutes, after its submission: refused(23, 18, 9)
        // ends with a refusal 8.7 hours back.
        for (const ago of times) {
          at(ago, () => orders.submit(id));
          at(ago - 0.3, () => orders.reject(id, "截图中看不到完整的用户ID，请重新截取整个页面"));
        }
        // Lets at() be chained after the refusals.
        return this;
      },
    };
  }

  tellTaskStates(tx, { at, asked, orders, pictures, user }, MAIN, "榕帆运营");

  // The worker's orders, one in every state
  const worker = () => user("小满同学");
  // Stored anew for each appeal, like a picture that has just been uploaded.
  const evidence = () => pictures.received(worker(), "proof-done");
  // Six days back, within the seven validityDays of the newcomer missions. The worker's orders all
  // begin later than this.
  at(144, () => join("小满同学", { phone: phones.worker }));
  order(120, "下载注册新用户", worker, 0.3, 0.6);
  order(100, "浏览商品领任务", worker, 0.2, 0.7);
  order(78, "游戏试玩十分钟", worker, 0.4, 0.6);
  order(58, "实名领出行券", worker, 0.4, 0.9);
  order(40, "听书满十分钟", worker, 0.5, 0.8);
  // Handed in 29.8 hours back and approved by the clock one hour after that.
  order(30, "找找页面错别字", worker, 0.2).at(28.8, orders.approveByClock);
  order(1.5, "填写求职问卷", worker, 0.2, 0.4);
  order(2, "旧手机上门回收", worker);
  order(4, "开通生活卡", worker, 0.5);
  // The refusal falls 2.7 hours back. The conversation about it starts at 2.6, so the two must be
  // moved together.
  order(30.5, "注册并完善简历", worker).refused(3);
  order(50, "旧衣预约回收", worker).refused(49, 30, 7);
  order(24, "纸箱上门回收", worker)
    .refused(23, 18, 9)
    .at(3, async (id) =>
      orders.appeal(id, "已按要求完成", "订单已经完成并收到货款，截图包含订单号和时间。", await evidence()),
    );
  order(12, "拍一棵街边大树", worker).at(11.5, (id) => orders.close(id, "cancelled"));
  order(60, "新手村通关", worker).at(59, (id) => orders.close(id, "expired"));
  // Refused 61.2 hours back and closed exactly 24 hours later. This gap is written out and does
  // not follow the constants in rules/deadlines.
  order(62, "网页注册体验", worker)
    .refused(61.5)
    .at(37.2, (id) => orders.close(id, "resubmit_expired"));
  // The third refusal is 70.7 hours back, the closing 48 hours after it.
  order(75, "给花园起个名字", worker)
    .refused(74.5, 73, 71)
    .at(22.7, (id) => orders.close(id, "final_rejected"));
  order(70, "录一段家乡话", worker)
    .refused(69.5, 66, 60)
    .at(58, async (id) => {
      const caseId = await orders.appeal(
        id,
        "审核结果有误",
        "录音已经完整上传，请重新审核。",
        await evidence(),
      );
      // Planned from inside the appeal, because caseId does not exist before. The hour must be
      // later in the story than the 58 of the appeal itself.
      at(40, () => orders.refuseAppeal(caseId, user("榕帆运营")));
    });

  // Money, friends and what the worker likes
  at(96, async () => {
    const verified = { status: "verified" as const };
    const alipay = { type: "alipay" as const, account: phones.worker, ...verified };
    const { id: bindingId } = await replaceBinding(tx, worker(), alipay, settings);
    const wechat = {
      type: "wechat" as const,
      account: "sample-wechat-account",
      nickname: "小满",
      ...verified,
    };
    await replaceBinding(tx, worker(), { ...wechat, nameChecked: true }, settings);
    const payOut = async (amount: string) => {
      const body = { walletType: "income" as const, bindingId, amount, idempotencyKey: "" };
      return (await withdraw(tx, await asked<typeof Withdraw>(worker(), "", body))).withdrawal.id;
    };
    // By now four of the orders above have been paid, the last of them 57.1 hours back, which
    // gives the wallet something to pay out.
    at(50, async () => {
      const id = await payOut("5");
      const paid = { decision: "mark_paid" as const, providerReference: "样例流水0001" };
      at(46, async () =>
        reviewWithdrawal(tx, await asked<typeof ReviewWithdrawal>(user("榕帆运营"), id, paid)),
      );
    });
    // Has no review after it, so one withdrawal stays open for the administrator.
    at(2.5, () => payOut("2"));
  });
  const cast = { worker: "小满同学", leader: MAIN, administrator: "榕帆运营" };
  // Comes before the marks below, which name 表哥阿强: he joins in that part, 90 hours back.
  tellGrowth(tx, { at, asked, orders, settings, join, user }, cast);
  at(8, async () => {
    await mark(tx, worker(), "follow", user(MAIN));
    await mark(tx, worker(), "follow", user("一杯热茶"));
    await mark(tx, user("表哥阿强"), "follow", user(MAIN));
    for (const title of ["旧书寄卖体验", "给菜谱提意见", "企业版试用注册"]) {
      await mark(tx, worker(), "favorite", task(title));
    }
    for (const title of ["建造第一座桥", "预约免费课程", "旧书寄卖体验"]) {
      await mark(tx, worker(), "view", task(title), { detail: "task_hall" });
    }
  });

  // What they say to each other
  const talk = (title: string) => ({ taskId: task(title), memberId: worker(), publisherId: user(MAIN) });
  const resume = "注册并完善简历";
  at(2.6, () => writeMessage(tx, talk(resume), worker(), "您好，我的截图是整个页面，还缺什么吗？"));
  at(2.4, () =>
    writeMessage(tx, talk(resume), user(MAIN), "您好，需要能看到页面上方的用户ID，往上滑一点再截就可以。"),
  );
  at(2.3, () => writeMessage(tx, talk(resume), worker(), "明白了，我今晚重新提交。"));
  at(2.2, () => writeMessage(tx, talk(resume), user(MAIN), "好的，提交后我们会尽快审核。"));
  // The worker signed up for this task 2 hours back, shortly before asking.
  at(1.8, () => writeMessage(tx, talk("旧手机上门回收"), worker(), "请问屏幕有裂痕的手机可以回收吗？"));
  at(1.2, () =>
    writeMessage(tx, talk("旧手机上门回收"), user(MAIN), "可以的，能开机就行，工作人员会当面估价。"),
  );
  const tag = "发布者精选";
  at(26, async () => {
    const postId = await post(tx, {
      type: "publisher",
      authorId: user(MAIN),
      taskId: task("游戏试玩十分钟"),
      title: "星屿物语首测开始了",
      content: "海岛经营新游开放首测，十分钟就能玩到第10关。开启快审，提交后30分钟内审核。",
      payload: { coverTitle: "星屿物语", coverSub: "首测试玩 · 快速审核", coverIcon: "🏝️", tag },
    });
    // Nested because the comments and likes need postId, which is known only after the post is
    // written.
    at(25, () => comment(tx, postId, user("小鱼干"), "画风很喜欢，已经提交啦。"));
    at(21, () => comment(tx, postId, worker(), "审核很快，好评！"));
    at(20, () => mark(tx, user("小鱼干"), "like", postId));
    at(19, () => mark(tx, worker(), "like", postId));
  });
  at(11, async () => {
    await post(tx, {
      type: "publisher",
      authorId: user("一杯热茶"),
      taskId: task("录一段家乡话"),
      title: "想听听你的家乡话",
      content: "我们正在收集各地方言，用于语言保护。每一段录音都会认真整理。",
      payload: { coverTitle: "乡音计划", coverSub: "一分钟，留住家乡的声音", coverIcon: "🎙️", tag },
    });
    await post(tx, {
      type: "task",
      taskId: task("旧书寄卖体验"),
      title: "书架满了？试试旧书寄卖",
      content: "三本起寄，运费由书屋承担。",
      payload: { icon: "📚" },
    });
  });

  // Six minutes back, so that what is bought here for a time has barely begun to run.
  at(0.1, async () => {
    await purchases.pin(task("游戏试玩十分钟"), 48);
    await purchases.recommendForAWeek(task("拍照识字新体验"));
    await purchases.grantRecommendation(user(MAIN), 10);
    await purchases.buy(user(MAIN), "refresh-10");
  });
  // Whoever signs up has looked, and most look only.
  at(0, async () => {
    // Counted at hour 0, when the sign-ups of the story are in: 3 sign-ups on a task of 20 slots
    // give 18 + 3 + 3 = 24 views. Even a task nobody took has at least 3.
    const signUps = sql`(SELECT count(*) FROM ${applications} WHERE task_id = ${tasks.id})`;
    const viewCount = sql`${signUps} * 6 + ${tasks.totalSlots} % 17 + 3`;
    await tx.update(tasks).set({ viewCount }).where(isNotNull(tasks.approvedAt));
  });
  // Everything planned above happens here, still inside the caller's transaction.
  await play();
}

/** Tasks whose publisher has submissions to review. */
const waiting = ["开通生活卡", "注册并完善简历", "旧手机上门回收"];

async function publish(
  tx: Tx,
  sample: SampleTask & { category: TaskCategory },
  publisherId: Id<"user">,
  steps: Parameters<typeof displayTask>[1]["steps"],
) {
  // done only tells the story how many orders to make, so it is taken out before the rest goes to
  // displayTask. That rest is spread last and can override the values before it.
  const { done, ...extra } = sample.extra;
  const { id } = await displayTask(tx, {
    publisherId,
    title: sample.title,
    category: sample.category,
    bountyName: sample.project,
    description: sample.about,
    unitRewardCents: sample.rewardCents,
    steps,
    ...extra,
  });
  await approveName(tx, sample.project);
  // Both entries are added by hand to give the task a history; the approval names no person.
  await recordTaskOperation(tx, id, "task-submit", sample.title, publisherId);
  await recordTaskOperation(tx, id, "platform-approved", sample.title);
  return id;
}

/** The same project always has the same address. */
function siteOf({ project }: SampleTask) {
  // Encoding keeps a Chinese project name valid inside a URL.
  return `https://example.com/${encodeURIComponent(project)}`;
}

function known<Value>(map: Map<string, Value>, name: string): Value {
  const value = map.get(name);
  // Stops at a misspelt name or an event placed too early, instead of passing undefined on to the
  // database.
  if (value === undefined) throw new Error(`the sample has no ${name} yet`);
  return value;
}
