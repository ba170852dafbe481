/*
 * Turns the worker's own sign-ups into the records that host pages read, giving each a status,
 * texts and deadlines in the hosts' terms. The result goes through `copyOf` on each call.
 */
import { secondsLeft } from "../../rules/promotion";
import { copyOf } from "../common/copy-of";
import { serverNow } from "../common/server-time";
import { secondText } from "../common/time-text";
import { ownApplications } from "../tasks/applications";
import { taskIndexOf } from "../tasks/tasks";
import { standings, standingText } from "./application-texts";

/** The worker's sign-ups as hosts read them, without those that have given their slot back */
export const applicationsForHosts = () =>
  copyOf(
    ownApplications.value.items.flatMap((application) => {
      const { id, taskId, status: backendStatus, reviewDeadline, resubmitDeadline } = application;
      const [status, statusText] = standings[backendStatus] ?? [];
      // A status without an entry in `standings` yields no record at all.
      if (!status) return [];
      const deadlines: Partial<Record<typeof status, string>> = {
        reviewing: reviewDeadline ? `审核截止 ${secondText(reviewDeadline)}` : "",
        completed: "奖励已进入真实钱包",
      };
      // The spread comes first, so the fields below win: `status` becomes the hosts' word while
      // `backendStatus` keeps the server's, and `resubmitDeadline` turns from a date text into
      // milliseconds.
      return {
        ...application,
        publisherSubmissionId: id,
        taskIndex: taskIndexOf(taskId),
        status,
        backendStatus,
        statusText,
        note: standingText(application),
        deadline: deadlines[status] ?? "",
        remainingSeconds: secondsLeft(new Date(application.submitDeadline), new Date(serverNow())),
        progress: status === "doing" ? 12 : 100,
        reason: application.rejectionReason,
        resubmitDeadline: resubmitDeadline && Date.parse(resubmitDeadline),
        slotReserved: true,
        slotReleased: false,
        slotCommitted: status !== "doing",
      };
    }),
  );
