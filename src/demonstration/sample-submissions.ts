/*
 * Turns a table of stories into sign-ups for the sample user's tasks. sampleSubmissions collects
 * the records of the tasks it is given and numbers them in one run; played then creates each
 * sign-up through memberSignUp and takes it through the events of its story with advance. The
 * running number decides the member's name and public id, the end of the order number and how many
 * proofs there are. A record added in the middle therefore changes all of these for the records
 * after it.
 */
import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import type { OwnTask } from "../../contract/tasks";
import type { ApplicationEvent } from "../../rules/applications";
import { addHours } from "../../rules/deadlines";
import { advance, moveDeadline, newApplication } from "./application-steps";

/** The members who have signed up for the sample user's tasks. All names are invented. */

const thrice = ["submit", "reject", "submit", "reject", "submit", "reject"] as const;

/**
 * Events in the order in which played applies them. The same run_out closes four stories, and what
 * it leads to depends on what came before it: a submission, a first rejection, a third rejection
 * or nothing at all. The satisfies clause checks the event names yet keeps the exact keys, from
 * which the table's story names are typed.
 */
const stories = {
  doing: [],
  pending: ["submit"],
  corrected: ["submit", "reject", "submit"],
  approved: ["submit", "approve"],
  autoApproved: ["submit", "run_out"],
  reapproved: ["submit", "reject", "submit", "approve"],
  rejected: ["submit", "reject"],
  finallyRejected: [...thrice, "run_out"],
  appealRefused: [...thrice, "appeal", "refuse_appeal"],
  notCorrected: ["submit", "reject", "run_out"],
  cancelled: ["cancel"],
  expired: ["run_out"],
} satisfies Record<string, ApplicationEvent[]>;

/**
 * The story's events are spread evenly from the sign-up to the last one. `hoursLeft` replaces the task's own
 * limit, so that every list still has records for a visitor who comes back hours later.
 */
type Sample = [
  id: string,
  story: keyof typeof stories,
  signedUpHoursAgo: number,
  lastEventHoursAgo?: number,
  hoursLeft?: number,
];

// biome-ignore format: a table
const samples: Record<string, Sample[]> = {
  T_DEMO_ACTIVE_01: [
    ["A01", "doing", 0.75], ["A02", "pending", 0.8, 0.25], ["A03", "corrected", 2, 0.3],
    ["A04", "approved", 3.4, 2], ["A05", "approved", 4.8, 3.2], ["A06", "doing", 0.58], ["A07", "doing", 0.42],
    ["A08", "pending", 0.7, 0.18], ["A09", "pending", 0.64, 0.12], ["A10", "approved", 5.6, 4.2],
    ["A11", "autoApproved", 7.5, 5.5], ["A12", "finallyRejected", 12, 6], ["A13", "appealRefused", 18, 8],
    ["A14", "doing", 0.22], ["A15", "doing", 0.35], ["A16", "pending", 0.5, 0.08], ["A17", "pending", 0.9, 0.16],
    ["A18", "rejected", 1.8, 0.9, 7.1], ["A19", "approved", 8, 6.6], ["A20", "approved", 9.2, 7.8],
    ["A21", "autoApproved", 11, 9], ["A22", "approved", 12.4, 11], ["A23", "finallyRejected", 16, 10],
    ["A24", "appealRefused", 22, 12], ["A25", "notCorrected", 15, 12.8],
    ["LIVE_D01", "doing", 0.22, 0.22, 8], ["LIVE_D02", "doing", 0.4, 0.4, 9], ["LIVE_D03", "doing", 0.08, 0.08, 10],
    ["LIVE_P01", "pending", 1.2, 0.18, 8], ["LIVE_P02", "corrected", 3, 0.35, 9], ["LIVE_P03", "pending", 0.9, 0.12, 10],
    ["LIVE_A01", "approved", 3, 1.6], ["LIVE_A02", "autoApproved", 4.4, 2.4], ["LIVE_A03", "reapproved", 5.4, 2.8],
    ["LIVE_F01", "rejected", 2.6, 0.7], ["LIVE_F02", "finallyRejected", 9, 3], ["LIVE_F03", "appealRefused", 14, 4],
  ],
  T_DEMO_ACTIVE_02: [["B01", "approved", 4.2, 3], ["B02", "approved", 3.4, 2.2]],
  T_DEMO_ACTIVE_03: [["C01", "approved", 9, 7.5]],
  T_DEMO_FULL_01: [["FULL_D01", "doing", 0.62], ["FULL_D02", "doing", 0.48], ["FULL_P01", "pending", 1.3, 0.22]],
  T_DEMO_PAUSED_RECENT: [["PR01", "cancelled", 2, 1.8]],
  T_DEMO_PAUSED_READY: [["PE01", "expired", 32, 31], ["PE02", "approved", 39.5, 38], ["PE03", "approved", 36, 34.5]],
  T_DEMO_VIOLATED: [
    ["V01", "doing", 3.2, 3.2, 0.8], ["V02", "pending", 4, 2.4, 21.6],
    ["V03", "approved", 20, 18.5], ["V04", "autoApproved", 14, 12],
  ],
};

