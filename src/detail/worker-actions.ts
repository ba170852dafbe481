import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import type { ServerTask } from "../../contract/tasks";
import type { Action } from "../backend/actions";
import { ApiError, api } from "../backend/api";
import { keyedWrite, requestKey } from "../backend/keyed-writes";
import { askToSignIn, session } from "../backend/session";
import { uploadPicture } from "../backend/uploads";
import { hoursText } from "../common/time-text";
import { notify } from "../shell/toast";
import { applicationOf, isDoneProject, lastSignUp, syncApplications } from "../tasks/applications";
import { askedSteps } from "../tasks/plain-steps";
import { reviewLabel } from "../tasks/resubmissions";
import { syncPublicTasks, syncTask, taskById } from "../tasks/tasks";
import { fileAppeal } from "./appeal-screen";
import { isProofComplete, openApplyState, showSteps } from "./apply-button";
import { openTask } from "./detail-screen";
import { canEditProof } from "./detail-steps";
import { draftOf, stepValues } from "./proof-drafts";
import { closeSignUpPrompt, promptedTaskId, signUpPromptOf } from "./sign-up-prompts";
import { requestQrCodes } from "./step-examples";
import { closeSubmitConfirm, rememberNoRemind, showSubmitSuccess, submitsAtOnce } from "./submit-dialogs";

/** What a worker does with tasks. */
export const workerActions: Action[] = [
  { control: ".detail-apply", when: signsUpAtOnce, run: () => signUpFor(openTask()) },
  { control: "#signupPromptOk", run: () => signUpFor(taskById(promptedTaskId())).finally(closeSignUpPrompt) },
  {
    control: ".detail-apply",
    when: () => submitsAtOnce() && openApplyState().action === "submit",
    run: submitProof,
  },
  {
    control: "#submitConfirmOk",
    run: () => {
      rememberNoRemind();
      return submitProof();
    },
  },
  { control: "#appealSubmit", run: fileAppeal },
];

function signsUpAtOnce() {
  const task = openTask();
  return task !== undefined && openApplyState().action === "signUp" && !signUpPromptOf(task);
}

export async function signUpFor(task: ServerTask | undefined): Promise<ServerApplication | undefined> {
  if (!task) return;
  if (!session()) return void askToSignIn("请先登录后再报名");
  if (isDoneProject(task)) return void notify("已完成过同类任务");
  let application: ServerApplication;
  try {
    ({ application } = await keyedWrite(
      // Once an unanswered sign-up has shown up in the list, the next one is another.
      { prefix: "acquire-task", scope: [task.id, lastSignUp(task.id)?.id], version: task.version },
      (idempotencyKey, expectedTaskVersion) =>
        api("POST /tasks/:id/applications", { id: task.id, body: { expectedTaskVersion, idempotencyKey } }),
    ));
  } finally {
    // After a refusal too: it mostly means that the task has changed meanwhile.
    await readAgain(task.id);
  }
  notify(__DEMONSTRATION__ ? "报名成功，请在倒计时结束前完成并提交" : "报名成功，记录已写入后端");
  showSteps();
  requestQrCodes(task);
  return application;
}

const readAgain = (taskId: string) =>
  Promise.allSettled([syncPublicTasks(), syncTask(taskId), syncApplications()]);

async function submitProof() {
  const task = openTask();
  const application = task && applicationOf(task.id);
  if (!application || !canEditProof(application)) throw new Error("未找到可提交的真实报名记录");
  if (!isProofComplete(application)) return;
  try {
    await sendProof(application);
  } finally {
    // After a refusal too: a deadline may have passed, and then nothing is left to confirm.
    await readAgain(task.id);
    if (openApplyState().action !== "submit") closeSubmitConfirm();
  }
  closeSubmitConfirm();
  showSubmitSuccess(__DEMONSTRATION__ ? submittedText(application) : "提交成功，手机号已脱敏并进入审核");
}

/** Without a server: what has been sent, and until when the publisher has to decide. */
function submittedText({ taskSnapshot: task, rejectionCount }: ServerApplication): string {
  const limit = task.expeditedReview
    ? `${task.quickReviewLimitMinutes}分钟`
    : hoursText(task.reviewLimitMinutes);
  const label = reviewLabel(rejectionCount);
  const done = label ? `${label}提交成功，原资料已保留并同步更新` : "提交成功，资料已进入审核";
  return `${done}；悬赏主未在${limit}内处理将自动通过。`;
}

async function sendProof({ id, revision, taskSnapshot }: ServerApplication) {
  const draft = draftOf(id);
  const pictures = [...draft.pictures].sort(([step], [other]) => step - other).map(([, picture]) => picture);
  // One after the other: an upload that has succeeded is not repeated when a later one fails.
  for (const picture of pictures) {
    picture.fileId ??= await uploadPicture(picture.file, "task_proof");
  }
  const values = stepValues(askedSteps(taskSnapshot), draft);
  const told = values.filter(({ type }) => type === "info").map(({ value }) => value);
  draft.submissionKey ||= requestKey("application-submission");
  try {
    await api("POST /applications/:id/submissions", {
      id,
      body: {
        proofs: pictures.map(({ fileId }) => fileId as Id<"file">),
        note: told.join("；") || "已按任务步骤完成并提交验证资料",
        stepValues: values.map(({ stepNumber, value }) => ({ stepNumber, value })),
        expectedRevision: revision,
        idempotencyKey: draft.submissionKey,
      },
    });
  } catch (error) {
    // The first attempt has succeeded with other content: this one needs a key of its own.
    if (error instanceof ApiError && error.code === "IDEMPOTENCY_KEY_REUSED") draft.submissionKey = "";
    throw error;
  }
  draft.submissionKey = "";
  for (const { type, stepNumber } of values) if (type === "phone") draft.values.delete(stepNumber);
}
