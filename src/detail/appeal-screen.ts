import type { ServerApplication } from "../../contract/applications";
import { payoutCents, yuanText } from "../../rules/money";
import { blobOf, chosenScreenshots, compressPicture, openPicker } from "../backend/uploads";
import { byId, icon, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself, redrawNow } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { applications } from "../tasks/applications";
import { orderDisputes } from "../tasks/disputes";
import { taskDisplayNo } from "../tasks/tasks";

/** A picture for the appeal: sent as a data address, shown by a short one. */
interface Evidence {
  dataUrl: string;
  previewUrl: string;
}

const MAX_PICTURES = 3;

let openId = "";
let evidence: Evidence[] = [];

/** Opens the appeal against a sign-up's last rejection; once it is filed, only to be read. */
export function openAppealPage(applicationId: string) {
  const application = applications.find(({ id }) => id === applicationId);
  if (!application) return;
  openId = applicationId;
  dropEvidence();
  const [reason, description] = filedReason(application);
  for (const choice of reasonChoices()) choice.checked = choice.value === reason;
  descriptionField().value = description;
  countDescription();
  openLayer(byId("appealPage"));
  scrollAppealToTop();
}

export function scrollAppealToTop() {
  document.querySelector("#appealPage .screen-body")?.scrollTo(0, 0);
}

export function startAppealPage() {
  const page = byId("appealPage");
  drawsItself(page, drawAppeal);
  byId("appealBack").addEventListener("click", closeAppealPage);
  descriptionField().addEventListener("input", countDescription);
  onInside(page, "click", "#appealUploadButton", () => {
    if (evidence.length >= MAX_PICTURES) return showToast("最多上传3张补充截图");
    openPicker("appealUpload");
  });
  onInside(page, "click", "[data-appeal-remove]", ({ dataset }) => {
    const [removed] = evidence.splice(Number(dataset.appealRemove), 1);
    if (removed) URL.revokeObjectURL(removed.previewUrl);
    redrawNow();
  });
  picker().addEventListener("change", addChosenPictures);
}

/** What the worker has filled in, for the request. */
export function appealForm() {
  return {
    application: openApplication(),
    category: reasonChoices().find(({ checked }) => checked)?.value,
    description: descriptionField().value.trim(),
    evidence: evidence.map(({ dataUrl }) => dataUrl),
  };
}

function drawAppeal() {
  const application = openApplication();
  if (!application) return;
  const { taskSnapshot, memberPayoutRateBps, rejectionReason } = application;
  const isFiled = application.status !== "member_rejected";
  const reward = yuanText(payoutCents(taskSnapshot.unitRewardMicros, memberPayoutRateBps));
  draw(
    byId("appealTask"),
    html`<div class="summary middle"><div><h3 id="appealTaskTitle">${taskSnapshot.title}</h3><small>任务编号 <span id="appealTaskNo">${taskDisplayNo(taskSnapshot.id)}</span></small></div><b class="money">+<em id="appealReward">${reward}</em>元</b></div>
<p class="note">${icon("alert", "small")}<span>驳回原因：<span id="appealRejectReason">${rejectionReason || "提交的验证截图信息不完整，暂时无法确认任务已按要求完成。"}</span></span></p>`,
  );
  draw(byId("appealPreviews"), isFiled ? filedEvidence(application) : chosenEvidence());
  show(byId("appealStatus"), isFiled);
  byId("appealSubmit").textContent = isFiled ? "申诉已提交" : "提交申诉";
  for (const control of [...reasonChoices(), descriptionField(), byId<HTMLButtonElement>("appealSubmit")]) {
    control.disabled = isFiled;
  }
}

function chosenEvidence() {
  return html`${evidence.map(({ previewUrl }, position) => html`<div class="tile"><img src="${previewUrl}" alt="申诉证据截图${position + 1}"><button type="button" class="remove" data-appeal-remove="${position}" aria-label="删除第${position + 1}张截图">${icon("close", "small")}</button></div>`)}
<button type="button" class="proof-upload" id="appealUploadButton">${icon("camera")}上传截图<small>${evidence.length}/${MAX_PICTURES}</small></button>`;
}

function filedEvidence({ appeal }: ServerApplication) {
  const pictures = orderDisputes.value.find(({ id }) => id === appeal?.id)?.evidence ?? [];
  return html`${pictures.map((address, position) => html`<div class="tile"><img src="${address}" alt="申诉证据截图${position + 1}"></div>`)}`;
}

async function addChosenPictures() {
  const chosen = chosenScreenshots(picker(), MAX_PICTURES - evidence.length);
  const appealId = openId;
  try {
    for (const file of chosen) {
      const dataUrl = await compressPicture(file);
      const previewUrl = URL.createObjectURL(await blobOf(dataUrl));
      if (appealId !== openId) return URL.revokeObjectURL(previewUrl);
      evidence.push({ dataUrl, previewUrl });
      redrawNow();
    }
  } catch (error) {
    showToast((error as Error).message || "截图处理失败，请重新选择");
  }
}

function closeAppealPage() {
  closeLayer(byId("appealPage"));
  openId = "";
  dropEvidence();
}

function dropEvidence() {
  for (const { previewUrl } of evidence) URL.revokeObjectURL(previewUrl);
  evidence = [];
}

/** The server keeps both parts of the reason in one text, "审核结果有误：…". */
function filedReason({ status, appeal }: ServerApplication): [reason: string, description: string] {
  if (status === "member_rejected" || !appeal) return ["", ""];
  const colon = appeal.reason.indexOf("：");
  return [appeal.reason.slice(0, colon), appeal.reason.slice(colon + 1)];
}

function countDescription() {
  byId("appealDescriptionCount").textContent = String(descriptionField().value.length);
}

const openApplication = () => applications.find(({ id }) => id === openId);
const descriptionField = () => byId<HTMLTextAreaElement>("appealDescription");
const picker = () => byId<HTMLInputElement>("appealUpload");
const reasonChoices = () => [...document.querySelectorAll<HTMLInputElement>('[name="appealReason"]')];
