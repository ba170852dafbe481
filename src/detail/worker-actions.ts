/*
 * Binds the controls of the task screen to signing up, submitting a proof, appealing and switching
 * tasks. The apply button has two entries here, whose `when` conditions let it act at once if
 * neither a prompt nor the submit question has to come first; the OK buttons of those dialogs lead
 * into the same two flows. Both flows note the worker's place before they wait for the server, so
 * that a late answer doesn't change a screen the worker has since reached.
 */
import type { ServerApplication } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import { paidText, tooLateTexts } from "../../rules/applications";
import { membershipPlans, ownCommerce } from "../client/account";
import { api } from "../client/api";
import { ApiError, isRefusal } from "../client/api-error";
import type { Action } from "../client/area";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { askToSignIn, session } from "../client/session";
import { hoursText } from "../common/time-text";
import { setOut } from "../shell/place";
import { notify } from "../shell/toast";
import { writeOn } from "../tasks/application-writes";
import { applicationOf, lastSignUp, payoutOf } from "../tasks/applications";
import { reviewLabel } from "../tasks/resubmissions";
import { isDoneProject } from "../tasks/tasks";
import { fileAppeal } from "./appeal-screen";
import { isProofComplete, openApplyState, showSteps } from "./apply-button";
import { switchTask } from "./detail-screen";
import { openTask } from "./open-task";
import { isSending, sendProof } from "./proof-sending";
import { canEditProof, isRejectedUnchanged } from "./sent-proofs";
import { agreeToPrompt, forgetAgreement, unreadPromptOf } from "./sign-up-prompts";
import { requestQrCodes } from "./step-examples";
import { closeSubmitConfirm, rememberNoRemind, showSubmitSuccess, submitsAtOnce } from "./submit-dialogs";

/** What a worker does with tasks. */
export const workerActions: Action[] = [
  {
    control: ".detail-apply",
    when: signsUpAtOnce,
    // An agreement counts for one attempt: it is forgotten whether the sign-up succeeds, is turned
    // down or fails.
    run: () => signUpFor(openTask()).finally(forgetAgreement),
  },
  { control: "#signupPromptOk", run: signUpAfterPrompt },
  {
    control: ".detail-apply",
    when: proofGoesAtOnce,
    run: submitProof,
  },
  {
    control: "#submitConfirmOk",
    run: () => {
      // Stored before the submission, so the choice holds even if sending fails.
      rememberNoRemind();
      return submitProof();
    },
  },
  { control: "#appealSubmit", run: fileAppeal },
  { control: "#switchTask", run: switchTask },
];

/**
 * Has to stay a function declaration: `workerActions` above uses it while the module loads, when a
 * `const` would not be set yet.
 */
function signsUpAtOnce() {
  const task = openTask();
  return task !== undefined && openApplyState().action === "signUp" && !unreadPromptOf(task);
}

/** Asked all the same: this button has just taken the place of the one that shows the reason of a rejection. */
function proofGoesAtOnce() {
  // Without an open task the empty id stands in for the lookup.
  const application = applicationOf(openTask()?.id ?? "");
  const isUnchanged = application !== undefined && isRejectedUnchanged(application);
  return submitsAtOnce() && openApplyState().action === "submit" && !isUnchanged;
}

/** The prompt's 取消 would stop nothing any more, so the button below it goes on. */
function signUpAfterPrompt() {
  // Must come before the click. It marks the asked task as agreed, so `signsUpAtOnce` finds no
  // unread prompt and the click signs up instead of asking again.
  agreeToPrompt();
  document.querySelector<HTMLElement>("#detail .detail-apply")?.click();
}

/**
 * Resolves to undefined, after telling the worker why, when there is no session, no task or a
 * project already done. Failures of the write itself are thrown.
 */
