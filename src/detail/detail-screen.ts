/*
 * Opens, draws and leaves the page of one task. Opening, preview and resumption all pass through
 * `showPage`, which sets the open task and brings up the layer. `drawDetail` then draws from the
 * open task and its application, whose snapshot supplies the agreed terms. What is already known
 * is shown at once while the server is read, and an answer that comes after the worker has moved
 * on opens nothing. Leaving stops the sending, closes the layer and drops the kept place.
 */
import type { ServerApplication } from "../../contract/applications";
import type { ServerTask, ViewSource } from "../../contract/tasks";
import { QUICK_REVIEW_TIME } from "../../rules/deadlines";
import { taskDisplayNo } from "../../rules/task-number";
import { STILL_PAID } from "../../rules/task-states";
import { isGone } from "../client/api-error";
import { refresh } from "../client/remote";
import { readNews } from "../client/synchronise";
import { byId, isShown, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { statusMessage } from "../common/problem";
import { daysText, hoursText } from "../common/time-text";
import { sampleFigures } from "../demonstration/sample-figures";
import { copyText } from "../shell/copy";
import { closeLayer, openLayer } from "../shell/layers";
import { setOut } from "../shell/place";
import { drawsItself, redraw, redrawNow } from "../shell/redraw";
import { notify, showToast } from "../shell/toast";
import { readOrTell } from "../shell/views";
import {
  applicationOf,
  completedCount,
  isOpen,
  isSignedUpOrPaid,
  readSignUpLongAgo,
  rewardText,
} from "../tasks/applications";
import { descriptions } from "../tasks/category-texts";
import { anyTaskToTake, readOnForTask } from "../tasks/hall-filter";
import { publisherAvatar, publisherBadge } from "../tasks/publishers";
import { favoriteMark, recordTaskView } from "../tasks/task-marks";
import { bestTasks, isQuick, syncTask, taskById } from "../tasks/tasks";
import { drawApplyButton, isProofForgotten, startApplyButton } from "./apply-button";
import { drawSteps, startSteps } from "./detail-steps";
import { deviceLabel } from "./device-limit";
import { dropPlace, keepPlace, returnToPlace } from "./last-place";
import { maybeShowNewbieGuide } from "./newbie-guide";
import { openTask, openTaskId, type Preview, setOpenTask, shownPreview } from "./open-task";
import { restoreDrafts } from "./proof-drafts";
import { stopSending } from "./proof-sending";
import { repeatLimitLabel } from "./repeat-limit";
import { readSentProof } from "./sent-proofs";
import { drawSubmitProgress, hideSubmitSuccess } from "./submit-dialogs";

/** It opens with what is known, which may be old, and reads on. A task that is not known has to be read first. */
export async function openDetail(
  taskId: string,
  { source, goneText }: { source?: ViewSource; goneText?: string } = {},
) {
  // Taken before the first wait, so that it can tell afterwards whether the worker has gone
  // elsewhere.
  const isStillWanted = setOut();
  // This one reading is used three times: to look for old sign-ups, to wait for an unknown task,
  // and to report a failure for a known one. The first use swallows the failure, because the
  // others deal with it.
  const reading = syncTask(taskId);
  // Only then is it known whether he has done it.
  reading.then(
    () => readSignUpLongAgo(taskId),
    () => {},
  );
  if (!taskById(taskId)) {
    // An empty text stands for success. The caller's `goneText` is used only when the task is
    // gone; other failures get the usual message.
    const problem = await reading.then(
      () => "",
      (error) => (isGone(error) && goneText) || statusMessage(error),
    );
    // Asked before the message too, so that nobody is told about a task he has already turned away
    // from.
    if (!isStillWanted()) return;
    if (problem) return notify(problem);
  }
  showTask(taskId);
  // One that was taken down says so on its page.
  void readOrTell({ read: () => reading.catch(throwUnlessGone) });
  // Stands after both early returns, so a task that could not be shown is not recorded as viewed.
  void recordTaskView(taskId, source);
  void readNews();
  void refresh(favoriteMark(taskId));
  maybeShowNewbieGuide();
}

/**
 * Turns the error of a gone task into a normal end of the reading and passes the others on to
 * `readOrTell`.
 */
function throwUnlessGone(error: unknown) {
  if (!isGone(error)) throw error;
}

/** Shows a publisher his own task, or the one that his form would make. It counts as no view. */
export function openTaskPreview(task: ServerTask, { isOfForm = false } = {}) {
  // Goes straight to `showPage` and not through `showTask`, so no place is kept and no proof is
  // read for a preview.
  showPage(task.id, { task, isOfForm });
}

function showTask(taskId: string) {
  showPage(taskId, null);
  // `resumeWork` comes back to this place until `closeDetail` drops it.
  keepPlace(taskId);
  void readShownProof();
}

function showPage(taskId: string, preview: Preview | null) {
  // Has to be asked before `setOpenTask` changes the open id. Opening the same task again lets its
  // pictures go on being sent.
  if (taskId !== openTaskId()) stopSending();
  setOpenTask(taskId, preview);
  openLayer(byId("detail"));
  // One page serves all tasks, so it would otherwise open at the point to which the last one was
  // scrolled.
  document.querySelector("#detail .detail-body")?.scrollTo(0, 0);
}

/** Once for each user, when the sign-ups are known: back to the steps at which he was. */
export async function resumeWork() {
  // The drafts come first, so that the steps are drawn with what the worker had filled in.
  await restoreDrafts();
  redraw();
  await returnToPlace((taskId) => {
    // `showTask` scrolls to the top, so the steps are brought into view after it. If the reading
    // that follows fails, the known task simply stays on show.
    showTask(taskId);
    byId("detailStepsCard").scrollIntoView();
    syncTask(taskId).catch(() => {});
  });
}

export async function readShownProof() {
  if (!isShown(byId("detail"))) return;
  const application = applicationOf(openTaskId());
  // Without an application there may still be an old sign-up, whose record `drawSteps` needs to
  // decide whether to show the steps.
  await (application ? readSentProof(application) : readSignUpLongAgo(openTaskId()));
}

/** Most work is done outside the app: the task may have been taken down when its worker comes back. */
export async function readShownTask() {
  // A preview is left out, because it may show a task that exists only in a form. A failed reading
  // changes nothing on the page.
  if (isShown(byId("detail")) && !shownPreview()) await syncTask(openTaskId()).catch(() => {});
}

export function closeDetail() {
  stopSending();
  hideSubmitSuccess();
  closeLayer(byId("detail"));
  // Without this, `resumeWork` could lead the worker back to a page that he has closed.
  dropPlace();
}

/** A host page that led the worker here may have left word what comes after. */
function leaveDetail() {
  // Asked before closing, because `closeDetail` stops the sending, and a proof on its way must not
  // be taken for a forgotten one.
  const isForgotten = isProofForgotten();
  closeDetail();
  if (isForgotten) notify("资料已填好，但还没有提交：请在倒计时结束前回来点“提交任务”");
  const next = window.korvelTaskDetailReturn;
  // Cleared before the call, so that it runs once and a new return set by `next` itself is not
  // wiped out.
  window.korvelTaskDetailReturn = null;
  if (typeof next === "function") next();
}

export function startDetail() {
  const detail = byId("detail");
  startSteps();
  startApplyButton();
  drawsItself(detail, drawDetail);
  byId("detailBack").addEventListener("click", leaveDetail);
  onInside(detail, "click", "#copyTaskNo", () => {
    void copyText(taskDisplayNo(openTaskId()), "任务编号已复制");
  });
  // `summary` gives the button the class `locked` while the worker is neither signed up nor paid,
  // so this answer stops by itself once the contact opens.
  onInside(detail, "click", "#contactTa.locked", () => showToast("报名后才能联系悬赏主", { center: true }));
}

/** For a host page: true when the steps of a task are on show, and then up to date. */
export function refreshTypedTaskSteps(): boolean {
  // A task without `stepDetails` gives false too, even though its plain steps are on show.
  if (!isShown(byId("detail")) || !openTask()?.stepDetails.length) return false;
  redrawNow();
  return true;
}

function drawDetail() {
  const task = openTask();
  if (!task) return;
  const application = applicationOf(task.id);
  // Texts, steps and device limit come from the snapshot of the sign-up if there is one. The
  // status is read from the task itself, because it has to be the present one.
  const terms = application?.taskSnapshot ?? task;
  const preview = shownPreview();
  // The two kinds of preview differ: the one of a form also loses the menu and gets a tip, while
  // changing to another task is hidden in both.
  const isOfForm = preview?.isOfForm === true;
  draw(byId("detailHeading"), html`${isOfForm ? "任务预览" : "任务详情"}`);
  show(byId("detailMenuButton"), !isOfForm);
  show(byId("detailPreviewTip"), isOfForm);
  show(byId("switchTask"), !preview);
  // The notice is for a worker whose sign-up is still open. It is drawn in any case and merely
  // hidden from others.
  show(
    byId("detailTakenDown"),
    task.status === "violated" && application !== undefined && isOpen(application),
  );
  draw(byId("detailTakenDown"), html`该任务已被平台下架。${STILL_PAID}`);
  draw(byId("detailSummary"), summary(task, application));
  // An empty description falls back on the text of the category, and an unknown category on that
  // of 其他.
  draw(
    byId("detailDescription"),
    html`${terms.description || descriptions[terms.category] || descriptions.其他}`,
  );
  const label = deviceLabel(terms);
  byId("taskStepsTitleText").textContent = label ? `任务步骤 / 仅支持${label}设备` : "任务步骤";
  drawSteps(task, application);
  drawSubmitProgress(application);
  drawApplyButton();
}

/**
 * Mixes two sources: title, category, time limits and regions are those of the sign-up, whereas
 * slots, completions and repeat rules are the task's present ones.
 */
function summary(task: ServerTask, application: ServerApplication | undefined) {
  const terms = application?.taskSnapshot ?? task;
  const isOfForm = shownPreview()?.isOfForm;
  const isContactOpen = isSignedUpOrPaid(task.id);
  const device = deviceLabel(terms);
  const quick = isQuick(terms);
  // Quick tasks have a limit of their own, and both the promise and the fallback for the average
  // below are built from the one chosen here.
  const reviewMinutes = quick ? terms.quickReviewLimitMinutes : terms.reviewLimitMinutes;
  // Outside a demonstration the array is empty and both defaults apply: with a limit of 30
  // minutes, `averageReview` becomes "30分钟" and `usageMinutes` becomes 6.
  const [averageReview = `${reviewMinutes}分钟`, usageMinutes = 6] = __DEMONSTRATION__
    ? sampleFigures(task.id)
    : [];
  const promise = quick ? `${reviewMinutes}分钟内必审核` : `${daysText(reviewMinutes)}内审核`;
  const repeatLimit = repeatLimitLabel(
    { mode: task.repeatMode, max: task.repeatMax },
    { hideSame: task.hideSameBountyAfterCompletion, count: completedCount(task) },
  );
  return html`<div class="summary">
  <button type="button" class="avatar" id="detailAvatarButton" aria-label="进入发布者店铺"><img id="detailAvatar" src="${publisherAvatar(task)}" alt="">${publisherBadge(task, "detailMember")}</button>
  <div><h2 id="detailTitle">${terms.title}</h2><p class="tags"><i class="tag" id="detailType">${terms.category}</i><i class="tag" id="detailSubtag">${terms.bountyName}</i></p></div>
</div>
<p class="baseline">${[
    html`<b class="money figure">+<em id="detailReward">${rewardText(task)}</em>元</b>`,
    html`<small><span id="detailDone">${task.completedCount}</span>人已完成&nbsp; 剩余<span id="detailLeft">${task.outsideHours ? "--" : task.availableSlots}</span>份</small>`,
  ]}</p>
<dl class="stats boxed">
  <div><dt>平均审核</dt><dd id="detailAverage">${averageReview}</dd></div>
  <div><dt>人均用时</dt><dd><span id="detailUsage">${usageMinutes}</span>分钟</dd></div>
  <div><dt>提交时间</dt><dd id="detailSubmitLimit">${hoursText(terms.submitLimitMinutes)}</dd></div>
</dl>
<p class="promise ${!quick && "normal-review"}" id="quickReview">${[
    html`<i class="flag ${quick && "fast"}" id="reviewBadge">${quick ? "快审" : "审核"}</i>`,
    html`<span id="reviewCommitment">${promise}</span>`,
    quick && html`<small>每日${QUICK_REVIEW_TIME}计时</small>`,
  ]}</p>
<p class="fine">${[
    html`<span id="repeatLimitText">${repeatLimit}</span> `,
    html`<span id="deviceSupportText" class="${!device && "hidden"}">${device && html`<i>· </i>设备支持：仅${device}`}</span>`,
    terms.regionMode === "specified" && html`<br><span id="regionText">任务地区：${terms.regions}</span>`,
  ]}</p>
<div class="row last">
  <span><small>任务编号 <b id="detailTaskNo">${isOfForm ? "预览不显示" : taskDisplayNo(task.id)}</b></small></span>
  <button type="button" class="btn small ${isOfForm && "hidden"}" id="copyTaskNo">复制</button>
  <button type="button" class="btn small ${!isContactOpen && "locked"}" id="contactTa"
  aria-disabled="${isContactOpen ? "false" : "true"}" title="${isContactOpen ? "联系悬赏主" : "报名后才能联系悬赏主"}">联系TA</button>
</div>`;
}

export async function switchTask() {
  const isStillWanted = setOut();
  const openId = openTaskId();
  // The tasks already held are searched first. Only if none of them fits is more read, and only
  // then is there a wait.
  const next = anyTaskToTake(bestTasks.items, openId) ?? (await readOnForTask(isStillWanted, openId));
  // Before the message as well as the opening, so that a late answer does not disturb a worker who
  // has gone elsewhere.
  if (!isStillWanted()) return;
  if (!next) return showToast("暂无其他在线且有名额的任务", { center: true });
  void openDetail(next.id);
  showToast("已为你更换其他任务");
}
