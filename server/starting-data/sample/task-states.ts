/*
 * Plans the lives of seven tasks as timed events and performs nothing itself: the work happens
 * when the story is played. Each listing starts with a posting event, and the chained calls add
 * later events for the same task. These events share the task id, which exists only once the
 * posting event has run, so each further step needs a smaller number of hours than the posting.
 */
import type { TakeTaskDown } from "../../../contract/admin/tasks";
import type { Id, TaskCategory } from "../../../contract/common";
import type { CreateTask, PauseTask, SubmitTask } from "../../../contract/publishing";
import { reviewListing } from "../../admin/listings";
import { takeTaskDown } from "../../admin/takedowns";
import type { Tx } from "../../database/connection";
import { pause } from "../../publisher/operations";
import { createDraft, submitForReview } from "../../publisher/publishing";
import { upholdIfLapsed } from "../../publisher/takedown";
import { lockAnyTask } from "../../tasks/own-task";
import { endTask } from "../../tasks/task-status";
import type { Asking } from "./asked";
import type { picturesOf } from "./drawings";
import type { ordersIn } from "./orders";
import { members } from "./people";
import { stepsOf } from "./steps";
import type { newStory } from "./story";

interface Stage {
  at: ReturnType<typeof newStory>["at"];
  asked: Asking;
  orders: ReturnType<typeof ordersIn>;
  pictures: ReturnType<typeof picturesOf>;
  user: (name: string) => Id<"user">;
}

/** Gives a publisher a task in every state but the plain running one, by the functions that answer the app. */
export function tellTaskStates(tx: Tx, stage: Stage, publisher: string, administrator: string) {
  const post = (hoursAgo: number, listing: Listing) =>
    postedTask(tx, stage, { publisher, administrator }, hoursAgo, listing);

  // Nothing is chained, so this task stays as its submission left it, waiting for review.
  post(1.5, [
    "预约新版内测",
    "星屿物语",
    "游戏试玩",
    "1.50",
    20,
    "新资料片开放预约，完成预约并试玩新手关卡。",
  ]);

  post(20, [
    "分享文件得空间",
    "云雀网盘",
    "下载体验",
    "1.50",
    10,
    "安装后分享一个文件，领取赠送的空间。",
  ]).reject(19, "步骤中没有说明分享到哪里，请补充后重新提交");

  // The second orders call goes on with the fourth member, since the first used three. That last
  // proof is handed in 8.7 hours ago, before the pause at 6.
  post(70, ["收藏秋季新品", "穗安生活卡", "电商相关", "0.80", 30, "浏览秋季新品专区并收藏一件商品。"])
    .approve(69)
    .orders(66, { paid: 3, waiting: 0 })
    .orders(9, { paid: 0, waiting: 1 })
    .pause(6);

  // Seven paid and three waiting orders take all 10 slots, which makes this the full task.
  post(28, ["投递一份简历", "渡口招聘", "网页注册", "2.00", 10, "注册后向任意一个在招岗位投递简历。"])
    .approve(27)
    .orders(26, { paid: 7, waiting: 3 });

  post(260, ["夏日问卷调查", "渡口招聘", "简单帮忙", "2.00", 10, "关于暑期兼职的问卷，约需三分钟。"])
    .approve(259)
    .orders(250, { paid: 4, waiting: 0 })
    .end(170);

  post(36, ["领取新人礼包", "星屿物语", "游戏试玩", "3.00", 15, "创建角色后在邮件中领取新人礼包。"])
    .approve(35)
    .orders(16, { paid: 2, waiting: 1 })
    .takeDown(3, "任务描述与实际活动不符，礼包已停止发放");

  // The lapse comes 48.1 hours after the takedown, by the story's clock.
  post(220, ["试用会员七天", "云雀网盘", "下载体验", "2.50", 10, "领取七天会员试用并体验高速下载。"])
    .approve(219)
    .orders(215, { paid: 1, waiting: 0 })
    .takeDown(200, "未说明试用结束后会自动续费")
    .lapse(151.9);
}

type Listing = [
  title: string,
  project: string,
  category: TaskCategory,
  yuan: string,
  slots: number,
  about: string,
];

