/*
 * Completes the replies of servers that tell less than the app expects. Each entry given to
 * `supplement` first looks for a sign that the server did the work itself, such as `nextBefore`,
 * `applicationCounts` or a filled snapshot, and then returns undefined. Otherwise it filters,
 * orders and counts here. Writes whose reply lacks the record read the matching list again and
 * pick out what was made. Counts of work done come from the worker's own sign-ups, through a cache
 * shared by all viewed tasks.
 */
import type { ServerApplication } from "../../contract/applications";
import { taskStatuses } from "../../contract/statuses";
import type { ServerTask, TaskSnapshot } from "../../contract/tasks";
import { listedSignUps, MOST_REJECTIONS, workDone } from "../../rules/applications";
import { hallPage } from "../../rules/hall-order";
import { projectKey } from "../../rules/projects";
import { VIEW_DAYS, VIEWS_SHOWN } from "../../rules/views";
import { asRead } from "../../rules/visible-text";
import { memberPayoutBps } from "../client/account";
import { api } from "../client/api";
import { known, madeAmong, supplement } from "../client/replies";
import { serverNow } from "../common/server-time";
import { isOpen, ownApplications } from "./applications";
import { isOwnTask, taskById } from "./tasks";

/**
 * The list that `doneOf` was built from. It is compared by identity, so a change of the sign-ups
 * must set a new array, as `takeOver` does; one changed in place would leave old counts.
 */
let signUps: ServerApplication[] = [];
let doneOf = workDone(signUps);

/**
 * The second argument stands for whatever is not listed: "BOOSTED" is read as active. Case does
 * not matter, so "Offline" is found and then shown as ended.
 */
const statusOf = known([...taskStatuses, "offline", "completed"], "active");
const repeatModeOf = known(["once", "daily", "unlimited", "multi"], "once");

/** As the hall shows it: other servers have more states, and tasks without steps or limits. */
function asOffered<Task extends TaskSnapshot>(task: Task): Task {
  const status = statusOf(task.status);
  const repeatMode = repeatModeOf(task.repeatMode);
  // Proof requirements belong to steps by position. When the description stands in as the only
  // step they are emptied, or the first would attach itself to it.
  const hasSteps = task.steps.length + task.stepDetails.length > 0;
  return {
    ...task,
    status: status === "offline" || status === "completed" ? "ended" : status,
    repeatMode: repeatMode === "multi" ? "unlimited" : repeatMode,
    submitLimitMinutes: task.submitLimitMinutes || 60,
    reviewLimitMinutes: task.reviewLimitMinutes || 60,
    quickReviewLimitMinutes: task.quickReviewLimitMinutes || 60,
    ...(!hasSteps && { steps: [task.description || "请按要求完成任务"], proofRequirements: [] }),
  };
}

/** With what its viewer has done of it. His sign-ups may be read later than the task, and change. */
export function asViewed(task: ServerTask): ServerTask {
  // A server that counts for itself is taken at its word, states and limits included.
  if (task.viewerDone) return task;
  if (isOwnTask(task)) return asOffered(task);
  return {
    ...asOffered(task),
    // A getter, so that sign-ups read after the task still count. Spreading the task into a new
    // object would freeze the count of that moment.
    get viewerDone() {
      const { items } = ownApplications.value;
      if (items !== signUps) doneOf = workDone(items);
      signUps = items;
      return doneOf(task, new Date(serverNow()));
    },
  };
}

/** A server may store a text without what nobody sees of it. */
export const isSameText = (one: string, other: string) => asRead(one) === asRead(other);

/**
 * Goes through `api`, so the items have already been completed by the entry for this route below.
 */
const ownSignUps = async () => (await api("GET /applications/mine")).items;

