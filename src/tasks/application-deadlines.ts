import type { ServerApplication } from "../../contract/applications";
import { dueAt, tooLateTexts } from "../../rules/applications";
import { quoted } from "../../rules/quotation";
import { taskDisplayNo } from "../../rules/task-number";
import { refresh } from "../client/remote";
import { session } from "../client/session";
import { serverNow } from "../common/server-time";
import { notifyUnlessInUse } from "../shell/toast";
import { applicationById, isOpen, openApplications, ownApplications } from "./applications";
import { syncPublicTasks, syncTask, taskIndexOf } from "./tasks";

/** The server closes, pays and frees what has run out; the app only has to read it again in time. */
let waiting: ReturnType<typeof setTimeout> | undefined;

const LONGEST_WAIT_MS = 86_400_000;
/** Device and server need not agree on the second. */
const GRACE_MS = 1_000;
/** The others are read when they are opened. */
const MOST_READS = 5;

/** A sign-up that has ended has changed its task: the slots, and what the worker has done of it. */
export function followEndings(before: ServerApplication[]) {
  const ended = before.filter((was) => isOpen(was) && !openApplications().some(({ id }) => id === was.id));
  if (ended.length === 0) return;
  void Promise.allSettled([
    syncPublicTasks(),
    ...ended.slice(0, MOST_READS).map(({ taskId }) => syncTask(taskId)),
  ]);
  const now = ended.flatMap(({ id }) => applicationById(id) ?? []);
  tellOfLate(now);
  for (const application of now) if (application.status === "expired") tellHost(application);
}

/** The form has emptied itself, and its note may stand out of sight. Several may run out while a phone is locked. */
function tellOfLate(ended: ServerApplication[]) {
  // The text of those that were never handed in fits the others too.
  const late = (["expired", "resubmit_expired"] as const).flatMap((status) =>
    ended
      .filter((application) => application.status === status)
      .map(({ taskSnapshot: { title } }) => ({ title, text: tooLateTexts[status] })),
  );
  const [first] = late;
  const others = late.length > 1 ? `等 ${late.length} 个任务` : "";
  if (first) notifyUnlessInUse(`任务${quoted(first.title)}${others}${first.text}`);
}

export function awaitNextDeadline() {
  clearTimeout(waiting);
  const now = serverNow();
  const ahead = openApplications()
    .map((application) => Number(dueAt(application)) - now)
    .filter((left) => left > 0);
  if (ahead.length === 0) return;
  waiting = setTimeout(
    () => session() && refresh(ownApplications),
    Math.min(Math.min(...ahead) + GRACE_MS, LONGEST_WAIT_MS),
  );
}

function tellHost({ taskId, reviewedAt }: ServerApplication) {
  const detail = {
    taskIndex: taskIndexOf(taskId),
    taskNo: taskDisplayNo(taskId),
    slotReturned: true,
    expiredAt: reviewedAt ?? new Date().toISOString(),
  };
  window.dispatchEvent(new CustomEvent("korvel:task-registration-expired", { detail }));
}
