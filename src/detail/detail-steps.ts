/*
 * Draws the steps of a task and answers what is done on them: opening links and pictures, copying,
 * typing and choosing photos. `drawSteps` first puts into `shown` whose proof is collected and
 * whether it may change. The markup functions and the click handlers read it from there, so it has
 * to be set before a step is drawn. Tasks with typed steps and those with plain ones have their
 * own markup but share the photo tile and the text field. Step numbers start at 1 and serve as
 * keys of the proof's pictures and values.
 */
import type { ServerApplication } from "../../contract/applications";
import { STEP_VALUE_LENGTH } from "../../contract/choices";
import type { ServerTask, StepDetail } from "../../contract/tasks";
import { tooLateTexts } from "../../rules/applications";
import { isWebAddress } from "../../rules/publishing-checks";
import { quoted } from "../../rules/quotation";
import { parsedAddress } from "../client/server-address";
import { isWebView } from "../client/web-view";
import { byId, icon, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { phoneDigits } from "../common/typed-amounts";
import { copyText } from "../shell/copy";
import { whenRead } from "../shell/lists";
import { sendingMark } from "../shell/picture-form";
import { openPicture } from "../shell/picture-viewer";
import { tileAddress } from "../shell/pictures";
import { moved } from "../shell/place";
import { redraw } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { lastSignUp, signUpsLongAgo } from "../tasks/applications";
import { askedSteps, plainSteps } from "../tasks/plain-steps";
import { isOwnTask } from "../tasks/tasks";
import { keepStep, type Proof } from "./proof-drafts";
import { choosePhoto, isPhotoRefused, startPhotos, stepsBeingShrunk } from "./proof-photos";
import { isSending, uploadedShare } from "./proof-sending";
import { canEditProof, proofOf, sentProofOf } from "./sent-proofs";
import { exampleAddress, hasExamples, openExample, qrStepsOf } from "./step-examples";

/** The steps as drawn last: whose proof they collect, and whether it may still be changed. */
interface ShownSteps {
  taskId: string;
  /**
   * Undefined before a sign-up. Links, photos and codes then look locked, and a press on a link or
   * photo asks for the sign-up.
   */
  application: ServerApplication | undefined;
  /**
   * False without a sign-up, and also while the proof is being sent, so that what is on its way
   * cannot change underneath.
   */
  canEdit: boolean;
  isSending: boolean;
  /**
   * Undefined exactly when there is no application.
   */
  proof: Proof | undefined;
  isOwn: boolean;
}
/**
 * Until the first drawing this stands for a worker without a sign-up, who can change nothing.
 */
let shown: ShownSteps = {
  taskId: "",
  application: undefined,
  canEdit: false,
  isSending: false,
  proof: undefined,
  isOwn: false,
};

export function drawSteps(task: ServerTask, application: ServerApplication | undefined) {
  const isOnItsWay = application !== undefined && isSending(application);
  // Replaced as a whole before any markup is built, because `stepItem`, `proofTile` and the others
  // read it while drawing.
  shown = {
    taskId: task.id,
    application,
    canEdit: application !== undefined && canEditProof(application) && !isOnItsWay,
    isSending: isOnItsWay,
    proof: application && proofOf(application),
    isOwn: isOwnTask(task),
  };
  // What a worker signed up for stays as it was, whatever the publisher changes later.
  const terms = application?.taskSnapshot ?? task;
  const { stepDetails } = terms;
  // Typed steps win over plain ones: the plain markup is used only when `stepDetails` is empty.
  // Positions count from 0, so 1 is added for the number.
  draw(
    byId("detailSteps"),
    stepDetails.length > 0
      ? html`${stepDetails.map((step, position) => stepItem(step, position + 1))}`
      : plainStepItems(terms),
  );
  // With a sign-up this is its sent proof, otherwise the record of an old sign-up. If there is no
  // such record it is undefined, which does not count as awaited below, and the steps are shown.
  const sent = application ? sentProofOf(application) : signUpsLongAgo.get(task.id);
  // To whoever has done the task, the steps would say that he has to sign up first.
  const isAwaited = !application && sent?.isRead === false;
  show(byId("detailSteps"), !isAwaited);
  // Without a sign-up, both the wait and a failure are told, because the steps are hidden
  // meanwhile. With one, the steps stay on show, so only a failure is worth a word.
  const isOutOfReach = sent && !sent.isRead && (isAwaited || sent.problem);
  draw(
    byId("detailRejection"),
    html`${application ? rejection(application) : timeOver(task)}${isOutOfReach && whenRead(sent, () => html``)}`,
  );
}

export function startSteps() {
  const list = byId("detailSteps");
  const card = byId("detailStepsCard");
  // Listens on the whole card, because the evidence of a rejection carries the same attribute but
  // is drawn into `detailRejection`. Such evidence brings its own title, while a step's picture is
  // named by its number.
  onInside(card, "click", "[data-typed-media-source]", ({ dataset }) => {
    openPicture(
      dataset.typedMediaSource ?? "",
      dataset.typedMediaTitle ?? `第${dataset.typedMediaStep}步图片`,
    );
  });
  onInside(list, "click", "[data-step-action]", ({ dataset }) => {
    // The buttons are not disabled before a sign-up, so this is where a press on them is turned
    // into an explanation.
    if (!shown.application) return showToast("请先报名哦～", { center: true });
    const value = dataset.stepValue ?? "";
    // Comes before the check of the address, because a copy step may hold any text. The remaining
    // actions need a web address.
    if (dataset.stepAction === "copy-value") return void copyText(value, "复制成功");
    if (!isWebAddress(value)) return showToast("发布者填写的网址无效", { center: true });
    if (dataset.stepAction === "copy") return void copyText(value, "任务链接已复制");
    // A web view goes to the address in place. Elsewhere it opens in a new tab, which "noopener"
    // leaves without a reference to this page.
    if (isWebView()) return location.assign(value);
    window.open(value, "_blank", "noopener,noreferrer");
    // Only the link of a plain step is confirmed with a message; "open-url" of a typed step ends
    // in silence.
    if (dataset.stepAction === "open") showToast("已打开发布者配置的任务入口");
  });
  onInside(list, "click", "[data-task-example-step]", ({ dataset, classList }) => {
    // The class tells `openExample` that the QR code was still awaited when the step was drawn.
    openExample(shown.taskId, Number(dataset.taskExampleStep), classList.contains("qr-awaiting"));
  });
  onInside(list, "click", "[data-proof-step]", ({ dataset }) => pickProof(Number(dataset.proofStep)));
  onInside(list, "input", ".required-info", (field) => typeValue(field as HTMLInputElement));
  startPhotos();
}

/**
 * One tile has three meanings. Without a sign-up it asks for one, with a fixed proof it enlarges
 * the kept picture, and otherwise it lets a photo be chosen.
 */
function pickProof(step: number) {
  const { application, canEdit, proof } = shown;
  if (!application) return showToast("请先报名哦～", { center: true });
  const kept = proof?.pictures.get(step);
  // If no picture is kept for this step, nothing happens.
  if (!canEdit) return kept && openPicture(kept.previewUrl, `第${step}步验证图`);
  choosePhoto(application, step);
}

function typeValue(field: HTMLInputElement) {
  if (field.dataset.phoneStep) {
    // The number is cut before it is kept, so field and draft agree: a twelfth digit vanishes as
    // it is typed and never reaches the draft.
    const digits = phoneDigits(field.value).slice(0, 11);
    if (digits !== field.value) field.value = digits;
  }
  // Phone fields carry `data-info-step` as well, so both kinds of field are kept under the number
  // of their step.
  if (shown.application) keepStep(shown.application, Number(field.dataset.infoStep), field.value);
  // As with a photo, another task must not come up now.
  moved();
  // `draw` lets typed text stay in its field, even when the page turns to another task. Drawn anew with the draft as
  // its value, the field counts as unchanged.
  redraw();
}

function stepItem(step: StepDetail, number: number): Markup {
  const isTyped = step.type === "info" || step.type === "phone";
  // The heading falls back from the instruction to the proof text and then to a general sentence,
  // so it is never empty.
  return html`<li data-typed-step="${step.type}" class="${isTyped && "submission-info-step"}"><b>${step.instruction || step.proof || "请按任务要求完成本步骤"}</b>${stepParts(step, number)}</li>`;
}

/**
 * The meaning of `proof` depends on the type: the text to copy, advice on scanning, or the hint in
 * a field. `asset` is the address of a link or picture. A type not named here gets no parts, just
 * the heading from `stepItem`.
 */
function stepParts(step: StepDetail, number: number): Markup | null {
  switch (step.type) {
    case "url":
      return linkButtons("open-url", "copy-value", step.asset);
    case "copy":
      return html`<p class="row boxed"><span>${step.proof || "尚未填写复制数据"}</span>${stepButton("copy-value", step.proof, "复制")}</p>`;
    case "qr":
      return html`<div class="tiles">${qrCode(step, number)}</div>
${shown.application && isPictureAddress(step.asset) && html`<p class="fine scanner">本机扫码：点开后长按保存，从相册选取</p>`}
${step.proof && html`<p class="fine scanner">推荐扫码方式：${step.proof}</p>`}`;
    case "image":
      return html`<div class="tiles">${example(step, number, "说明图")}</div>`;
    case "screenshot":
      return html`<div class="tiles">${example(step, number, "验证图")}${proofTile(number)}</div>`;
    case "info":
      return infoField(number, step.proof);
    case "phone":
      return html`<label class="field"><input class="required-info" type="tel" inputmode="numeric" autocomplete="tel" data-info-step="${number}"
  data-phone-step="${number}" aria-label="第${number}步需要填写的手机号" ${typedValue(number)}
  placeholder="${step.proof || "请输入11位手机号"}">${wholeHint(step.proof)}<small>${phoneHint(number)}</small></label>`;
    default:
      return null;
  }
}

function phoneHint(step: number) {
  // Looked up only while the proof may be edited. The number sent before appears as a hint beside
  // the field and does not fill it. If none was sent, the general note stands there.
  const sent = shown.canEdit && shown.application && sentProofOf(shown.application).value.values.get(step);
  return sent ? `上次提交 ${sent}，请重新输入完整手机号` : "提交后自动隐藏手机号中间四位";
}

function plainStepItems(task: ServerTask): Markup {
  const qrSteps = qrStepsOf(task);
  const asked = askedSteps(task);
  // Step 1 holds the link of the task and gets an example and a photo tile only if it is a QR
  // step. The later steps have both in any case.
  const items = plainSteps(task).map(([, text], position) => {
    const step = position + 1;
    const isQr = qrSteps.includes(step);
    return html`<li>${[
      html`<b>${text}</b>`,
      step === 1 && linkButtons("open", "copy", task.taskUrl ?? ""),
      (step > 1 || isQr) && html`<div class="tiles">${plainExample(step, isQr)}${proofTile(step)}</div>`,
    ]}</li>`;
  });
  // Asked steps beyond the listed ones mean that a text is wanted too. With 3 listed and 4 asked,
  // one more item appears, and its value is kept under step 4.
  const wantsInfo = asked.length > items.length;
  return html`${items}${wantsInfo && html`<li class="submission-info-step"><b>按任务要求填写并提交信息（必填）</b>${infoField(asked.length, "例如账号尾号、订单号或指定文字")}</li>`}`;
}

function plainExample(step: number, isQr: boolean) {
  // Stands before the address is looked up, so that whoever has not signed up gets the notice and
  // not the code.
  if (isQr && !shown.application) return lockedQrCode();
  const address = exampleAddress(shown.taskId, step);
  const isAwaited = isQr && !address;
  // Nothing is called missing until there are examples at all. For a QR step without an address
  // the caption of the wait wins over this one.
  const isMissing = !address && hasExamples();
  const caption = isAwaited ? "正在获取二维码" : isMissing ? "示例图尚未配置" : "示例图 · 点击查看";
  return html`<button type="button" class="proof-example ${address && "tile"} ${isAwaited && "qr-awaiting"}"
  data-task-example-step="${step}" aria-label="放大查看第${step}步示例原图"
  ${(isAwaited || isMissing) && html`aria-disabled="true"`}>${
    address
      ? html`<img src="${address}" alt="第${step}步任务示例图" loading="lazy"><i class="badge">${caption}</i>`
      : html`${icon("image")}${caption}`
  }</button>`;
}

/** Beside them stands where the link leads, because its beginning can look like any address. */
function linkButtons(open: string, copy: string, address: string) {
  // An address that cannot be parsed gives no host, and the line with the host is left out.
  const host = parsedAddress(address)?.host;
  return html`<p class="actions">${[
    stepButton(open, address, html`${icon("link", "small")}打开链接`),
    stepButton(copy, address, html`${icon("copy", "small")}复制链接`),
    host && html`<small class="fine link-host">${host}</small>`,
  ]}</p>`;
}

/**
 * Serves typed and plain steps alike. An empty hint is replaced by a general placeholder and is
 * not repeated under the field.
 */
function infoField(number: number, hint: string) {
  return html`<label class="field"><input class="required-info" data-info-step="${number}" aria-label="第${number}步需要填写的信息"
  maxlength="${STEP_VALUE_LENGTH}" ${typedValue(number)} placeholder="${hint || "请输入任务要求的信息"}">${wholeHint(hint)}</label>`;
}

/** What a field on a small phone shows of its placeholder */
const PLACEHOLDER_LENGTH = 14;

/**
 * A hint that would be cut off in the field is repeated in full below it: 14 characters still fit,
 * 15 bring the extra line.
 */
const wholeHint = (hint: string) => hint.length > PLACEHOLDER_LENGTH && html`<small>${hint}</small>`;

/**
 * `is-locked` changes only the look. A disabled button would give no click, and the request to
 * sign up first would not appear.
 */
function stepButton(action: string, value: string, text: Markup | string) {
  return html`<button type="button" class="btn small ${!shown.application && "is-locked"}" data-step-action="${action}" data-step-value="${value}">${text}</button>`;
}

/**
 * Comes from the draft and not from the field, so a step without a draft value is drawn empty.
 * Without a sign-up the field is empty and disabled.
 */
const typedValue = (number: number) =>
  html`value="${shown.proof?.values.get(number) ?? ""}" ${!shown.canEdit && "disabled"}`;

/**
 * Accepts image data, blob and web addresses in upper or lower case. An empty asset fails the
 * test, which leads to the placeholder in `example`.
 */
const isPictureAddress = (address: string) => /^(data:image\/|blob:|https?:\/\/)/i.test(address);

function example({ type, asset }: StepDetail, number: number, caption: string, subject = "示例") {
  if (!isPictureAddress(asset)) {
    return html`<p class="proof-example typed-step-placeholder">${icon("image")}${caption}尚未配置</p>`;
  }
  // A QR code is shown in full size, because it is scanned from the step itself.
  const preview = type === "qr" ? asset : tileAddress(asset);
  // The attribute holds the full address, so a press opens the original even where a smaller tile
  // is shown.
  return html`<button type="button" class="tile proof-example" data-typed-media-source="${asset}"
  data-typed-media-step="${number}" aria-label="放大查看第${number}步${subject}原图">${[
    html`<img src="${preview}" alt="第${number}步任务${subject === "示例" ? "示例图" : subject}" loading="lazy">`,
    html`<i class="badge">${caption}</i>`,
  ]}</button>`;
}

/**
 * A paragraph and not a button, since there is nothing to enlarge before the sign-up.
 */
const lockedQrCode = () =>
  html`<p class="proof-example" role="status" aria-label="二维码报名后展示">${icon("lock")}报名后展示二维码<small>未报名不下发二维码图片</small></p>`;

/** A QR code is for those who have signed up; its publisher sees what they will see. */
function qrCode(step: StepDetail, number: number) {
  if (shown.application) return example(step, number, "说明图");
  // A publisher whose step has no usable picture falls through to the locked notice and does not
  // get the placeholder of `example`.
  if (shown.isOwn && isPictureAddress(step.asset)) {
    return example(step, number, "二维码 · 仅悬赏主预览", "二维码");
  }
  return lockedQrCode();
}

/**
 * Joins four things that may overlap: a kept picture, a photo being shrunk, a refused choice and
 * the sending. An old picture can stay in the tile while a new one is being shrunk.
 */
function proofTile(number: number) {
  const { application, canEdit, proof } = shown;
  const picture = proof?.pictures.get(number);
  // Used both as a class name and as a condition, so the empty text means that nothing is being
  // shrunk.
  const isBusy = application && stepsBeingShrunk(application).includes(number) ? "busy" : "";
  const isRefused = application !== undefined && isPhotoRefused(application, number);
  const [title, hint] = proofTexts(picture !== undefined, isRefused);
  // Needs a picture as well, because a step without one has no share of the upload to show.
  const isOnItsWay = picture && shown.isSending;
  const caption = isOnItsWay
    ? sendingMark(uploadedShare(picture))
    : html`<strong>${isBusy ? "正在压缩…" : title}</strong><small>${hint}</small>`;
  // The label hides the caption from screen readers.
  const state = isOnItsWay ? "图片上传中" : isBusy ? "正在压缩…" : `${title}，${hint}`;
  // Disabled only when signed up with a fixed proof and no picture, as there is then nothing to
  // choose or view. Before a sign-up it just looks locked, so that `pickProof` can answer the
  // press.
  return html`<button type="button" class="proof-upload ${!application && "is-locked"} ${picture && "has-image"} ${isBusy}"
  data-proof-step="${number}" aria-label="上传第${number}步验证图" title="${state}"
  ${picture && html`style="background-image: url(${tileAddress(picture.previewUrl)})"`}
  ${application && !canEdit && !picture && "disabled"}>${!picture && icon("camera")}${caption}</button>`;
}

/**
 * The order matters: the missing sign-up comes first, and a refused photo counts only while
 * another can still be chosen. If a picture was there before, the hint says that it is still in
 * use.
 */
function proofTexts(hasPicture: boolean, isRefused: boolean): [title: string, hint: string] {
  if (!shown.application) return ["请先报名", "报名后开放上传"];
  if (shown.canEdit && isRefused)
    return ["所选图片无法使用", hasPicture ? "仍用上一张，可重选" : "点击可重新选择"];
  if (shown.canEdit) return hasPicture ? ["验证图已上传", "点击可重新选择"] : ["上传验证图", "点击选择图片"];
  return hasPicture ? ["验证图已上传", "点击查看"] : ["验证图已提交", "提交后不能更改"];
}

/** Why the last proof was refused, while it still matters. */
function rejection({ status, rejectionReason, rejectionEvidence, resubmitDeadline }: ServerApplication) {
  // Any other status gives null, so the note disappears once the proof has been handed in again.
  // An empty reason is replaced by a general text, and the lines for deadline and evidence appear
  // only when there is something to put in them.
  if (status !== "member_rejected") return null;
  return html`<p class="note">${icon("alert", "small")}<span>驳回原因：${rejectionReason ? quoted(rejectionReason) : "提交未通过"}</span></p>
${resubmitDeadline && html`<p class="fine">请在 ${shortTimeText(resubmitDeadline)} 前修改并重新提交</p>`}
${rejectionEvidence.length > 0 && html`<div class="tiles" style="--columns: 3">${rejectionEvidence.map(evidenceTile)}</div>`}`;
}

/** The steps lock themselves, and what was typed there has gone. */
function timeOver({ id }: ServerTask) {
  // Asked only when there is no application. Of the last sign-up's states, just the two that ran
  // out of time have a text here; the others, or no sign-up at all, give null.
  const status = lastSignUp(id)?.status;
  if (status !== "expired" && status !== "resubmit_expired") return null;
  return html`<p class="note">${icon("clock", "small")}<span>${tooLateTexts[status]}</span></p>`;
}

/**
 * Positions count from 0 and the labels from 1, so the first picture is called "驳回凭证1".
 */
const evidenceTile = (address: string, position: number) =>
  html`<button type="button" class="tile" data-typed-media-source="${address}" data-typed-media-title="驳回凭证"
  aria-label="放大查看驳回凭证${position + 1}"><img src="${tileAddress(address)}" alt="驳回凭证${position + 1}" loading="lazy"></button>`;
