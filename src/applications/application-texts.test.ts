/*
 * Pins down the words and buttons that a sign-up shows in each state, and the wording of recent
 * view times. Records are built around one fixed moment, so countdowns come out the same on every
 * run. A table checks list, pill, deadline and buttons together; the other tests cover ratings,
 * the hint about corrections and dates. One record is marked as being corrected while the module
 * loads, and the table relies on that.
 */
import { expect, test } from "vitest";
import type { ServerApplication } from "../../contract/applications";
import { viewTimeText } from "../common/time-text";
import { beginRevision } from "../tasks/resubmissions";
import { cardActions, deadlineText, hintText, pillText, statusOf } from "./application-texts";

const now = Date.parse("2026-08-18T02:00:00Z");
/**
 * Negative minutes give a moment that has passed: inMinutes(-1) is 01:59 UTC on that day.
 */
const inMinutes = (minutes: number) => new Date(now + minutes * 60_000).toISOString();

/**
 * Given values win over the defaults. The cast hides that most of a real record is absent, so a
 * text that starts to read another field needs it added here.
 */
function application(values: Partial<ServerApplication>) {
  const none = { resubmitDeadline: null, reviewDeadline: null, rejectionCount: 0, rejectionReason: "" };
  return { id: "a", submitDeadline: inMinutes(60), locked: false, ...none, ...values } as ServerApplication;
}

/**
 * Has an id of its own, which keeps the correction apart from the other records, as they all share
 * the default one.
 */
const rejectedOnce = { id: "b", status: "member_rejected", rejectionCount: 1, rejectionReason: "截图不全" };
const corrected = application({ ...rejectedOnce, resubmitDeadline: inMinutes(90) } as never);
// Needed before the cards are checked, since the row “being corrected” expects the list of work in
// progress. A later row reuses the record with a second rejection and expects the correction to be
// over.
beginRevision(corrected);

// A row holds the name of the case, the record, its list, the pill, the deadline line and the
// button texts joined by spaces. The first case shows that hours are not turned into days: 25 * 60
// minutes read as 25 hours.
test.each<[string, ServerApplication, string | null, string, string, string]>([
  [
    "signed up",
    application({ status: "doing", submitDeadline: inMinutes(25 * 60) }),
    "doing",
    "任务进行中",
    "请在 25时00分00秒 内完成并提交",
    "继续任务 取消报名",
  ],
  [
    "out of time, not read again yet",
    application({ status: "doing", submitDeadline: inMinutes(-1) }),
    "doing",
    "任务进行中",
    "",
    "继续任务 取消报名",
  ],
  [
    "second submission",
    application({ status: "pending", reviewDeadline: inMinutes(5), rejectionCount: 1 }),
    "reviewing",
    "审核中",
    "审核剩余 00时05分00秒",
    "查看提交 · 复审（1/2）",
  ],
  [
    "approved",
    application({ status: "approved" }),
    "completed",
    "审核通过",
    "奖励已进入真实钱包",
    "查看详情 评价",
  ],
  [
    "rejected twice",
    application({ status: "member_rejected", rejectionCount: 2, resubmitDeadline: inMinutes(90) }),
    "rejected",
    "任务未通过",
    "补交剩余 01时30分00秒",
    "查看原因 修改并提交 复审（2/2）",
  ],
  [
    "being corrected",
    corrected,
    "doing",
    "修改后提交 复审（1/2）",
    "补交剩余 01时30分00秒",
    "继续任务 查看原因",
  ],
  [
    "rejected again after the correction",
    { ...corrected, rejectionCount: 2, resubmitDeadline: inMinutes(-1) },
    "rejected",
    "任务未通过",
    "补交期限已结束，正在释放名额",
    "查看原因 修改并提交 复审（2/2）",
  ],
  [
    "rejected for good",
    application({
      status: "member_rejected",
      rejectionCount: 3,
      locked: true,
      appealDeadline: inMinutes(47 * 60),
    }),
    "rejected",
    "任务未通过",
    "申诉剩余 47时00分00秒",
    "查看原因 发起申诉",
  ],
  [
    "appealed",
    application({ status: "appealed", rejectionCount: 3, locked: true }),
    "rejected",
    "申诉处理中",
    "",
    "查看申诉 申诉处理中",
  ],
])("the card of a sign-up: %s", (_case, record, status, pill, deadline, buttons) => {
  expect(statusOf(record)).toBe(status);
  expect(pillText(record)).toBe(pill);
  // The fixed moment replaces the server's time, which would otherwise be the default and make the
  // countdown drift.
  expect(deadlineText(record, now)).toBe(deadline);
  expect(
    cardActions(record)
      .map(({ text }) => text)
      .join(" "),
  ).toBe(buttons);
});

test("a rated sign-up cannot be rated again, and a paid one names its reward", () => {
  const paid = application({ status: "approved", payoutCents: 180 });
  // Index 1 is the second button. The comparison covers the whole object, so it would fail if the
  // button still had an action.
  expect(cardActions(paid, 4)[1]).toEqual({ text: "已评价 · 4星" });
  // 180 cents are written as 1.80, with both decimals.
  expect(hintText(paid)).toBe("奖励已结算：¥1.80");
});

// The expected values fit a limit of three rejections: after one, a further rejection still leaves
// a correction, while after two the next is the last.
test.each([
  { rejectionCount: 1, isTold: true },
  { rejectionCount: 2, isTold: false },
  { rejectionCount: 3, isTold: false }, // after an appeal that was accepted
])(
  "who waits after $rejectionCount rejections hears of the time to correct: $isTold",
  ({ rejectionCount, isTold }) => {
    const hint = hintText(application({ status: "pending", rejectionCount }));
    expect(hint.includes("如被驳回，须在24小时内修改后重新提交")).toBe(isTold);
  },
);

// Months count from 0 here, so 2 is March and 1 is February. The cases sit close to midnight to
// show that calendar days decide, not hours: 23:59 on 28 February is only about twelve hours
// before noon on 1 March, yet it reads as yesterday.
test.each([
  [new Date(2026, 2, 1, 0, 5), "今天 00:05"],
  [new Date(2026, 1, 28, 23, 59), "昨天 23:59"],
  [new Date(2026, 1, 27, 9, 0), "02-27 09:00"],
])("a view at %s reads %s on the first of March", (viewedAt, text) => {
  expect(viewTimeText(viewedAt.toISOString(), new Date(2026, 2, 1, 12))).toBe(text);
});
