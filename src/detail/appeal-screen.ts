/*
 * Runs the page on which a worker appeals against a rejected sign-up and later reads the filed
 * appeal. `opened` names the sign-up and holds its picture form; the sign-up itself is looked up
 * again at each use, so `drawAppeal` follows its present status. Opening sets `opened`, starts the
 * reads and shows the layer. Filing checks the form, packs the pictures, sends them and returns
 * the changed sign-up to `writeOn`. Drawing runs every second for the countdown, so it must not
 * disturb a text that is still being written.
 */
import type { ServerApplication } from "../../contract/applications";
import { MOST_APPEAL_PICTURES, SHORTEST_APPEAL } from "../../contract/choices";
import { APPEAL_TIME_OVER, paidText } from "../../rules/applications";
import { DEFENSE_HOURS } from "../../rules/deadlines";
import { payoutCents, yuanText } from "../../rules/money";
import { quoted } from "../../rules/quotation";
import { taskDisplayNo } from "../../rules/task-number";
import { api } from "../client/api";
import { draftPictures } from "../client/form-drafts";
import { keyedWrite } from "../client/keyed-writes";
import { refresh, remote } from "../client/remote";
import { byId, icon, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { appealFault } from "../demonstration/appeal-fault";
import { everySecond } from "../shell/every-second";
import { closeLayer, openLayer } from "../shell/layers";
import { whenRead } from "../shell/lists";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { pictureTile } from "../shell/picture-viewer";
import { dataUrlOf } from "../shell/pictures";
import { drawsItself } from "../shell/redraw";
import { notify } from "../shell/toast";
import { writeOn } from "../tasks/application-writes";
import { applicationById } from "../tasks/applications";
import { askedSteps } from "../tasks/plain-steps";
import { appealTimeText } from "../tasks/resubmissions";
import { readSentProof, sentProofOf } from "./sent-proofs";

/** The appeal on the screen */
let opened: { applicationId: string; pictures: PictureForm<string> } | undefined;

/**
 * Reads for whichever appeal is open at that moment. A sign-up without an appeal gives an empty
 * list and sends no request.
 */
const filedPictures = remote(async () => {
  const id = openApplication()?.appeal?.id;
  return id ? (await api("GET /order-disputes/:id", { id })).dispute.evidence : [];
}, []);

/** An appeal answers one rejection of one sign-up. */
const draftOf = ({ id, reviewedAt }: ServerApplication) => `appeal ${id} ${reviewedAt}`;

/** Opens the appeal against a sign-up's last rejection; once it is filed, only to be read. */
export function openAppealPage(applicationId: string) {
  const application = applicationById(applicationId);
  if (!application) return;
  // The form of an appeal opened earlier is let go before its only reference is overwritten.
  opened?.pictures.drop();
  const pictures = pictureForm({
    most: MOST_APPEAL_PICTURES,
    pack: dataUrlOf,
    ids: { picker: "appealUpload", previews: "appealPreviews" },
    name: "申诉证据截图",
    fullText: `最多上传${MOST_APPEAL_PICTURES}张补充截图`,
    removeAttribute: "data-appeal-remove",
    draft: draftPictures(draftOf(application)),
  });
  // Must be set before the reads start, because they find their sign-up through `opened`. The
  // filed pictures are forgotten since they may belong to the appeal shown before.
  opened = { applicationId, pictures };
  filedPictures.forget();
  void readAppealRecords();
  // The fields are part of the page and outlive an appeal, so the words of the last one are
  // cleared first.
  fillIn("", "");
  openLayer(byId("appealPage"));
  scrollAppealToTop();
}

/**
 * An empty or unknown reason matches no choice and so unchecks them all.
 */
function fillIn(reason: string, description: string) {
  for (const choice of reasonChoices()) choice.checked = choice.value === reason;
  descriptionField().value = description;
}

/** What the page shows beside the sign-up: the proof that was rejected, and the appeal's pictures once it is filed. */
export async function readAppealRecords() {
  const application = openApplication();
  // Pictures are fetched only for a filed appeal and only once; while the appeal is being written,
  // the form has them.
  const lacksPictures = application && isFiled(application) && !filedPictures.isRead;
  await Promise.all([readSentProof(application), lacksPictures && refresh(filedPictures)]);
}

function scrollAppealToTop() {
  document.querySelector("#appealPage .screen-body")?.scrollTo(0, 0);
}

export function startAppealPage() {
  const page = byId("appealPage");
  drawsItself(page, drawAppeal);
  everySecond(page, drawAppeal);
  byId("appealBack").addEventListener("click", closeAppealPage);
  descriptionField().addEventListener("input", countDescription);
}

export async function fileAppeal() {
  // Held on to because `opened` may be closed or replaced while the pictures are packed and sent.
  const appeal = opened;
  const application = openApplication();
  if (!appeal || !application) throw new Error("未找到可申诉的真实报名记录");
  const category = chosenReason();
  const description = descriptionField().value.trim();
  // Outside the demonstration this is false, and the check below stands alone. The description is
  // trimmed first, so spaces at its ends do not count towards the shortest length.
  const fault = __DEMONSTRATION__ && appealFault(category, description, appeal.pictures.count());
  if (fault) throw new Error(fault);
  if (!category || description.length < SHORTEST_APPEAL || appeal.pictures.count() === 0) {
    throw new Error(`请选择原因，填写至少${SHORTEST_APPEAL}个字并上传证据`);
  }
  // The first full-width colon is where `filedReason` splits the text again, so category and
  // description must stay in this order.
  const reason = `${category}：${description}`;
  const evidence = await appeal.pictures.packed();
  // An appeal that was accepted may be followed by another rejection, and that by the same words.
  const scope = [[application.id, application.reviewedAt], reason, evidence];
  // The callback returns the sign-up as it stands after filing. Its status is `appealed` and the
  // deadline null, which closes the form and ends the countdown at the next drawing.
  await writeOn(application.taskId, async () => {
    const keyed = { prefix: "order-dispute", scope, name: "申诉", draft: draftOf(application) };
    const { dispute } = await keyedWrite(keyed, (idempotencyKey) =>
      api("POST /applications/:id/disputes", {
        id: application.id,
        body: { category: category as "其他原因", reason, evidence, idempotencyKey },
      }),
    );
    // Only if the same appeal is still on the screen: otherwise its pictures would show up under
    // another sign-up. Setting them here also spares a request for what was just sent.
    if (opened === appeal) filedPictures.set(dispute.evidence);
    const { id, status, createdAt } = dispute;
    const filed = { id, status, reason: dispute.reason, createdAt, reviewedAt: null };
    return { ...application, status: "appealed", appealDeadline: null, appeal: filed };
  });
  if (opened === appeal) scrollAppealToTop();
  notify(`订单争议已建立，悬赏主须在${DEFENSE_HOURS}小时内辩诉`);
}

/** A sign-up that is rejected once more, or has run out so, may still name an earlier appeal. */
const isFiled = ({ status, appeal }: ServerApplication) =>
  appeal !== null && status !== "member_rejected" && status !== "final_rejected";

/**
 * Called every second as well as on redraws, and also while the page has no appeal, when it leaves
 * everything as it was.
 */
function drawAppeal() {
  const application = openApplication();
  if (!opened || !application) return;
  const { taskSnapshot, memberPayoutRateBps, rejectionReason } = application;
  const reward = yuanText(payoutCents(taskSnapshot.unitRewardMicros, memberPayoutRateBps));
  draw(
    byId("appealTask"),
    html`<div class="summary middle">${[
      html`<div><h3 id="appealTaskTitle">${taskSnapshot.title}</h3><small>任务编号 <span id="appealTaskNo">${taskDisplayNo(taskSnapshot.id)}</span></small></div>`,
      html`<b class="money">+<em id="appealReward">${reward}</em>元</b>`,
    ]}</div>
<p class="note">${icon("alert", "small")}<span>驳回原因：<span id="appealRejectReason">${rejectionReason ? quoted(rejectionReason) : "提交未通过"}</span></span></p>
${timeLeft(application) && html`<p class="countdown" id="appealCountdown">${timeLeft(application)}</p>`}`,
  );
  draw(byId("appealSent"), sentProof(application));
  // A filed appeal shows the pictures that were sent, an unfiled one the form for choosing them.
  draw(byId("appealPictures"), isFiled(application) ? filedEvidence() : opened.pictures.draw());
  show(byId("appealStatus"), application.status === "appealed");
  // Writing is possible in this one status. In all others the controls are disabled and the draft
  // name is empty.
  const canWrite = application.status === "member_rejected";
  byId("appealFormCard").dataset.draft = canWrite ? draftOf(application) : "";
  // Overwrites the fields at each drawing, which loses no typing: a filed appeal is never
  // `member_rejected`, so its fields are disabled anyway.
  if (isFiled(application)) fillIn(...filedReason(application));
  countDescription();
  const submitText = isFiled(application) ? "申诉已提交" : "提交申诉";
  draw(
    byId("appealSubmit"),
    html`${application.status === "approved" ? "已审核通过，无需申诉" : submitText}`,
  );
  for (const control of [...reasonChoices(), descriptionField(), byId<HTMLButtonElement>("appealSubmit")]) {
    control.disabled = !canWrite;
  }
}

/**
 * The outcome goes before the deadline: an approved sign-up shows what was paid and a finally
 * rejected one that time is over. With neither an outcome nor a deadline there is no countdown
 * line.
 */
function timeLeft({ status, appealDeadline, payoutCents: paidCents }: ServerApplication) {
  if (status === "approved") return paidText(paidCents);
  if (status === "final_rejected") return APPEAL_TIME_OVER;
  return appealDeadline && appealTimeText(appealDeadline, serverNow());
}

function sentProof(application: ServerApplication) {
  const sent = sentProofOf(application);
  // Step numbers start at 1 and the array at 0: a value for step 3 gets the instruction at index
  // 2, or the label 第3步 if that has none.
  const steps = askedSteps(application.taskSnapshot);
  return html`<header class="head"><h3>我提交的资料</h3></header>${whenRead(sent, () => {
    const { pictures, values } = sent.value;
    if (pictures.size + values.size === 0) return html`<small>没有图片或文字资料</small>`;
    return html`${[...values].map(([step, value]) => html`<div class="boxed"><small>${steps[step - 1]?.instruction || `第${step}步`}</small><p>${value}</p></div>`)}
${pictures.size > 0 && html`<div class="tiles" style="--columns: 3">${[...pictures].map(([step, { previewUrl }]) => pictureTile(previewUrl, `第${step}步验证图`))}</div>`}`;
  })}`;
}

function filedEvidence() {
  // Until the pictures are read, `whenRead` decides what stands here, so the list is not taken for
  // empty too early.
  return whenRead(
    filedPictures,
    () =>
      html`<div class="tiles picture-form" id="appealPreviews">${filedPictures.value.map((address, position) => pictureTile(address, `申诉证据截图${position + 1}`))}</div>`,
  );
}

export function closeAppealPage() {
  closeLayer(byId("appealPage"));
  // Dropped while `opened` still refers to the form. Clearing it afterwards tells a filing under
  // way that its page is gone.
  opened?.pictures.drop();
  opened = undefined;
}

/** The server keeps both parts of the reason in one text, "审核结果有误：…". */
function filedReason({ appeal }: ServerApplication): [reason: string, description: string] {
  // In "审核结果有误：图片清楚" the colon is at index 6, so the first six characters are the reason and the
  // rest from index 7 the description. Further colons stay in the description, as only the first
  // is looked for.
  const { reason = "" } = appeal ?? {};
  const colon = reason.indexOf("：");
  return [reason.slice(0, colon), reason.slice(colon + 1)];
}

function countDescription() {
  // Counts the raw text, including spaces at the ends that `fileAppeal` trims away.
  byId("appealDescriptionCount").textContent = String(descriptionField().value.length);
}

/**
 * Looked up anew at each call and not stored, so a status that has changed since opening is seen.
 * Undefined when no appeal is open or the sign-up is not found.
 */
const openApplication = () => opened && applicationById(opened.applicationId);
const descriptionField = () => byId<HTMLTextAreaElement>("appealDescription");
/**
 * Empty when nothing is chosen, which `fileAppeal` refuses.
 */
const chosenReason = () => reasonChoices().find(({ checked }) => checked)?.value ?? "";
/**
 * Copied into an array because a node list has no `find`.
 */
const reasonChoices = () => [...document.querySelectorAll<HTMLInputElement>('[name="appealReason"]')];
