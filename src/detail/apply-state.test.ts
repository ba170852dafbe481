/*
 * Checks the text and the action of the apply button for a table of situations. Each row gives
 * just what differs from a usual open task, and `signedUp` supplies an application where one is
 * needed. The clock stands still at `now`, so that the countdowns come out to the second.
 */
import { expect, test } from "vitest";
import { type ApplySituation, applyState } from "./apply-state";

const now = Date.parse("2026-08-25T04:00:00.000Z");
const inTime = (ms: number) => new Date(now + ms).toISOString();
const HOUR = 3_600_000;

function signedUp(
  status: NonNullable<ApplySituation["application"]>["status"],
  values: Partial<NonNullable<ApplySituation["application"]>> = {},
) {
  // More than a day on purpose: 25 hours and 9 seconds must read "25时00分09秒", with the hours
  // running past 24 and the zeros kept.
  const submitDeadline = inTime(25 * HOUR + 9_000);
  return {
    application: {
      status,
      rejectionCount: 0,
      locked: false,
      submitDeadline,
      reviewDeadline: null,
      ...values,
    },
  };
}

// Several rows combine conditions to fix which one wins. An own task beats a rejected sign-up, and
// an open sign-up beats both a lack of slots and a done project. A review deadline that has passed
// counts as zero and not below.
test.each<[Partial<ApplySituation>, string, string | null]>([
  [{}, "立即报名", "signUp"],
  [{ hasExpired: true }, "重新报名", "signUp"],
  [{ slotsLeft: 0 }, "名额已抢完", null],
  [{ slotsLeft: 0, isOutsideHours: true }, "当前不在展示时段", null],
  [{ done: "today" }, "今日已完成", null],
  [{ done: "limit", ...signedUp("approved") }, "已达到完成次数", null],
  [{ isOwn: true, ...signedUp("member_rejected", { rejectionCount: 1 }) }, "自己发布 · 不可报名", null],
  [{ slotsLeft: 0, ...signedUp("doing") }, "提交任务（倒计时:25时00分09秒）", "submit"],
  [{ done: "sameProject", ...signedUp("doing") }, "提交任务（倒计时:25时00分09秒）", "submit"],
  [signedUp("doing", { submitDeadline: "" }), "提交任务", "submit"],
  [signedUp("pending"), "审核中 · 查看提交", "showSteps"],
  [
    signedUp("pending", { rejectionCount: 1, reviewDeadline: inTime(HOUR) }),
    "复审（1/2）审核中 · 剩余 01时00分00秒 · 查看提交",
    "showSteps",
  ],
  [
    signedUp("pending", { reviewDeadline: inTime(-HOUR) }),
    "审核中 · 剩余 00时00分00秒 · 查看提交",
    "showSteps",
  ],
  [signedUp("member_rejected", { rejectionCount: 2 }), "查看原因并修改 · 复审（2/2）", "revise"],
  [
    { isRevising: true, ...signedUp("member_rejected", { rejectionCount: 1 }) },
    "复审（1/2） · 提交任务",
    "submit",
  ],
  [signedUp("member_rejected", { rejectionCount: 3, locked: true }), "查看驳回并申诉", "appeal"],
  [signedUp("appealed", { rejectionCount: 3, locked: true }), "申诉处理中", null],
])("%j: %s", (given, text, action) => {
  const usual: ApplySituation = {
    taskStatus: "active",
    isOwn: false,
    isRevising: false,
    done: null,
    slotsLeft: 3,
    isOutsideHours: false,
    hasExpired: false,
  };
  // The row is laid over the usual values, so its own win. `showsReward` stays in `state` but is
  // not compared.
  const { pieces, ...state } = applyState({ ...usual, ...given }, now);
  const said = pieces.map((piece) => (typeof piece === "string" ? piece : piece.runningTime)).join("");
  expect([said, state.action]).toEqual([text, action]);
});
