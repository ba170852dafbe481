/*
 * Runs two dialogs over the list of sign-ups: the question before one is given up, and the reason
 * why one was rejected. The first shares a variable with the action that sends the cancellation:
 * opening sets it, closing clears it, and confirming reads it. The second keeps nothing here; it
 * is drawn from the record it is given and can lead on to the dispute.
 */
import type { ServerApplication } from "../../contract/applications";
import { byId, onInside } from "../common/dom";
import { html } from "../common/markup";
import { fullTimeText } from "../common/time-text";
import { closeDialog, openDialog } from "../shell/dialog";
import { openEntry } from "../shell/entries";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { tileAddress } from "../shell/pictures";
import { syncTask, taskById } from "../tasks/tasks";
import { nameOf, pillText } from "./application-texts";

/** What lies over 我的报名: giving up a sign-up, and why one was rejected. */
export function startApplicationDialogs() {
  closesBy(byId("applicationsCancelDialog"), '[data-applications-cancel="close"]', closeApplicationsCancel);
  // Listens on the sheet itself, since the button exists only while an appealed sign-up is drawn
  // inside it.
  onInside(byId("mineSheet"), "click", "[data-applications-dispute]", ({ dataset }) => {
    closeDialog("mineSheet");
    openEntry("order-dispute", { id: dataset.applicationsDispute });
  });
}

/** The sign-up that the open dialog asks about */
export let pendingCancel: ServerApplication | undefined;

export async function askToCancel(application: ServerApplication) {
  const { taskId, taskSnapshot } = application;
  // Can be called again to put a warning into the same sentence. Using textContent keeps a title
  // with angle brackets plain text.
  const ask = (warning = "") => {
    byId("applicationsCancelText").textContent =
      `取消“${taskSnapshot.title}”后，本次进度和倒计时将失效，${warning}确定取消报名吗？`;
  };
  // Set before the layer opens, because the confirm button acts on whatever stands here.
  pendingCancel = application;
  // Asks at once without a warning, so a slow or failed read of the task does not hold the dialog
  // back.
  ask();
  openLayer(byId("applicationsCancelDialog"));
  // Whoever cancels to begin anew would lose the task where it takes nobody.
  await syncTask(taskId).catch(() => {});
  // After a failed read this can be an older copy or nothing. With nothing the question stays as
  // it is.
  const task = taskById(taskId);
  const isClosed = task && (task.status !== "active" || task.outsideHours);
  // During the wait the dialog may have been closed or opened for another sign-up, whose text must
  // not be overwritten.
  if (isClosed && pendingCancel === application) ask("任务现在不接受报名，取消后可能不能重新报名，");
}

/**
 * Clearing the variable is also what stops a late warning from being written.
 */
export function closeApplicationsCancel() {
  pendingCancel = undefined;
  closeLayer(byId("applicationsCancelDialog"));
}

export function openRejectReason(application: ServerApplication) {
  const { rejectionReason, rejectionEvidence, reviewedAt, appeal, status } = application;
  openDialog({
    frame: "mineSheet",
    title: "悬赏主驳回理由",
    // The appeal and its button need both the status and the appeal record. Where the reason or
    // the pictures are absent a sentence says so, while an absent review time is simply left out.
    draw: () => html`<div class="stack"><div class="row compact"><span><small>任务名称</small><b>${nameOf(application)}</b></span><i class="pill rejected">${pillText(application)}</i></div>
<div class="boxed"><small>悬赏主驳回说明</small><p>${rejectionReason || "悬赏主未填写具体驳回说明"}</p></div>
${
  status === "appealed" &&
  appeal &&
  html`<div class="boxed"><small>我的申诉 · ${fullTimeText(appeal.createdAt)}</small><p>${appeal.reason}</p></div>
<button type="button" class="btn soft wide" data-applications-dispute="${appeal.id}">进入辩诉</button>`
}
<h3>驳回图片凭证</h3>
${
  rejectionEvidence.length > 0
    ? html`<div class="tiles" style="--columns: 3">${rejectionEvidence.map(evidenceTile)}</div>`
    : html`<small>悬赏主本次未上传图片凭证</small>`
}
${reviewedAt && html`<small>驳回时间：${fullTimeText(reviewedAt)}</small>`}</div>`,
  });
}

/**
 * Handed to map, which supplies the address and its index. The link leads to the full picture; the
 * tile shows the address made for small views.
 */
function evidenceTile(address: string, position: number) {
  // The index starts at 0, so the first picture is labelled 1.
  const number = position + 1;
  return html`<a href="${address}" target="_blank" rel="noopener" aria-label="打开驳回凭证${number}"><figure>${[
    html`<span class="tile"><img src="${tileAddress(address)}" alt="驳回凭证${number}" loading="lazy"></span>`,
    html`<figcaption>查看驳回凭证 ${number}</figcaption>`,
  ]}</figure></a>`;
}