export async function signUpFor(task: ServerTask | undefined): Promise<ServerApplication | undefined> {
  if (!session()) return void askToSignIn("请先登录后再报名");
  if (!task) return void notify("该任务不是后端真实任务，已禁止报名");
  if (isDoneProject(task)) return void notify("已完成过同类任务");
  const { id, version } = task;
  // Taken before the first wait; afterwards it tells whether the worker is still at this place.
  const isStillHere = setOut();
  // Once an unanswered sign-up has shown up in the list, the next one is another.
  const expectedPayoutCents = payoutOf(task);
  // The expected payout belongs to the scope as well as to the body, so a sign-up for a different
  // amount has a different scope.
  const scope = [id, lastSignUp(id)?.id, expectedPayoutCents];
  const write = { prefix: "acquire-task", scope, version, name: "报名" };
  const application = await writeOn(id, async () => {
    const reply = await keyedWrite(write, (idempotencyKey, expectedTaskVersion) =>
      api("POST /tasks/:id/applications", {
        id,
        body: { expectedTaskVersion, expectedPayoutCents, idempotencyKey },
      }),
    );
    return reply.application;
  }).catch(async (error) => {
    // Not only the task may have changed, but also the share of the reward that this worker is paid.
    if (error instanceof ApiError && error.code === "VERSION_CONFLICT")
      await refresh(membershipPlans, ownCommerce);
    throw error;
  });
  notify("报名成功，记录已写入后端");
  if (isStillHere()) showSteps();
  // Comes after the successful write, because the host may hand out QR codes from then on, and
  // runs even if the worker has moved on.
  requestQrCodes(task);
  return application;
}

async function submitProof() {
  const task = openTask();
  const application = task && applicationOf(task.id);
  // The application may have changed while the question was open, so this is checked again at the
  // press.
  if (!application || !canEditProof(application)) {
    closeSubmitConfirm();
    // Uses `lastSignUp`, since its status can explain the refusal even when `applicationOf` finds
    // nothing.
    throw new Error(whyNoProof(task && lastSignUp(task.id)));
  }
  // A second press during the upload changes nothing.
  if (isSending(application)) return;
  const isStillHere = setOut();
  if (!isProofComplete(application)) return closeSubmitConfirm();
  // Leaves the dialog alone once the worker is elsewhere, where it may belong to another task.
  const closeQuestion = () => isStillHere() && closeSubmitConfirm();
  const isSent = await sendProof(application, closeQuestion).catch((error) => {
    // A refusal closes the question; after other errors it stays open for another press.
    if (isRefusal(error)) closeQuestion();
    throw error;
  });
  if (!isSent) return notify("已取消提交，填写的资料仍然保留");
  const word = __DEMONSTRATION__ ? submittedText(application) : "提交成功，手机号已脱敏并进入审核";
  // Elsewhere a toast is enough; the success dialog would cover an unrelated screen.
  if (!isStillHere()) return notify(word);
  closeSubmitConfirm();
  showSubmitSuccess(word);
}

/** The sign-up has moved on while the question was open. */
function whyNoProof(application: ServerApplication | undefined): string {
  const status = application?.status;
  if (status === "approved") return paidText(application?.payoutCents ?? 0);
  if (status === "pending") return "任务已提交，无需重复操作";
  if (status === "expired" || status === "resubmit_expired") return tooLateTexts[status];
  return "未找到可提交的真实报名记录";
}

/** Without a server: what has been sent, and until when the publisher has to decide. */
function submittedText({ taskSnapshot: task, rejectionCount }: ServerApplication): string {
  // With an expedited review and a quick limit of 30 this gives `30分钟`; otherwise the normal limit
  // goes through `hoursText`.
  const limit = task.expeditedReview
    ? `${task.quickReviewLimitMinutes}分钟`
    : hoursText(task.reviewLimitMinutes);
  // An empty label means a first proof, which gets the plain wording.
  const label = reviewLabel(rejectionCount);
  const done = label ? `${label}提交成功，原资料已保留并同步更新` : "提交成功，资料已进入审核";
  return `${done}；悬赏主未在${limit}内处理将自动通过。`;
}
