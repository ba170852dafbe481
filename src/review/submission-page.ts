import { MOST_REJECTIONS } from "../../rules/applications";
import { infoText, submissionText } from "../../rules/submissions";
import { type Remote, refresh, remote } from "../client/remote";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { shortTimeText, stampText } from "../common/time-text";
import { barredMembers, isBarred } from "../publisher/barred-members";
import { isLoading, keepProofsOf, loadProofs, type ProofFile, proofsOf } from "../publisher/proofs";
import { publisherPage } from "../publisher/publisher-page";
import {
  listedSubmission,
  memberName,
  memberNumber,
  readSubmission,
  type Submission,
  submissionList,
} from "../publisher/submissions";
import { viewStates } from "../publisher/view-states";
import { closeDialog } from "../shell/dialog";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { tileAddress } from "../shell/pictures";
import { memberAvatar, statusText, textHeading, timeLeftText } from "./submission-texts";

interface Opened {
  record: Remote<Submission | undefined>;
  /** What has happened to it while it was on the screen */
  news?: "handed-in-anew" | "decided";
}

export const submissionPages = viewStates<Opened>();

export const shownSubmission = () => submissionPages.shown()?.record.value;

/** What waits on the submission's task, the oldest first */
export const queueOf = ({ taskId }: { taskId: string }) => submissionList(taskId, "pending");

const SHORT_QUEUE = 10;

/** Opens at once, with what a list has told if there is one. From one submission it turns to the other. */
export function openSubmission(id: string, listed = listedSubmission(id)) {
  const opened: Opened = { record: remote(() => readSubmission(id), undefined, { follow }) };

  function follow(now: Submission | undefined, before: Submission | undefined) {
    if (!now || !before || (now.revision === before.revision && now.status === before.status)) return;
    opened.news = now.status === "pending" ? "handed-in-anew" : "decided";
    // An open dialog is about the submission as it was before.
    if (submissionPages.shown() === opened) closeDialog();
  }

  async function read() {
    void refresh(barredMembers);
    void loadAhead();
    await opened.record.read();
    void loadAhead();
    const queue = opened.record.value && queueOf(opened.record.value);
    // A long queue is not read again for each of its submissions, unless it has proved to be out of date.
    if (queue && (!listed || opened.news || queue.items.length <= SHORT_QUEUE)) await refresh(queue);
    void loadAhead();
  }

  if (listed) opened.record.set(listed);
  const withRecord = (draw: (submission: Submission) => Markup) =>
    opened.record.value && draw(opened.record.value);
  (submissionPages.shown() ? publisherPage.replace : publisherPage.open)(
    submissionPages.with(opened, {
      kind: "submission",
      id,
      title: "任务审核",
      headButton: () => pager(opened.record.value),
      draw: () => whenRead(opened.record, () => html`${withRecord((record) => drawPage(record, opened))}`),
      foot: () => opened.record.value && dock(opened.record.value, opened),
      read,
      // Frees the pictures, but only after the next submission, if any, has opened: those fetched for it are kept.
      left: () => queueMicrotask(loadAhead),
    }),
  );
}

/** The pictures on the screen, and then those that a decision or a turn of the page will show. */
async function loadAhead() {
  const shown = shownSubmission();
  if (!shown) return keepProofsOf([]);
  const queue = shown.status === "pending" ? queueOf(shown).items : [];
  const position = queue.findIndex(({ id }) => id === shown.id);
  const ahead = [queue.find(({ id }) => id !== shown.id), queue[position + 1]].flatMap((next) => next ?? []);
  keepProofsOf([shown, ...ahead, ...queue.slice(Math.max(0, position - 1), position + 1)]);
  await loadProofs(shown);
  if (shownSubmission()?.id === shown.id) await Promise.all(ahead.map(loadProofs));
}

/** The pager turns to the next submission that waits, and says whose it is. From a decided one it leads nowhere. */
function pager(submission: Submission | undefined): Markup {
  const state = submission?.status !== "pending" && html`disabled`;
  return html`<span class="review-heard" role="status">${submission && memberName(submission)}</span>
<button type="button" class="pager prev" data-review-navigate="prev" aria-label="上一条待审核记录" ${state}>${icon("back", "small")}</button>
<button type="button" class="pager" data-review-navigate="next" aria-label="下一条待审核记录" ${state}>${icon("next", "small")}</button>`;
}

