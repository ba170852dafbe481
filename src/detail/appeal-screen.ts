import type { ServerApplication } from "../../contract/applications";
import { payoutCents, yuanText } from "../../rules/money";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { refresh, remote } from "../backend/remote";
import { byId, icon, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, openLayer } from "../shell/layers";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { dataUrlOf } from "../shell/pictures";
import { drawsItself, redraw } from "../shell/redraw";
import { notify } from "../shell/toast";
import { applications, syncApplications } from "../tasks/applications";
import { taskDisplayNo } from "../tasks/tasks";

/** The appeal on the screen. It is sent before its sign-up has been read again and says so. */
let opened: { applicationId: string; pictures: PictureForm<string>; isSent: boolean } | undefined;

const filedPictures = remote(async () => {
  const id = openApplication()?.appeal?.id;
  return id ? (await api("GET /order-disputes/:id", { id })).dispute.evidence : [];
}, []);

/** Opens the appeal against a sign-up's last rejection; once it is filed, only to be read. */
export function openAppealPage(applicationId: string) {
  const application = applications.find(({ id }) => id === applicationId);
  if (!application) return;
  opened?.pictures.drop();
  const pictures = pictureForm({
    most: 3,
    pack: dataUrlOf,
    ids: { picker: "appealUpload", previews: "appealPreviews" },
    name: "申诉证据截图",
    fullText: "最多上传3张补充截图",
    removeAttribute: "data-appeal-remove",
  });
  opened = { applicationId, pictures, isSent: false };
  filedPictures.forget();
  void refresh(filedPictures);
  const [reason, description] = filedReason(application);
  for (const choice of reasonChoices()) choice.checked = choice.value === reason;
  descriptionField().value = description;
  countDescription();
  openLayer(byId("appealPage"));
  scrollAppealToTop();
}

function scrollAppealToTop() {
  document.querySelector("#appealPage .screen-body")?.scrollTo(0, 0);
}

export function startAppealPage() {
  const page = byId("appealPage");
  drawsItself(page, drawAppeal);
  byId("appealBack").addEventListener("click", closeAppealPage);
  descriptionField().addEventListener("input", countDescription);
}

export async function fileAppeal() {
  const appeal = opened;
  const application = openApplication();
  if (!appeal || !application) throw new Error("未找到可申诉的真实报名记录");
  const category = reasonChoices().find(({ checked }) => checked)?.value;
  const description = descriptionField().value.trim();
  if (!category || description.length < 10 || appeal.pictures.count() === 0) {
    throw new Error("请选择原因，填写至少10个字并上传证据");
  }
  const reason = `${category}：${description}`;
  const evidence = await appeal.pictures.packed();
  try {
    await keyedWrite(
      { prefix: "order-dispute", scope: [application.id, reason, evidence] },
      (idempotencyKey) =>
        api("POST /applications/:id/disputes", {
          id: application.id,
          body: { category: category as "其他原因", reason, evidence, idempotencyKey },
        }),
    );
    appeal.isSent = true;
    redraw();
    if (opened === appeal) scrollAppealToTop();
    notify(__DEMONSTRATION__ ? "申诉提交成功，请等待平台复核" : "订单争议已建立，悬赏主须在24小时内辩诉");
  } finally {
    void refresh({ read: syncApplications }).then(() => refresh(filedPictures));
  }
}

function drawAppeal() {
  const application = openApplication();
  if (!opened || !application) return;
  const { taskSnapshot, memberPayoutRateBps, rejectionReason } = application;
  const isFiled = opened.isSent || application.status !== "member_rejected";
  const reward = yuanText(payoutCents(taskSnapshot.unitRewardMicros, memberPayoutRateBps));
  draw(
    byId("appealTask"),
    html`<div class="summary middle"><div><h3 id="appealTaskTitle">${taskSnapshot.title}</h3><small>任务编号 <span id="appealTaskNo">${taskDisplayNo(taskSnapshot.id)}</span></small></div><b class="money">+<em id="appealReward">${reward}</em>元</b></div>
<p class="note">${icon("alert", "small")}<span>驳回原因：<span id="appealRejectReason">${rejectionReason || "提交的验证截图信息不完整，暂时无法确认任务已按要求完成。"}</span></span></p>`,
  );
  draw(byId("appealPictures"), isFiled ? filedEvidence() : opened.pictures.draw());
  show(byId("appealStatus"), isFiled);
  byId("appealSubmit").textContent = isFiled ? "申诉已提交" : "提交申诉";
  for (const control of [...reasonChoices(), descriptionField(), byId<HTMLButtonElement>("appealSubmit")]) {
    control.disabled = isFiled;
  }
}

function filedEvidence() {
  const pictures = filedPictures.value;
  return html`<div class="tiles picture-form" id="appealPreviews">${pictures.map((address, position) => html`<div class="tile"><img src="${address}" alt="申诉证据截图${position + 1}"></div>`)}</div>`;
}

function closeAppealPage() {
  closeLayer(byId("appealPage"));
  opened?.pictures.drop();
  opened = undefined;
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

const openApplication = () => applications.find(({ id }) => id === opened?.applicationId);
const descriptionField = () => byId<HTMLTextAreaElement>("appealDescription");
const reasonChoices = () => [...document.querySelectorAll<HTMLInputElement>('[name="appealReason"]')];