/**
 * Tasks without an entry in the table add nothing. The records are flattened before they are
 * numbered, so the position runs on from one task to the next; numbering inside each task would
 * give several members the same name and public id.
 */
export function sampleSubmissions(tasks: OwnTask[]): ServerApplication[] {
  return tasks
    .flatMap((task) => (samples[task.id] ?? []).map((sample) => ({ task, sample })))
    .map(({ task, sample }, position) => played(task, sample, position));
}

/**
 * Also the way to make a single new sign-up: without a time it takes the moment of the call.
 */
export function memberSignUp(
  task: OwnTask,
  publicId: string,
  name: string,
  at = new Date(),
): ServerApplication {
  // The one public id serves as both ids of the member.
  const member = { memberId: publicId as Id<"user">, memberPublicId: publicId, memberName: name };
  // newApplication gets a shallow copy, so setting a field on it leaves the caller's task as it
  // was. The member's fields are spread afterwards and replace those that newApplication has set.
  return { ...newApplication({ ...task }, at), ...member, proofFiles: [], payload: null };
}

/**
 * 17 names with 3 endings make 51 different members, exactly as many as the table has records.
 * Another record needs another name or ending as well.
 */
const NAMES = "青禾 晚风 山月 海棠 星野 南乔 木子 阿岚 小满 白露 知夏 北辰 橙子 云朵 半糖 初一 远山".split(
  " ",
);
const NAME_ENDINGS = ["", "同学", "在路上"];
const PROOFS = ["完成页面截图.png", "账号页面截图.png"];

function played(task: OwnTask, sample: Sample, position: number): ServerApplication {
  // Without a last event time, the sign-up time is used. As the parts go by position, a record
  // that wants hoursLeft must write the last event time too, which is why ["LIVE_D01", "doing",
  // 0.22, 0.22, 8] repeats its 0.22.
  const [id, story, signedUpHoursAgo, lastEventHoursAgo = signedUpHoursAgo, hoursLeft] = sample;
  const now = new Date();
  // The remainder picks the name and the full rounds pick the ending: position 20 is 3 after one
  // round, so "海棠" with "同学".
  const name = `${NAMES[position % NAMES.length]}${NAME_ENDINGS[Math.floor(position / NAMES.length)]}`;
  const signedUpAt = addHours(now, -signedUpHoursAgo);
  // The fixed step keeps the public ids apart: position 2 gives 688021 + 274 = 688295.
  const submission = memberSignUp(task, String(688_021 + position * 137), name, signedUpAt);
  // Fixed by the table, because sampleMessages refers to sign-ups by these ids.
  submission.id = `S_DEMO_${id}` as Id<"application">;
  // Those of one moment would share their number.
  submission.orderNo = submission.orderNo.slice(0, -2) + String(position).padStart(2, "0");
  const events = stories[story];
  for (const [turn, event] of events.entries()) {
    // For "corrected" with 2 and 0.3 there are 1.7 hours for three events, so they fall about
    // 1.43, 0.87 and exactly 0.3 hours ago. The last event always lands on lastEventHoursAgo, and
    // none on the sign-up itself unless both times are equal.
    const at = addHours(signedUpAt, ((signedUpHoursAgo - lastEventHoursAgo) * (turn + 1)) / events.length);
    // A run_out has to happen at the deadline, so the deadline is moved onto it. For other events
    // it is moved to now, which is not earlier than any event in the table.
    moveDeadline(submission, event === "run_out" ? at : now);
    advance(submission, event, at);
    if (event === "reject") submission.rejectionReason = "截图未显示账号标识，请重新截取完整页面";
  }
  // Stories without a submission, such as "doing" and "cancelled", keep the null payload from
  // memberSignUp.
  if (submission.submittedAt) {
    // An even position gets one picture, an odd one both.
    const proofs = PROOFS.slice(0, 1 + (position % 2));
    submission.payload = { note: `已按步骤完成，账号昵称：${name}`, stepValues: [], proofs };
  }
  // Must follow the loop, which moves the deadline at each event. Without hoursLeft the deadline
  // stays as the story left it.
  if (hoursLeft) moveDeadline(submission, addHours(now, hoursLeft));
  return submission;
}

/** What was written about a sign-up, the oldest first */
export const sampleMessages: [submissionId: string, "member" | "publisher", string, hoursAgo: number][] = [
  ["S_DEMO_LIVE_D02", "publisher", "你好，截图请带上账号标识和手机时间。", 0.32],
  ["S_DEMO_LIVE_D02", "member", "好的，做完马上提交。", 0.26],
  ["S_DEMO_LIVE_D01", "member", "请问助力成功后，截哪一个页面？", 0.18],
];
