/*
 * Draws the review page of one task: tabs for the groups, rows of submissions and, while
 * selecting, a bar for approving several at once. The state is kept in a ReviewBoard, which holds
 * the group on show, whether selecting is on and what is ticked. The drawing methods only read the
 * board, and the exported ones at the end change it. Buttons carry their action and submission id
 * in data attributes, so those names are part of the contract with the click handlers.
 */
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { stampText } from "../common/time-text";
import { ownTask, ownTaskSource } from "../publisher/own-tasks";
import { emptyState } from "../publisher/parts";
import { publisherPage } from "../publisher/publisher-page";
import {
  type Group,
  groupNames,
  groups,
  memberName,
  memberNumber,
  rewindLists,
  type Submission,
} from "../publisher/submissions";
import { redraw } from "../shell/redraw";
import { showToast } from "../shell/toast";
import {
  countIn,
  drawRows,
  endSelecting,
  isTicked,
  newBoard,
  type ReviewBoard,
  readBoard,
  reviewBoards,
  shownList,
  tick,
  tickedSubmissions,
  turnTo,
} from "./board";
import { DEADLINE_NOTE, memberAvatar, methodText, submissionPill } from "./submission-texts";

/** The lists of one task. Where they are on the way already, they are returned to. */
export function openTaskReviews(taskId: string, group: Group, open = publisherPage.open) {
  // A function and not a value, so that each call looks up the task's present counts instead of
  // those from when the page opened.
  const counts = () => ownTask(taskId)?.applicationCounts;
  const board = newBoard({ taskId, counts, readCounts: ownTaskSource(taskId).read }, group);
  open(
    reviewBoards.with(board, {
      kind: "task-reviews",
      id: taskId,
      title: "任务审核",
      headButton: () => headLink(board),
      top: () => tabs(board),
      draw: () => drawList(board),
      foot: () => batchBar(board),
      read: () => readBoard(board),
      left: () => rewindLists(taskId),
      takesBack() {
        // Taken before endSelecting is called, because the result must tell whether selecting was
        // on when the step back was asked for.
        const { isSelecting } = board;
        endSelecting(board);
        return isSelecting;
      },
    }),
  );
  // The board on show can be an earlier one that was returned to, so the group is turned on that
  // one. The board made above serves only if none is shown.
  turnTo(reviewBoards.shown() ?? board, group);
}

function headLink({ group, isSelecting }: ReviewBoard): Markup {
  // The label is also the value of data-workspace-link, so a change of wording changes what a
  // click handler sees. The approved group comes first, even while selecting; the doing and failed
  // groups have a button only while selecting.
  const text = group === "approved" ? "导出数据" : isSelecting ? "放弃" : group === "pending" && "批量审核";
  return html`${text && html`<button type="button" class="publisher-workspace-link" data-workspace-link="${text}">${text}</button>`}`;
}

function tabs(board: ReviewBoard): Markup {
  const tab = (group: Group) =>
    html`<button type="button" class="${group === board.group && "on"}" data-workspace-view="${group}"
  aria-pressed="${String(group === board.group)}">${groups[group].label} <small>${countIn(board, group)}</small></button>`;
  return html`<nav class="tabs" aria-label="任务审核状态">${groupNames.map(tab)}</nav>`;
}

const notes: Record<Group, string> = {
  doing: "展示已报名且正在执行的会员",
  pending: DEADLINE_NOTE,
  approved: "展示当前任务已审核通过的记录",
  failed: "仅展示名额尚未释放、仍可处理的未通过订单",
};

const archived = "名额释放后的任务单已自动归档，不再显示在未通过列表。";
const emptyTexts: Record<Group, string> = {
  doing: "当前没有会员正在执行任务，有人报名后会显示在这里。",
  pending: "当前没有需要处理的提交，可切换其他状态查看。",
  approved: archived,
  failed: archived,
};

function drawList(board: ReviewBoard): Markup {
  const { label } = groups[board.group];
  const empty = emptyState("inbox", `${label}暂无记录`, emptyTexts[board.group]);
  return html`<p class="review-note">${notes[board.group]}</p>
<section class="card flush" aria-label="${label}任务单">${drawRows(board, (submission) => row(board, submission), empty)}</section>`;
}

