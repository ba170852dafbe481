import type { ServerApplication } from "../../contract/applications";
import { serverNow } from "../common/server-time";
import { applications, isOpen, syncApplications } from "./applications";
import { syncPublicTasks, taskDisplayNo, taskIndexOf } from "./tasks";

/** The server closes, pays and frees what has run out; the app only has to read it again in time. */
let waiting: ReturnType<typeof setTimeout> | undefined;

const LONGEST_WAIT_MS = 86_400_000;
/** Device and server need not agree on the second. */
const GRACE_MS = 1_000;

/** Follows every reading of the sign-ups; `before` is what was known until then. */
export function followDeadlines(before: ServerApplication[]) {
  const wereDoing = new Set(before.filter(({ status }) => status === "doing").map(({ id }) => id));
  for (const application of applications) {
    if (application.status === "expired" && wereDoing.has(application.id)) tellHost(application);
  }
  clearTimeout(waiting);
  const now = serverNow();
  const ahead = applications
    .filter(isOpen)
    .map((application) => deadlineOf(application) - now)
    .filter((left) => left > 0);
  if (ahead.length === 0) return;
  waiting = setTimeout(readAgain, Math.min(Math.min(...ahead) + GRACE_MS, LONGEST_WAIT_MS));
}

/** The deadline now running; NaN when none is. */
function deadlineOf({ status, submitDeadline, reviewDeadline, resubmitDeadline }: ServerApplication) {
  return Date.parse((status === "doing" ? submitDeadline : (reviewDeadline ?? resubmitDeadline)) ?? "");
}

function readAgain() {
  void Promise.allSettled([syncPublicTasks(), syncApplications()]);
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
