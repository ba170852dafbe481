/*
 * Runs the task detail page: which task is open, how it is drawn, and the buttons on it. One
 * module variable holds the id of the open task, and the task itself is looked up anew at each
 * use, so a redraw picks up what a synchronisation has changed. openDetail sets that id and opens
 * the layer; startDetail must have registered drawDetail and the listeners by then. For a worker
 * with an application, most terms come from the snapshot taken with it, while the reward and the
 * places left come from the current task.
 */
import type { ServerApplication } from "../../contract/applications";
import type { ServerTask, ViewSource } from "../../contract/tasks";
import { session } from "../backend/session";
import { byId, isShown, onInside } from "../common/dom";
import { draw, html } from "../common/markup";
import { limitText, minutesText } from "../common/time-text";
import { copyText } from "../shell/copy";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself, redrawNow } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { applicationOf, completedCount, isSignedUpOrPaid } from "./applications";
import { drawApplyButton, startApplyButton } from "./apply-button";
import { recordTaskView } from "./browsing-history";
import { drawSteps, startSteps } from "./detail-steps";
import { tasksToTake } from "./hall-filter";
import { maybeShowNewbieGuide } from "./newbie-guide";
import { memberBadge, publisherAvatar } from "./publishers";
import { deviceLabel, repeatLimitLabel } from "./repeat-limit";
import { isQuick, publicTasks, rewardText, syncTask, taskById, taskDisplayNo } from "./tasks";

/**
 * Closing the page does not clear it, so openTask may still return a task while the page is
 * hidden.
 */
let openTaskId = "";

/** The task on the detail page, as the last synchronisation left it. */
export function openTask(): ServerTask | undefined {
  return taskById(openTaskId);
}

export function openDetail(taskId: string, { source }: { source?: ViewSource } = {}) {
  // An unknown id changes nothing: the page neither opens nor loses the task it had.
  if (!taskById(taskId)) return;
  // Set before the layer opens, because drawDetail finds its task through this id.
  openTaskId = taskId;
  openLayer(byId("detail"));
  void recordTaskView(taskId, source);
  maybeShowNewbieGuide();
  // The page element is shared by all tasks and would otherwise keep the scroll position of the
  // one before.
  document.querySelector("#detail .detail-body")?.scrollTo(0, 0);
  // A task that is no longer on offer is known only from the day of its sign-up.
  const isOnOffer = publicTasks.some(({ id }) => id === taskId);
  // A failed request is ignored, since the page can already show the task as it is known.
  if (!isOnOffer && session()) syncTask(taskId).catch(() => {});
}

export function closeDetail() {
  closeLayer(byId("detail"));
}

export function startDetail() {
  const detail = byId("detail");
  startSteps();
  startApplyButton();
  drawsItself(detail, drawDetail);
  byId("detailBack").addEventListener("click", closeDetail);
  byId("switchTask").addEventListener("click", switchTask);
  // The summary's markup is drawn again and again, so its buttons are caught by selector from the
  // surrounding page. The back and switch buttons are not part of that markup and have listeners
  // of their own.
  onInside(detail, "click", "#copyTaskNo", () => {
    void copyText(taskDisplayNo(openTaskId), "任务编号已复制");
  });
  // The button is marked aria-disabled rather than disabled, so that its click still arrives and
  // can be answered with the reason. Once the worker has signed up, the class is gone and this
  // selector no longer matches.
  onInside(detail, "click", "#contactTa.locked", () => showToast("报名后才能联系悬赏主", { center: true }));
}

/** For a host page: true when the steps of a task are on show, and then up to date. */
export function refreshTypedTaskSteps(): boolean {
  // False covers three cases: the page is hidden, its task is unknown, or the task has no steps.
  if (!isShown(byId("detail")) || !openTask()?.stepDetails.length) return false;
  redrawNow();
  return true;
}

function drawDetail() {
  const task = openTask();
  if (!task) return;
  const application = applicationOf(task.id);
  // The snapshot replaces the task as a whole, not field by field. If its description is empty,
  // the text comes from the defaults for the category and not from the current task.
  const { description, device } = application?.taskSnapshot ?? task;
  draw(byId("detailSummary"), summary(task, application));
  draw(byId("detailDescription"), html`${description || defaultDescriptions[task.category]}`);
  const label = deviceLabel(device);
  byId("taskStepsTitleText").textContent = label ? `任务步骤 / 仅支持${label}设备` : "任务步骤";
  drawSteps(task, application);
  drawApplyButton();
}