/** The button that opens it covers the whole row; the others lie over it. */
function row(board: ReviewBoard, submission: Submission): Markup {
  const { id, status, submittedAt, registeredAt, reviewedAt } = submission;
  const name = memberName(submission);
  // Ticks show only while selecting is on, so the row's look and the verb in its labels stay in
  // step with the mode.
  const isOn = board.isSelecting && isTicked(board, submission);
  const verb = board.isSelecting ? (isOn ? "取消选择" : "选择") : "查看";
  // A review time on a record that is pending or doing is not shown.
  const isDecided = reviewedAt && status !== "pending" && status !== "doing";
  return html`<div class="review-row ${isOn && "selected"}" data-key="${id}">
  <button type="button" class="review-open" data-submission-open="${id}" aria-label="${verb} ${name} 的任务单"></button>
  ${
    board.isSelecting
      ? html`<button type="button" class="review-check ${isOn && "on"}" data-workspace-batch-id="${id}"
  aria-pressed="${String(isOn)}" aria-label="${verb} ${name}"><i>${isOn && icon("check", "small")}</i></button>`
      : memberAvatar(submission)
  }
  <div class="review-who">
    <p><b>${name}</b><small>ID:${memberNumber(submission)}</small></p>
    <small>${submittedAt ? "提交" : "报名"}时间：<span>${stampText(submittedAt ?? registeredAt)}</span></small>
    ${isDecided && html`<small>审核时间：<span>${stampText(reviewedAt)}</span></small>`}
  </div>
  <div class="review-state">${[
    submissionPill(submission),
    html`<small>${methodText(submission)}</small>`,
    status === "member_rejected" &&
      html`<button type="button" class="btn small soft" data-submission-reapprove="${id}">重新通过</button>`,
  ]}</div>
  ${icon("next", "small")}
</div>`;
}

const BATCH_LIMIT = 30;
const sayLimit = () => showToast(`单次最多选择 ${BATCH_LIMIT} 个订单`);
/**
 * Selecting all reaches no further than these rows: of 45 listed submissions it takes the first
 * 30, in the order of the list.
 */
const firstBatch = (board: ReviewBoard) => shownList(board).items.slice(0, BATCH_LIMIT);

function isAllSelected(board: ReviewBoard): boolean {
  const first = firstBatch(board);
  // The length is checked because every() is true for an empty list, which would otherwise offer
  // to undo a selection that does not exist.
  return first.length > 0 && first.every((submission) => isTicked(board, submission));
}

function batchBar(board: ReviewBoard): Markup | undefined {
  if (!board.isSelecting) return undefined;
  const { length } = tickedSubmissions(board);
  return html`<button type="button" class="review-all" data-workspace-batch-all
  ${!shownList(board).isRead && html`disabled`}>${isAllSelected(board) ? "取消全选" : "全选"}<small>单次最多 ${BATCH_LIMIT} 个</small></button>
<button type="button" class="btn primary review-bulk" data-workspace-batch-submit ${length === 0 && html`disabled`}>通过选中项 (${length})</button>`;
}

export function beginSelecting(board: ReviewBoard) {
  // Goes by the count of the pending group, whichever group the board is showing.
  if (countIn(board, "pending") === 0) return showToast("当前任务暂无待审核记录");
  board.isSelecting = true;
  redraw();
}

export function toggleOne(board: ReviewBoard, submission: Submission) {
  const isOn = !isTicked(board, submission);
  // The limit holds only for adding, so a tick can still be taken away when it is reached. With 30
  // ticked, one more is refused with a toast and the ticks stay as they were.
  if (isOn && tickedSubmissions(board).length >= BATCH_LIMIT) return sayLimit();
  tick(board, [submission], isOn);
}

export function toggleAll(board: ReviewBoard) {
  // Must be worked out before the ticks are cleared: afterwards nothing would count as selected,
  // and the button could never undo its own work.
  const isOn = !isAllSelected(board);
  // Drops ticks on rows beyond the first batch as well. Otherwise 5 such ticks and the 30 added
  // here would make 35, over the limit.
  board.ticked.clear();
  tick(board, firstBatch(board), isOn);
  // Says why some rows stay unticked: 31 rows bring up the toast, exactly 30 do not.
  if (isOn && shownList(board).items.length > BATCH_LIMIT) sayLimit();
}