function drawPage(submission: Submission, { news }: Opened): Markup {
  const { status, rejectionCount, taskSnapshot, registeredAt, submittedAt } = submission;
  const isMemberBarred = isBarred(submission.memberId);
  // After the last rejection only an appeal leads back here: nothing was handed in anew.
  const isReturned = status === "pending" && rejectionCount === MOST_REJECTIONS;
  return html`${isReturned && html`<p class="note info" role="alert">平台认定会员申诉成立，请重新审核。再次驳回后申诉又成立的，将直接审核通过并付款。</p>`}
${news === "handed-in-anew" && !isReturned && html`<p class="note info" role="alert">会员已重新提交资料，请核对最新内容后再审核</p>`}
<section class="card">
  <div class="summary middle">
    ${memberAvatar(submission)}
    <div><h3>${memberName(submission)}</h3><small>${dotted(`用户ID：${memberNumber(submission)}`, taskSnapshot.bountyName || taskSnapshot.title)}</small></div>
    <button type="button" class="btn small" data-submission-contact>${icon("chat", "small")}联系会员</button>
  </div>
  <dl class="bill">
    <div><dt>报名时间</dt><dd>${stampText(registeredAt)}</dd></div>
    <div><dt>提交时间</dt><dd>${stampText(submittedAt)}</dd></div>
  </dl>
</section>
${
  status === "pending"
    ? html`<p class="note review-deadline">${[
        icon("clock", "small"),
        html`<span>${timeLeftText(submission)}</span>`,
        html`<span>${isReturned ? "申诉成立" : rejectionCount > 0 ? `第${rejectionCount}次补交` : "首次提交"}</span>`,
      ]}</p>${!isReturned && submission.rejectionReason && outcome(submission)}`
    : outcome(submission)
}
${submittedAt || status === "pending" ? html`${gallery(proofsOf(submission))}${writtenText(submission)}` : html`<p class="card fine">会员尚未提交任务资料。</p>`}
<button type="button" class="btn ${isMemberBarred ? "danger on" : "quiet"}" data-submission-risk="blacklist" aria-pressed="${String(isMemberBarred)}">${icon("ban", "small")}${isMemberBarred ? "已拉黑会员" : "拉黑会员"}</button>`;
}

/** More than two lines on a phone: an answer that is read, not looked for */
const LONG_ANSWER = 40;

function writtenText(submission: Submission): Markup {
  const text = submissionText(submission);
  const answers = submission.payload?.stepValues ?? [];
  const copy =
    text &&
    html`<button type="button" class="btn small" data-review-copy-text="true">${icon("copy", "small")}复制</button>`;
  if (answers.length > 0) {
    const told = answers.map(
      ({ type, label, value }) =>
        html`<div class="review-answer"><h3>${label || (type === "phone" ? "收集手机号" : "收集信息")}</h3><b class="lines ${value.length > LONG_ANSWER && "long"}">${value}</b></div>`,
    );
    const note = submission.payload?.note.trim();
    // Our app sends the answers as the note too, and some servers keep it.
    const ownNote = note && note !== infoText(answers) && html`<p class="fine lines">${note}</p>`;
    return html`<section class="card"><div class="summary"><div class="stack">${told}${ownNote}</div>${copy}</div></section>`;
  }
  return html`<section class="card review-text">
  <header class="head"><h3>${textHeading(submission)}</h3></header>
  <p class="row boxed"><span class="lines">${text || "未填写文字内容"}</span>${copy}</p>
</section>`;
}

function outcome(submission: Submission): Markup {
  const { status, rejectionReason, rejectionEvidence, resubmitDeadline, appealDeadline } = submission;
  const heldUntil = status === "member_rejected" && (resubmitDeadline ?? appealDeadline);
  // An approval after a correction has nothing to do with the reason of the time before.
  const isRejected = status !== "approved" && rejectionReason !== "";
  const pictures = rejectionEvidence.map(
    (address, at) =>
      html`<button type="button" class="tile" data-review-evidence="${address}"><img src="${tileAddress(address)}" alt="驳回证据${at + 1}" loading="lazy"></button>`,
  );
  return html`<section class="card stack">${
    status === "pending"
      ? html`<p class="lines review-asked" tabindex="0">上次驳回原因：${rejectionReason}</p>`
      : html`<h3>审核结果</h3><p class="lines">${statusText(submission)}${isRejected && `：${rejectionReason}`}</p>`
  }
${heldUntil && html`<small>会员可在 ${shortTimeText(heldUntil)} 前${resubmitDeadline ? "重新提交" : "申诉"}，期间名额和赏金继续保留</small>`}
${isRejected && pictures.length > 0 && html`<div class="tiles review-gallery">${pictures}</div>`}</section>`;
}

function gallery(proofs: ProofFile[]): Markup {
  return html`<section class="card">
  <header class="head"><h3>验证资料</h3><small>${proofs.length} 张</small></header>
  ${proofs.length > 0 ? html`<div class="tiles review-gallery ${proofs.length < 3 && "few"}">${proofs.map(tile)}</div>` : html`<p class="fine">会员未提交图片凭证，请结合填写内容核验。</p>`}
</section>`;
}

function tile({ address, problem }: ProofFile, position: number): Markup {
  const number = position + 1;
  const content = address
    ? html`<button type="button" class="tile tall" data-review-proof-open="${position}" aria-label="放大查看验证图${number}">${[
        html`<img src="${address}" alt="会员提交的验证图${number}" loading="lazy">`,
        html`<i class="badge">${number}</i>`,
      ]}</button>`
    : problem
      ? html`<button type="button" class="tile tall" data-review-proof-retry title="${problem}">${icon("refresh")}加载失败<small>点击重试</small></button>`
      : html`<p class="tile tall" role="status">正在加载…</p>`;
  return html`<figure>${content}<figcaption>验证图 ${number}</figcaption></figure>`;
}

/** Nothing is decided before its pictures have come, or have failed to. */
function dock(submission: Submission, { news }: Opened): Markup | undefined {
  if (submission.status !== "pending") {
    return (
      news && html`<button type="button" class="btn primary wide" data-review-advance>继续审核下一条</button>`
    );
  }
  const waits = proofsOf(submission).some(isLoading) && html`disabled`;
  return html`<button type="button" class="btn danger wide" data-review-reject-open ${waits}>不通过</button>
<button type="button" class="btn primary wide" data-review-approve-open="true" ${waits}>通过</button>`;
}
