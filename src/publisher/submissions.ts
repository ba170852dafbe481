import type { ServerApplication } from "../../contract/applications";
import type { OwnTask } from "../../contract/tasks";
import { api, type ReplyOf } from "../client/api";
import { type Paged, paged } from "../client/paged";

/** A sign-up as its task's publisher sees it */
export type Submission = ServerApplication;

export const memberNumber = ({ memberPublicId = "" }: Submission) =>
  /^\d{6}$/.test(memberPublicId) ? memberPublicId : "------";

export const memberName = (submission: Submission) =>
  submission.memberName || `会员 ${memberNumber(submission)}`;

type Counts = OwnTask["applicationCounts"];

/** What is closed without pay has given its slot back, and stands in no group. */
export const groups = {
  doing: { label: "进行中", statuses: ["doing"] },
  pending: { label: "待审核", statuses: ["pending"] },
  approved: { label: "已通过", statuses: ["approved"] },
  failed: { label: "未通过", statuses: ["member_rejected", "appealed"] },
} satisfies Record<string, { label: string; statuses: (keyof Counts)[] }>;

export type Group = keyof typeof groups;

export const groupNames: Group[] = ["doing", "pending", "approved", "failed"];

export const groupNamed = (name: string | undefined): Group =>
  groupNames.find((group) => group === (name === "rejected" ? "failed" : name)) ?? "pending";

export function countOf(counts: Counts, group: Group): number {
  const statuses: (keyof Counts)[] = groups[group].statuses;
  return statuses.reduce((sum, status) => sum + counts[status], 0);
}

type SubmissionList = Paged<ReplyOf<"GET /publisher/applications">>;

const lists = new Map<string, SubmissionList>();

/** One group of a task, or of all own tasks. What waits comes in the order in which it was handed in. */
export function submissionList(taskId: string | undefined, group: Group): SubmissionList {
  const key = `${taskId} ${group}`;
  const list = lists.get(key) ?? paged(({ before }) => askPage(taskId, group, before));
  lists.set(key, list);
  return list;
}

function askPage(id: string | undefined, group: Group, before: string | undefined) {
  const query = { status: groups[group].statuses, before };
  return id
    ? api("GET /publisher/tasks/:id/applications", { id, query })
    : api("GET /publisher/applications", { query });
}

/** Every one of a group as it is now, however many pages that takes. */
export async function readAll(taskId: string | undefined, group: Group): Promise<Submission[]> {
  const all = new Map<string, Submission>();
  let before: string | undefined;
  do {
    const { items, nextBefore } = await askPage(taskId, group, before);
    for (const submission of items) all.set(submission.id, submission);
    before = nextBefore ?? undefined;
  } while (before);
  return [...all.values()];
}

export async function readSubmission(id: string): Promise<Submission> {
  return (await api("GET /publisher/applications/:id", { id })).application;
}

export function listedSubmission(id: string | undefined): Submission | undefined {
  const found = [...lists.values()].flatMap(({ items }) => items.filter((item) => item.id === id));
  return found.sort((a, b) => b.revision - a.revision)[0];
}

/** All that the lists have read, each once and in its latest revision. */
export function listedSubmissions(): Submission[] {
  const all = [...lists.values()].flatMap(({ items }) => items).sort((a, b) => a.revision - b.revision);
  return [...new Map(all.map((submission) => [submission.id, submission])).values()];
}

/** Those that have just been decided leave their lists at once. */
export function dropFromLists(decided: { id: string }[]) {
  const ids = new Set(decided.map(({ id }) => id));
  for (const list of lists.values()) {
    if (list.items.some(({ id }) => ids.has(id)))
      list.change((items) => items.filter(({ id }) => !ids.has(id)));
  }
}

/** Whoever has left a task's lists begins anew at their first page. */
export function rewindLists(taskId: string | undefined) {
  for (const group of groupNames) submissionList(taskId, group).rewind();
}
