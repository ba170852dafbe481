/*
 * Puts the questions that come before one submission is approved, rejected or approved after a
 * rejection. Each dialog hands its decision to `carryOut`, which sends it, looks for the next
 * submission and closes the dialog. If the user is still on the same page it then moves on, and it
 * returns the words that the approve and reject dialogs append to their notice. Errors are passed
 * on, with some refusals closing the dialog first because its question is out of date.
 */
import { REJECTION_TOO_SHORT, SHORTEST_REASON } from "../../contract/choices";
import { MOST_REJECTIONS } from "../../rules/applications";
import { APPEAL_HOURS, RESUBMIT_HOURS } from "../../rules/deadlines";
import { isRefusal } from "../client/api-error";
import { draftPictures } from "../client/form-drafts";
import { byId, icon } from "../common/dom";
import { html } from "../common/markup";
import { proofsOf } from "../publisher/proofs";
import { publisherPage } from "../publisher/publisher-page";
import { memberName, type Submission } from "../publisher/submissions";
import { isInFront } from "../publisher/view-states";
import { closeDialog, type Dialog, dialogButtons, openDialog, typedInDialog } from "../shell/dialog";
import { pictureForm } from "../shell/picture-form";
import { dataUrlOf } from "../shell/pictures";
import { notify } from "../shell/toast";
import { type Decision, decideSubmission, rejectionDraft } from "./decisions";
import { findNext, openNext } from "./next-submission";
import { submissionPages } from "./submission-page";

export function askToApprove(submission: Submission) {
  // Counts the proofs that carry a problem when the dialog is asked for. The number only adds a
  // warning; approval stays possible.
  const unseen = proofsOf(submission).filter(({ problem }) => problem).length;
  const draw = () => html`<i class="glyph ok review-mark">${icon("check")}</i>
<p>通过后将立即结算任务奖励，此操作不能撤销。确认该会员提交的验证资料符合任务要求？</p>
${unseen > 0 && html`<p class="note">有 ${unseen} 张验证图未能加载，建议重试并核对后再通过</p>`}
<div class="actions even">
  <button type="button" class="btn" data-publisher-dialog="close">再看看</button>
  <button type="button" class="btn primary" data-submission-decision="approve" data-submission-id="${submission.id}">确认通过</button>
</div>`;
  openDialog({
    title: "确认通过",
    draw,
    confirm: async (dialog) => {
      const whatNext = await carryOut(submission, dialog, async () => ({ decision: "approve" }));
      notify(`审核通过，真实结算已完成${whatNext}`);
    },
  });
}

/**
 * Shared by the dialog's field, its label and `fillInReason`, which finds the field by this id.
 */
const REASON = "publisherReviewRejectReason";

/**
 * The keys are the chips' labels, the values the text put into the reason. `fillInReason`
 * recognises an earlier choice by these exact values, and takes the first that matches, so no
 * value should be the ending of another.
 */
const quickReasons = {
  缺少账号标识: "请补充完整结果页和账号标识",
  图片不清晰: "资料不清晰，请重新提交",
  内容不符: "提交内容与任务要求不一致",
};

export function askToReject(submission: Submission) {
  // The key contains the revision, so a proof handed in anew does not start with the reason and
  // pictures meant for the one before.
  const draft = rejectionDraft(submission);
  const pictures = pictureForm({
    most: 3,
    pack: dataUrlOf,
    ids: { picker: "publisherRejectEvidenceInput", previews: "publisherRejectEvidenceList" },
    name: "驳回证据",
    addText: "上传图片",
    removeAttribute: "data-review-reject-evidence-remove",
    draft: draftPictures(draft),
  });
  // This rejection is not yet in `rejectionCount`, hence the minus one. If the limit were 3,
  // counts 0 and 1 would promise another try, while 2 makes this the last rejection and leaves
  // only the appeal.
  const whatFollows =
    submission.rejectionCount < MOST_REJECTIONS - 1
      ? `会员可在${RESUBMIT_HOURS}小时内重新提交，届时未按时审核将自动通过并付款。`
      : `驳回后会员不能再修改，只能在${APPEAL_HOURS}小时内申诉。`;
  const draw = () => html`<p>请客观说明未通过原因，会员将收到原文和上传的证据图片。${whatFollows}</p>
<div class="review-rejection stack" data-draft="${draft}">
  <div class="head"><label for="${REASON}">不通过理由</label><small>* 必填，至少${SHORTEST_REASON}个字</small></div>
  <div class="chips wrap">${Object.entries(quickReasons).map(([label, reason]) => html`<button type="button" data-review-reject-reply="${reason}">${label}</button>`)}</div>
  <div class="field"><textarea id="${REASON}" maxlength="1000" required placeholder="请具体说明哪项资料不符合要求"></textarea></div>
  <div class="head"><span>图片证据 <small>选填</small></span><small id="publisherRejectEvidenceCount">${pictures.count()}/3</small></div>
  ${pictures.draw()}
</div>
${dialogButtons(html`<button type="button" class="btn danger" data-submission-decision="reject" data-submission-id="${submission.id}">确认不通过</button>`)}`;
  openDialog({
    title: "不通过原因",
    draw,
    left: pictures.drop,
    confirm: async (dialog) => {
      // Trimmed before it is measured, so spaces do not help to reach the shortest length. Too
      // short a reason returns before anything is sent and leaves the dialog open with the cursor
      // in the field.
      const reason = typedInDialog(REASON).trim();
      if (reason.length < SHORTEST_REASON) {
        byId(REASON).focus();
        return notify(REJECTION_TOO_SHORT);
      }
      // Passed on as a function: `carryOut` notes the current view first and only then has the
      // pictures packed, which may take time.
      const rejection = async () => ({
        decision: "reject" as const,
        reason,
        evidence: await pictures.packed(),
      });
      // Only status 409 closes the dialog here. After other errors this step leaves it alone.
      const whatNext = await carryOut(submission, dialog, rejection).catch((error) => {
        // The proof has been decided on meanwhile. The page behind the dialog shows how.
        if (isRefusal(error) && error.status === 409) closeDialog(dialog);
        throw error;
      });
      notify(`已驳回并写入真实审核记录${whatNext}`);
    },
  });
  // The field exists only once the dialog has been opened, so this has to come last.
  byId(REASON).focus();
}