/** Paid and sent to the platform; each further step says how many hours ago it happened. */
function postedTask(
  tx: Tx,
  { at, asked, orders, pictures, user }: Stage,
  { publisher, administrator }: Record<"publisher" | "administrator", string>,
  postedHoursAgo: number,
  [title, bountyName, category, unitReward, totalSlots, description]: Listing,
) {
  // Assigned when the posting event runs. The closures below read it at their own time, not while
  // the chain is being built.
  let id: Id<"task">;
  // Counts while the story is planned, not while it plays, so that a second orders call picks
  // members who have not yet signed up for this task.
  let signUps = 0;
  const idempotencyKey = "";
  // A function and not a value, because the version has to be read when the event runs; earlier
  // events may have changed it.
  const asSeen = async () => ({ expectedVersion: (await lockAnyTask(tx, id)).version, idempotencyKey });

  at(postedHoursAgo, async () => {
    const site = `https://example.com/${encodeURIComponent(bountyName)}`;
    // The pictures are made first, as the address, instructions and proof requirements in the form
    // are all derived from the finished steps.
    const stepDetails = await pictures.steps(user(publisher), stepsOf[category](bountyName, site));
    const form = await asked<typeof CreateTask>(user(publisher), "", {
      ...{ title, bountyName, category, unitReward, totalSlots, description, stepDetails },
      taskUrl: stepDetails.find(({ type }) => type === "url")?.asset ?? "",
      steps: stepDetails.map(({ instruction }) => instruction),
      proofRequirements: stepDetails
        .filter(({ type }) => type === "screenshot")
        .map((step) => step.instruction),
      submitLimitMinutes: 120,
      reviewLimitMinutes: 4320,
      repeatMode: "once",
      repeatMax: 1,
      hideSameBountyAfterCompletion: false,
      regionMode: "all",
      regions: "",
      intent: "create",
      idempotencyKey,
    });
    // The id must be set before the next line, where asSeen uses it to look up the version.
    id = (await createDraft(tx, form)).task.id;
    await submitForReview(tx, await asked<typeof SubmitTask>(user(publisher), id, await asSeen()));
  });

  // Returns the same steps object each time, which is what makes the calls chainable. The order of
  // play follows the hours, not the order of the chain.
  function later(hoursAgo: number, happen: () => Promise<unknown>) {
    at(hoursAgo, happen);
    return steps;
  }
  const steps = {
    approve: (ago: number) =>
      later(ago, () => reviewListing(tx, id, { decision: "approve" }, user(administrator))),
    reject: (ago: number, reason: string) =>
      later(ago, () => reviewListing(tx, id, { decision: "reject", reason }, user(administrator))),
    pause: (ago: number) =>
      later(ago, async () => pause(tx, await asked<typeof PauseTask>(user(publisher), id, await asSeen()))),
    end: (ago: number) => later(ago, async () => endTask(tx, await lockAnyTask(tx, id), user(publisher))),
    takeDown: (ago: number, reason: string) =>
      later(ago, async () => {
        const body = { code: "描述不实", reason, penalty: "任务下架", canRectify: true, idempotencyKey };
        await takeTaskDown(tx, await asked<typeof TakeTaskDown>(user(administrator), id, body));
      }),
    lapse: (ago: number) => later(ago, () => upholdIfLapsed(tx, id)),
    /** One an hour from then on */
    orders(ago: number, { paid, waiting }: { paid: number; waiting: number }) {
      // With signUps at 3 and one more order wanted, the slice is 3 to 4 and yields the fourth
      // member. Past the end of the list it yields fewer orders than asked for, without an error.
      for (const [position, member] of members.slice(signUps, signUps + paid + waiting).entries()) {
        // Declared inside the loop, so each member's three events share a variable of their own.
        // It is filled by the sign-up and must be set before the other two run.
        let order: Id<"application">;
        at(ago - position, async () => {
          order = await orders.signUp(id, user(member));
        });
        // The offsets keep each order's events in sequence and ahead of the next sign-up. For ago
        // 16 and position 1, the sign-up is 15 hours ago, the proof 14.7 and the approval 14.4.
        at(ago - position - 0.3, () => orders.submit(order));
        // The first members of the batch get paid; the rest stop after handing in their proof and
        // stay waiting.
        if (position < paid) at(ago - position - 0.6, () => orders.approve(order));
      }
      signUps += paid + waiting;
      return steps;
    },
  };
  return steps;
}
