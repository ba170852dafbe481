/*
 * Shows the sign-ups of all own tasks in one list, with chips for the groups and ticks for
 * approving many at once. `openAllReviews` makes a board and opens its page; the page's callbacks
 * then draw from that board whenever they are called. The lists come from `submissionList` with an
 * undefined task, which stands for all tasks. `last` outlives the page so that the chosen group
 * can be returned to, until `forgetAllReviews` clears it.
 */
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { emptyState } from "../publisher/parts";
import { publisherPage } from "../publisher/publisher-page";
import {
  type Group,
  groupNames,
  groups,
  memberName,
  rewindLists,
  type Submission,
  submissionList,
} from "../publisher/submissions";
import { dotted } from "../shell/dotted";
import { ownTaskCounts } from "../tasks/own-task-counts";
import {
  countIn,
  drawRows,
  isTicked,
  newBoard,
  type ReviewBoard,
  readBoard,
  reviewBoards,
  tick,
  tickedSubmissions,
  turnTo,
} from "./board";
import { badges, DEADLINE_NOTE, submissionPill, timeLeftText } from "./submission-texts";

/** Its chip is returned to. Its ticks are not: they pay. */
let last: ReviewBoard | undefined;

/**
 * Undefined before the first opening, in which case `openAllReviews` falls back on "pending".
 */
export const groupLeft = () => last?.group;

export function forgetAllReviews() {
  last = undefined;
}

/** The sign-ups of all own tasks. A card leads to its submission's page, where the proofs are. */
export function openAllReviews(group: Group = "pending") {
  // A function, so each call sees the latest counts; it gives undefined as long as none have been
  // listed.
  const counts = () => ownTaskCounts.value.listed?.applicationCounts;
  const board = newBoard({ taskId: undefined, counts, readCounts: ownTaskCounts.read }, group);
  publisherPage.open(
    reviewBoards.with(board, {
      kind: "reviews",
      title: "任务审核",
      headButton: () => html`<button type="button" data-publisher-action="select-pending">批量选择</button>`,
      draw: () => drawList(board),
      foot: () => bulkBar(board),
      read: () => readBoard(board),
      left: () => rewindLists(undefined),
    }),
  );
  // The board on show after opening need not be the one just made, so that one is preferred. It
  // may stand at another group, hence the explicit turn to the wanted one.
  last = reviewBoards.shown() ?? board;
  turnTo(last, group);
}

function chips(board: ReviewBoard): Markup {
  // The group "failed" is written as "rejected" in the attribute. The click listener in the area
  // passes the value through `groupNamed`, so the two must agree.
  const chip = (group: Group) =>
    html`<button type="button" class="${group === board.group && "on"}"
  data-review-filter="${group === "failed" ? "rejected" : group}" aria-pressed="${String(group === board.group)}">${groups[group].label} ${countIn(board, group)}</button>`;
  return html`<div class="chips publisher-chips">${groupNames.map(chip)}</div>`;
}

/**
 * Goes by the items loaded so far, not by the count on the chip, since only loaded items can be
 * ticked.
 */
const hasWaiting = (board: ReviewBoard) =>
  board.group === "pending" && submissionList(undefined, "pending").items.length > 0;

function drawList(board: ReviewBoard): Markup {
  // Undefined means that the count is not known and hides the note; a count of 0 is still shown.
  const waiting = countIn(board, "pending");
  const empty = emptyState("inbox", "当前分类暂无记录", "新的报名与审核结果会按状态归档。");
  return html`<p class="note"><span>${DEADLINE_NOTE}</span>${waiting !== undefined && html`<span class="review-waiting">${waiting} 条待审核</span>`}</p>
${chips(board)}
<header class="head"><h2>${groups[board.group].label}提交</h2><small>逐项核对证据、提交说明与报名时间</small></header>
${hasWaiting(board) && html`<p class="review-note">勾选后可批量通过；驳回必须填写具体原因</p>`}
<div class="long-cards">${drawRows(board, (submission) => card(board, submission), empty)}</div>`;
}

function bulkBar(board: ReviewBoard): Markup | undefined {
  if (!hasWaiting(board)) return undefined;
  // With nothing ticked the number is left out instead of showing 0; with three ticked the button
  // reads "批量通过 3".
  return html`<button type="button" class="btn review-bulk" data-publisher-action="select-pending">全选待审核</button>
<button type="button" class="btn primary review-bulk" data-publisher-action="bulk-approve">批量通过 ${tickedSubmissions(board).length || ""}</button>`;
}

function card(board: ReviewBoard, submission: Submission): Markup {
  const { id, orderNo, status, submittedAt, registeredAt, rejectionReason, taskSnapshot } = submission;
  const isWaiting = status === "pending";
  const tags = badges(submission).map((badge) => html`<span class="tag">${badge}</span>`);
  const isOn = isTicked(board, submission);
  // `data-key` is how a press anywhere inside the card is traced back to its submission. The
  // checkbox appears on pending submissions only.
  return html`<article class="card stack" data-key="${id}">
  <div class="summary">${[
    html`<div>${[
      html`<h3>${taskSnapshot.title} · ${memberName(submission)}</h3>`,
      html`<small>${dotted(orderNo, `${submittedAt ? "提交" : "报名"}于 ${shortTimeText(submittedAt ?? registeredAt)}`)}</small>`,
    ]}</div>`,
    submissionPill(submission),
  ]}</div>
  ${tags.length > 0 && html`<p class="tags">${tags}</p>`}
  ${rejectionReason && html`<p class="fine copy short">最近驳回原因：${rejectionReason}</p>`}
  <div class="review-card-foot">
    ${isWaiting && html`<label><input type="checkbox" class="check" data-review-select="${id}" ${isOn && html`checked`}>${dotted("加入批量审核", timeLeftText(submission))}</label>`}
    <button type="button" class="btn small ${isWaiting && "soft"}" data-review-action="detail" data-submission-id="${id}">${isWaiting ? "审核提交" : "查看记录"}</button>
  </div>
</article>`;
}

/**
 * Turns to the pending group first, then reads page after page, each waiting for the one before,
 * until the list has no more. The ticks are set in one go at the end, so a read that fails leaves
 * the ticks as they were.
 */
export async function selectAllWaiting(board: ReviewBoard) {
  turnTo(board, "pending");
  const list = submissionList(undefined, "pending");
  await list.read();
  while (list.hasMore) await list.readMore();
  tick(board, list.items, true);
}