/** It takes the place of another quick reason, and stands behind what was typed. */
export function fillInReason(reason: string) {
  const field = byId<HTMLTextAreaElement>(REASON);
  const shown = field.value.trimEnd();
  // Looks only at the end of the text, where an earlier click has put its reason. With "Blurred"
  // on one line and "资料不清晰，请重新提交" below it, that second line is cut off, "Blurred" stays, and the
  // new reason goes on the line after it.
  const earlier = Object.values(quickReasons).find((quick) => shown.endsWith(quick)) ?? "";
  const typed = shown.slice(0, shown.length - earlier.length).trimEnd();
  field.value = typed ? `${typed}\n${reason}` : reason;
  // Drafts follow this event: without it the inserted reason would not be kept.
  field.dispatchEvent(new Event("input", { bubbles: true }));
  field.focus();
}

export function askToReapprove(submission: Submission) {
  // A locked submission is in its appeal period, any other in the period for handing in again.
  const period = submission.locked ? "申诉" : "补交";
  const draw =
    () => html`<p>${memberName(submission)} 的任务单仍在${period}期内，名额尚未释放。确认后将直接改为已通过，<b>不会重复占用名额</b>，并立即结算对应赏金与服务费。该操作会写入审核记录。</p>
${dialogButtons(html`<button type="button" class="btn primary" data-publisher-dialog="submission-reapprove" data-submission-id="${submission.id}">确认通过并结算</button>`)}`;
  openDialog({
    title: "重新审核通过",
    draw,
    confirm: async (dialog) => {
      // Uses the same approval as `askToApprove`. As the submission is not pending,
      // `decideSubmission` sends `onlyIfPending` as false. Any refusal closes the dialog, not just
      // a 409.
      await carryOut(submission, dialog, async () => ({ decision: "approve" })).catch((error) => {
        // The proof has been corrected or the sign-up closed meanwhile, so pressing again would only be refused
        // again.
        if (isRefusal(error)) closeDialog(dialog);
        throw error;
      });
      notify("重新审核通过并完成真实结算");
    },
  });
}

/** Decides and moves on, unless the user has done so himself. Gives the words for where he is now. */
async function carryOut(submission: Submission, dialog: Dialog, decision: () => Promise<Decision>) {
  // Both are noted before the first wait, since afterwards they might name a page that the user
  // has turned to meanwhile.
  const view = publisherPage.shown();
  const page = submissionPages.shown();
  const decided = await decideSubmission(submission, await decision());
  // Awaited while the dialog is still open, so the search is over before `openNext` is called
  // below.
  const isQueueKnown = await findNext(decided);
  closeDialog(dialog);
  // The user has gone elsewhere. The page he left gets the decided submission, so that it is up to
  // date when he returns, and nothing is opened over his new place.
  if (!isInFront(view)) {
    page?.record.set(decided);
    return "";
  }
  closeDialog();
  if (openNext(decided).advanced) return "，已自动进入下一条";
  // That the queue is finished is claimed only when it could be read; otherwise nothing is added
  // to the notice.
  return isQueueKnown ? "，本任务待审核已处理完" : "";
}
