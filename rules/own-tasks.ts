/*
 * Filters, sorts and totals arrays that are already in memory, with the current time passed in
 * where it matters. The sorts work on the new arrays that map, filter and flatMap return, so the
 * caller's own order stays as it was. The lists and figures come whole, which is why nextBefore is
 * null. Order and totals in taskList rest on the applicationCounts each task already carries.
 */
import type { ApplicationStatus, ServerApplication } from "../contract/applications";
import { taskStatuses } from "../contract/statuses";
import type { OwnTask, TaskStatus } from "../contract/tasks";
import { countEach, countedStatuses, countsOf } from "./applications";
import { addHours, HOURS_WITHOUT_SIGN_UPS } from "./deadlines";
import { unusedFunds } from "./money";
import { taskDisplayNo } from "./task-number";
import { allows } from "./task-states";

/* A publisher's lists and figures, out of his tasks and their sign-ups: for where no server works them out. */

const sum = <Item>(items: Item[], of: (item: Item) => number) =>
  items.reduce((total, item) => total + of(item), 0);

/** What a task's sign-ups say of it */
export function signUpCounts(signUps: ServerApplication[], now: Date) {
  // Sorted so that the latest comes last, for the pop below; that pop shortens the array and has
  // to stay after the count.
  const times = signUps.map(({ registeredAt }) => registeredAt).sort();
  // Times are compared as text, which matches their order only while registeredAt has the same UTC
  // form as toISOString.
  const dayAgo = addHours(now, -HOURS_WITHOUT_SIGN_UPS).toISOString();
  return {
    applicationCounts: countsOf(signUps),
    signUpsLastDay: times.filter((time) => time > dayAgo).length,
    lastSignUpAt: times.pop() ?? null,
  };
}

/** Those that want something of their publisher come first: more slots, or a review. */
const urgency = (task: OwnTask) =>
  !allows(task, "adjust") ? 3 : task.availableSlots === 0 ? 0 : task.applicationCounts.pending > 0 ? 1 : 2;

export function taskList(
  tasks: OwnTask[],
  { status, search = "" }: { status?: string | undefined; search?: string | undefined },
) {
  // The line breaks keep a search from matching across two fields. Missing fields join as empty
  // text, and an empty search finds every task.
  const isFound = ({ id, title, bountyName, category, privateNote, violation }: OwnTask) =>
    [
      taskDisplayNo(id),
      title,
      bountyName,
      category,
      privateNote,
      violation?.case.caseNo,
      violation?.case.reason,
    ]
      .join("\n")
      .toLowerCase()
      .includes(search.toLowerCase());
  // Search and status narrow the items only; both counts cover all tasks. Equal urgency keeps the
  // given order, as the sort is stable.
  return {
    items: tasks
      .filter((task) => (!status || task.status === status) && isFound(task))
      .sort((a, b) => urgency(a) - urgency(b)),
    nextBefore: null,
    taskCounts: countEach<TaskStatus>(
      taskStatuses,
      (name) => tasks.filter((task) => task.status === name).length,
    ),
    applicationCounts: countEach(countedStatuses, (name) =>
      sum(tasks, (task) => task.applicationCounts[name]),
    ),
  };
}

/** The longest waiting `pending` first */
export function signUpList(signUps: ServerApplication[], statuses: ApplicationStatus[] = []) {
  const items = signUps.filter(({ status }) => statuses.length === 0 || statuses.includes(status));
  // One that has no submittedAt is placed by its registration. Without "pending" among the
  // statuses, the given order stays.
  if (statuses.includes("pending"))
    items.sort((a, b) => (a.submittedAt ?? a.registeredAt).localeCompare(b.submittedAt ?? b.registeredAt));
  return { items, nextBefore: null };
}

export function publisherFigures(tasks: OwnTask[], signUps: ServerApplication[]) {
  const figuresOf = (some: ServerApplication[]) => ({
    signUpCount: some.length,
    submissionCount: sum(some, ({ revision }) => revision),
    approvedCount: some.filter(({ status }) => status === "approved").length,
  });
  // Only tasks that can still be taken down add to refundableCents, while settledCents sums over
  // all of them.
  const running = tasks.filter((task) => allows(task, "take_down"));
  return {
    totals: {
      ...figuresOf(signUps),
      autoApprovedCount: signUps.filter(({ autoApproved }) => autoApproved).length,
      refundableCents: sum(running, (task) => unusedFunds(task).totalCents),
      settledCents: sum(tasks, (task) => task.usedRewardCents + task.usedServiceFeeCents),
    },
    tasks: tasks.map((task) => ({
      ...task,
      ...figuresOf(signUps.filter(({ taskId }) => taskId === task.id)),
    })),
    nextBefore: null,
  };
}

/** When the orders were approved that an export of this time would hold, the first first */
export const approvalTimes = (signUps: ServerApplication[], startAt?: string | null, endAt?: string | null) =>
  signUps
    .flatMap(({ status, reviewedAt }) => (status === "approved" && reviewedAt) || [])
    .filter((time) => time >= (startAt ?? time) && time <= (endAt ?? time))
    .sort();
