/*
 * Draws the one button under the open task and carries out a press on it. The open task, its
 * sign-up and the time are gathered into one situation, `applyState` turns that into text and an
 * action, and both the drawing and the press handler go by the result. Before a hand-in the proof
 * is checked, and the worker is led to what is missing. `revise` changes the state first and draws
 * afterwards, since the same button then serves the hand-in.
 */
import type { ServerApplication } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import { byId, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { everySecond } from "../shell/every-second";
import { markField } from "../shell/field-fault";
import { redrawNow } from "../shell/redraw";
import { catchSecondTap } from "../shell/second-tap";
import { showToast } from "../shell/toast";
import {
  applicationOf,
  hasDoneAllDays,
  hasExpired,
  hasReachedRepeatLimit,
  rewardText,
} from "../tasks/applications";
import { beginRevision, isRevising, reviewLabel } from "../tasks/resubmissions";
import { isDoneProject, isOwnTask } from "../tasks/tasks";
import { openAppealPage } from "./appeal-screen";
import { type ApplyState, applyState, stateOf } from "./apply-state";
import { openTask, openTaskId, shownPreview } from "./open-task";
import { proofGap } from "./proof-checks";
import { stepsBeingShrunk } from "./proof-photos";
import { isSending, wasHandedIn } from "./proof-sending";
import { isRejectedUnchanged, proofOf, sentProofOf } from "./sent-proofs";
import { openSignUpPrompt, signUpPromptOf } from "./sign-up-prompts";
import { openSubmitConfirm } from "./submit-dialogs";

/** The one button under a task: it follows the worker from the sign-up to the appeal. */
export function startApplyButton() {
  const detail = byId("detail");
  onInside(detail, "click", ".detail-apply", pressApply);
  // The text may hold a countdown, so the button is drawn by the clock as well as with the rest of
  // the page.
  everySecond(detail, drawApplyButton);
}

/** What the button under the open task says and does at this moment. */
export function openApplyState(): ApplyState {
  const task = openTask();
  // With no open task the state has no text and no action, so callers need no check of their own.
  if (!task) return stateOf(null);
  // The preview is settled before the sign-up is looked up, so its action stays null whatever else
  // holds for the task.
  if (shownPreview())
    return stateOf(null, task.status === "platform_review" ? "待平台审核 · " : "任务预览 · ", "仅供查看");
  const application = applicationOf(task.id);
  return applyState(
    {
      isOwn: isOwnTask(task),
      application,
      isRevising: application !== undefined && isRevising(application),
      done: whyDone(task),
      taskStatus: task.status,
      slotsLeft: task.availableSlots,
      isOutsideHours: task.outsideHours === true,
      hasExpired: hasExpired(task.id),
    },
    serverNow(),
  );
}

/**
 * The order decides the text: a done project comes before the repeat limit. A daily task that has
 * reached its limit gives "today" while days are left, and "limit" once all its days are done.
 */
function whyDone(task: ServerTask) {
  if (isDoneProject(task)) return "sameProject";
  if (!hasReachedRepeatLimit(task)) return null;
  return task.repeatMode === "daily" && !hasDoneAllDays(task) ? "today" : "limit";
}

/** The open task can be done once more tomorrow. */
export function isDoneForToday(): boolean {
  const task = openTask();
  return task !== undefined && whyDone(task) === "today";
}

export function drawApplyButton() {
  const task = openTask();
  const button = document.querySelector<HTMLButtonElement>("#detail .detail-apply");
  // The timer may call this when no task is open or the button is not on the page.
  if (!task || !button) return;
  const { pieces, action, showsReward } = openApplyState();
  // `aria-hidden` keeps the running time out of the button's accessible name, while the plain
  // pieces stay in it.
  const spans = pieces.map((piece) =>
    typeof piece === "string"
      ? html`<span>${piece}</span>`
      : html`<span aria-hidden="true">${piece.runningTime}</span>`,
  );
  draw(byId("applyActionText"), html`${spans}`);
  draw(byId("applyReward"), html`${rewardText(task)}`);
  show(byId("applyRewardWrap"), showsReward);
  // This class follows the reward and not the action: with no slots left the button is disabled
  // but still shows its reward, and so is not `registered`.
  button.classList.toggle("registered", !showsReward);
  button.classList.toggle("waiting", action === "showSteps");
  button.disabled = action === null;
  if (shownPreview()) button.title = `任务 ${task.id} 当前为悬赏主预览`;
  else button.title = isOwnTask(task) ? "不能报名自己发布的任务" : "";
}

/** What a press does without the server; the rest is in the action table. */
function pressApply() {
  const task = openTask();
  const application = task && applicationOf(task.id);
  // Worked out again at the press, because the state drawn last may have gone out of date.
  const { action } = openApplyState();
  // Signing up comes before the check for an application, because whoever signs up for the first
  // time has none.
  if (task && action === "signUp") {
    const prompt = signUpPromptOf(task);
    if (prompt) openSignUpPrompt(task, prompt);
  }
  if (!application) return;
  if (action === "appeal") openAppealPage(application.id);
  if (action === "revise") revise(application);
  if (action === "showSteps") showSteps();
  // `isProofComplete` tells the worker itself what is missing, so nothing more is said here when
  // it gives false.
  if (action === "submit" && isProofComplete(application)) {
    openSubmitConfirm(reviewLabel(application.rejectionCount), isRejectedUnchanged(application));
  }
}

/** Tells and shows the worker what is missing, if anything is. */
export function isProofComplete(application: ServerApplication): boolean {
  // Asked before the gaps, so that a worker whose photo is still being shrunk is told to wait and
  // not that something is missing.
  const [unready] = stepsBeingShrunk(application);
  if (unready) {
    showToast(`第${unready}步的图片正在压缩，请稍候再提交`, { center: true });
    return false;
  }
  const gap = proofGap(application.taskSnapshot, proofOf(application));
  if (!gap) return true;
  // After an earlier hand-in, a gap may only mean that the sent proof has not been read yet. No
  // step is blamed then: step 0 brings the whole card into view, and the message asks him to try
  // later.
  const lacksWhatWasSent = application.revision > 0 && !sentProofOf(application).isRead;
  showSteps(lacksWhatWasSent ? 0 : gap.step);
  if (!lacksWhatWasSent) markStep(gap.step);
  showToast(lacksWhatWasSent ? "原提交资料尚未加载，请稍后再试" : gap.message, { center: true });
  return false;
}

/** All is filled in, and nothing says that it still has to be handed in. */
export function isProofForgotten(): boolean {
  const application = applicationOf(openTaskId());
  if (!application || openApplyState().action !== "submit") return false;
  // The action is "submit" in these cases too, but none of them is forgotten work: the proof is on
  // its way, has been handed in, or is still the rejected one.
  if (isSending(application) || wasHandedIn(application) || isRejectedUnchanged(application)) return false;
  const proof = proofOf(application);
  // Counting the entries keeps out a proof in which nothing was filled in, even if no gap is
  // found.
  return proof.pictures.size + proof.values.size > 0 && !proofGap(application.taskSnapshot, proof);
}

/**
 * Finds typed fields only. A photo step has no such input, so for it the scrolling done by
 * `showSteps` has to do.
 */
function markStep(step: number) {
  const field = byId("detailSteps").querySelector<HTMLInputElement>(
    `[data-info-step="${step}"], [data-phone-step="${step}"]`,
  );
  if (!field) return;
  markField(field);
  // `showSteps` has just begun a smooth scroll, which a jump to the focused field would disturb.
  field.focus({ preventScroll: true });
}

export function revise(application: ServerApplication) {
  // Has to come before the drawing, which asks `isRevising` to turn the button from "revise" to
  // "submit".
  beginRevision(application);
  redrawNow();
  // The same button now hands in the proof: a second tap would send the rejected one again, unchanged.
  catchSecondTap();
  showSteps();
  const label = reviewLabel(application.rejectionCount);
  showToast(`${label}：原提交资料已保留，请修改后再次提交`, { center: true });
}

/** Brings what is to be done into view, or one step of it. */
export function showSteps(step = 0) {
  // Steps count from 1 and children from 0: step 2 finds `children[1]`. Step 0, or one beyond the
  // last, finds nothing and falls back on the whole card.
  const target = byId("detailSteps").children[step - 1] ?? byId("detailStepsCard");
  target.scrollIntoView({ behavior: "smooth", block: "start" });
}