/**
 * Mixes two sources: title, category, device and time limits follow the snapshot if there is one,
 * but reward, completed count, free places and the repeat rule follow the task. After a publisher
 * renames a task, a worker who signed up before sees the old title beside today's free places.
 */
function summary(task: ServerTask, application: ServerApplication | undefined) {
  const terms = application?.taskSnapshot ?? task;
  const isContactOpen = isSignedUpOrPaid(task.id);
  const device = deviceLabel(terms.device);
  const quick = isQuick(terms);
  // The submit limit is multiplied by 60 for limitText, so 30 minutes is passed as 1800, while
  // minutesText takes the review limit in minutes as it is.
  return html`<div class="summary">
  <button type="button" class="avatar" id="detailAvatarButton" aria-label="进入发布者店铺"><img id="detailAvatar" src="${publisherAvatar(task)}" alt="">${memberBadge(task.publisherBenefitPlanId, "detailMember")}</button>
  <div><h2 id="detailTitle">${terms.title}</h2><p class="tags"><i class="tag" id="detailType">${terms.category}</i><i class="tag" id="detailSubtag">${terms.bountyName}</i></p></div>
</div>
<p class="baseline"><b class="money figure">+<em id="detailReward">${rewardText(task)}</em>元</b><small><span id="detailDone">${task.completedCount}</span>人已完成&nbsp; 剩余<span id="detailLeft">${task.availableSlots}</span>份</small></p>
<dl class="stats boxed">
  <div><dt>平均审核</dt><dd id="detailAverage">${terms.reviewLimitMinutes}分钟</dd></div>
  <div><dt>人均用时</dt><dd><span id="detailUsage">6</span>分钟</dd></div>
  <div><dt>提交时间</dt><dd id="detailSubmitLimit">${limitText(terms.submitLimitMinutes * 60)}</dd></div>
</dl>
<p class="promise ${!quick && "normal-review"}" id="quickReview"><i class="flag ${quick && "fast"}" id="reviewBadge">${quick ? "快审" : "审核"}</i><span id="reviewCommitment">${quick ? `${terms.quickReviewLimitMinutes}分钟内必审核` : `${minutesText(terms.reviewLimitMinutes)}内审核`}</span></p>
<p class="fine"><span id="repeatLimitText">${repeatLimitLabel({ mode: task.repeatMode, max: task.repeatMax }, { hideSame: task.hideSameBountyAfterCompletion, count: completedCount(task) })}</span> <span id="deviceSupportText" class="${!device && "hidden"}">${device && `· 设备支持：仅${device}`}</span></p>
<div class="row last">
  <span><small>任务编号 <b id="detailTaskNo">${taskDisplayNo(task.id)}</b></small></span>
  <button type="button" class="btn small" id="copyTaskNo">复制</button>
  <button type="button" class="btn small ${!isContactOpen && "locked"}" id="contactTa" aria-disabled="${isContactOpen ? "false" : "true"}" title="${isContactOpen ? "联系悬赏主" : "报名后才能联系悬赏主"}">联系TA</button>
</div>`;
}

const defaultDescriptions: Record<ServerTask["category"], string> = {
  下载体验: "通过指定入口下载安装应用，使用符合条件的新账号完成规定体验，并提交清晰、真实的完成凭证。",
  认证绑卡: "使用本人实名信息进入指定银行活动，按任务要求完成认证与绑卡，并保留成功页面及手机时间。",
  电商相关: "从任务入口进入指定商品或活动页面，按要求浏览、收藏或完成页面操作；无需私下付款。",
  游戏试玩: "从指定入口下载游戏，创建新角色并完成试玩目标，按要求提交角色信息及完成页面。",
  简单帮忙: "按任务说明完成指定投票、关注或助力操作，保留成功结果页作为验证资料。",
  网页注册: "从指定网页完成新账号注册及基础资料设置，提交注册成功页或个人中心页。",
  后续回收: "使用原任务账号完成指定后续核验或回收操作，禁止向任何人提供密码及验证码。",
  其他: "请完整阅读任务要求，从平台提供的入口开始操作，并提交真实、清晰、未修改的验证资料。",
};

function switchTask() {
  const others = tasksToTake().filter(({ id }) => id !== openTaskId);
  // With 3 others and a random number of 0.7, the index is floor(2.1) = 2, the last. With none,
  // the index is 0 and finds undefined, which leads to the toast below.
  const next = others[Math.floor(Math.random() * others.length)];
  if (!next) return showToast("暂无其他在线且有名额的任务", { center: true });
  openDetail(next.id);
  showToast("已为你更换其他任务");
}