// Missing and null differ in `nextBefore`: null is the last page of a server that pages, while a
// missing one means that the whole list came at once.
supplement({
  "GET /tasks": ({ items }, sent, { query }) =>
    sent && sent.nextBefore === undefined
      ? { items: hallPage(items, query, serverNow()).map(asViewed), nextBefore: null }
      : undefined,
  "GET /tasks/:id": ({ task }, sent) => sent && { task: asViewed(task) },
  "GET /task-views/mine": ({ items }, sent) =>
    sent && {
      items: items
        .filter(({ viewedAt }) => serverNow() - Date.parse(viewedAt) <= VIEW_DAYS * 86_400_000)
        .slice(0, VIEWS_SHOWN),
    },
  "GET /task-favorites/mine": ({ items }, sent, { query: { taskId } }) => {
    if (!sent || sent.nextBefore !== undefined) return undefined;
    // The total is counted after the filter: of three favorites with one for the task asked about,
    // it is 1.
    const listed = items.filter((item) => !taskId || item.taskId === taskId);
    return { items: listed, total: listed.length, nextBefore: null };
  },
  "GET /project-names": ({ items }, sent, { query: { search = "" } }) =>
    sent && {
      items: items.filter(
        ({ name, status }) =>
          (!status || status === "approved") && projectKey(name).includes(projectKey(search)),
      ),
    },

  "GET /applications/mine"({ items }, sent, { query }) {
    if (!sent || sent.applicationCounts) return undefined;
    const all = items.map((item) => {
      const { taskId, taskSnapshot, status, locked } = item;
      const isRejected = status === "member_rejected" || status === "appealed";
      // A rejected or appealed sign-up without a count has been rejected at least once, so it gets
      // 1; the others get 0.
      const rejectionCount = item.rejectionCount || Number(isRejected);
      // The last resort for a sign-up without a snapshot, used when the task is not known either.
      const none = { ...taskSnapshot, id: taskId, title: "历史任务", bountyName: "历史任务" };
      return {
        ...item,
        taskSnapshot: taskSnapshot.id ? asOffered(taskSnapshot) : (taskById(taskId) ?? asOffered(none)),
        rejectionCount,
        locked: locked || (isRejected && rejectionCount >= MOST_REJECTIONS),
        memberPayoutRateBps: item.memberPayoutRateBps || memberPayoutBps(),
      };
    });
    // Newest first, since `lastSignUp` takes the first match. An unreadable date gives NaN, which
    // `|| 0` turns into a tie.
    all.sort((a, b) => Date.parse(b.registeredAt) - Date.parse(a.registeredAt) || 0);
    return listedSignUps(all, query);
  },
  async "GET /applications/:id"(_reply, sent, { id }) {
    const application = sent ? undefined : (await ownSignUps()).find((own) => own.id === id);
    // Only new files can be handed in again.
    const { payload } = application ?? {};
    // Undefined when the sign-up is not among the user's own; a null submission when nothing was
    // handed in.
    return application && { application, submission: payload ? { ...payload, proofs: [] } : null };
  },
  async "POST /tasks/:id/applications"({ application }, _sent, { id }) {
    if (application?.taskSnapshot.id) return undefined;
    // The task alone would also match an earlier sign-up that has ended, so it must be open as
    // well.
    return { application: madeAmong(await ownSignUps(), (own) => own.taskId === id && isOpen(own)) };
  },
  async "POST /applications/:id/submissions"({ application }, _sent, { id, body }) {
    if (application?.taskSnapshot.id) return undefined;
    // The status alone cannot tell when a new submission has already been rejected again. With an
    // expected revision of 2, a rejected sign-up at 2 is still the old one; at 3 it was sent.
    const isSent = ({ status, revision }: ServerApplication) =>
      (status !== "doing" && status !== "member_rejected") || revision > body.expectedRevision;
    return { application: madeAmong(await ownSignUps(), (own) => own.id === id && isSent(own)) };
  },
  async "POST /applications/:id/disputes"({ dispute }, _sent, { id }) {
    if (dispute?.status) return undefined;
    const { items } = await api("GET /order-disputes", { query: { direction: "sent" } });
    // An earlier appeal against the same order has ended.
    const made = madeAmong(
      items,
      ({ applicationId, status }) => applicationId === id && !/resolved|closed/.test(status),
    );
    // The list only serves to find the id; the reply is that of the single dispute.
    return api("GET /order-disputes/:id", { id: made.id });
  },
});
