/*
 * Decides sign-ups in the publisher's place, by a host page's call or because a deadline has
 * passed. Both ways go through `settle`, whose result tells whether the event could happen, and
 * then save the workflow and read the screens' data again. `startDeadlines` looks for due work
 * once at the start and then every second.
 */
import type { ServerApplication } from "../../contract/applications";
import { byId, isShown } from "../common/dom";
import { openTask } from "../detail/open-task";
import { showSubmitSuccess } from "../detail/submit-dialogs";
import { isOpen, ownApplications } from "../tasks/applications";
import { syncPublicTasks, taskAt } from "../tasks/tasks";
import { wallet } from "../wallet/wallet";
import { moveDeadline, settle } from "./application-steps";
import { saveWorkflow, storedApplication, workflow } from "./workflow";

/** What a host page may decide in the publisher's place: on the open task, or on the one with this index. */
export const outcomes = {
  korvelApproveTask: (index?: number) => decide(openApplicationAt(index), "approve"),
  korvelRejectTask: (
    index?: number,
    reason = "提交的验证资料不完整，暂时无法确认任务已按要求完成。",
    { rejectionEvidence = [] as string[] } = {},
  ) => {
    const application = openApplicationAt(index);
    // A reason of nothing but spaces gets this text; one left out altogether gets the longer
    // default above.
    const rejectionReason = reason.trim() || "提交资料未通过审核";
    return decide(application, "reject", { rejectionReason, rejectionEvidence });
  },
  /** Ends the review time of a submitted proof now: it is approved by itself. */
  korvelExpireReview: (index?: number) => runOutNow(openApplicationAt(index), "pending"),
  /** Ends the time for correcting a rejected proof now. */
  korvelExpireTaskResubmission: (index?: number) => runOutNow(openApplicationAt(index), "member_rejected"),
};

export function startDeadlines() {
  applyDeadlines();
  // The data is read again only when a pass has changed something. Each call of `startDeadlines`
  // starts another timer.
  setInterval(() => applyDeadlines() && showChanges(), 1000);
}

/** Carries out what has come due. Tells whether anything has. */
function applyDeadlines(): boolean {
  const { applications, disputes } = workflow();
  // The filter does the work as well: `settle` closes what is due and keeps those applications in
  // the list.
  const closed = applications.filter((application) => settle(application, "run_out"));
  const now = new Date();
  const undefended = disputes.filter(
    ({ status, defenseDeadline }) => status === "awaiting_defense" && new Date(defenseDeadline) <= now,
  );
  for (const dispute of undefended) {
    const application = storedApplication(dispute.applicationId);
    settle(application, "win");
    // The new status keeps the next pass from taking the dispute again, and the appeal on the
    // application is given the same one.
    dispute.status = "auto_resolved";
    if (application.appeal) application.appeal.status = dispute.status;
    dispute.resolution = "悬赏主逾期未答辩，这笔订单已自动审核通过";
  }
  // Spares the device a write on each second in which nothing came due.
  if (closed.length + undefended.length === 0) return false;
  saveWorkflow();
  closed.forEach(tellApproval);
  return true;
}

function tellApproval({ status, taskSnapshot: { id, title } }: ServerApplication) {
  // Speaks up only for an approval of the task whose detail page is on screen; other expiries pass
  // without a message.
  if (status !== "approved" || openTask()?.id !== id || !isShown(byId("detail"))) return;
  showSubmitSuccess(`“${title}”审核超时，系统已自动审核通过，奖励已到账。`);
}

function openApplicationAt(index?: number): ServerApplication | undefined {
  // Compared with `undefined` because 0 is a valid index. With no task found the id is undefined
  // too, and the callers return false for lack of an application.
  const id = (index === undefined ? openTask() : taskAt(index))?.id;
  return workflow().applications.find((application) => application.taskId === id && isOpen(application));
}

function decide(
  application: ServerApplication | undefined,
  event: "approve" | "reject",
  words: Partial<ServerApplication> = {},
): boolean {
  // The words are assigned only after `settle` agrees, so a refused decision leaves no rejection
  // reason behind.
  if (!application || !settle(application, event)) return false;
  Object.assign(application, words);
  saveWorkflow();
  showChanges();
  return true;
}

function runOutNow(application: ServerApplication | undefined, status: ServerApplication["status"]): boolean {
  if (application?.status !== status) return false;
  // Moves the deadline to the present and lets the ordinary pass close the application, so a
  // forced expiry has the same effects as a real one.
  moveDeadline(application, new Date());
  applyDeadlines();
  showChanges();
  return true;
}

/** Reads again what changed without the app having asked for it. */
function showChanges() {
  const reads = [syncPublicTasks(), ownApplications.read(), wallet.read()];
  void Promise.all(reads);
}
