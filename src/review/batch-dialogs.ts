/*
 * Asks for confirmation before several submissions are approved together. Two entry points take
 * what is ticked on a board and a third reads what waits on one task; an empty selection ends
 * there with a message. They meet in a shared dialog that holds the gathered array from question
 * to approval, so the count and sum shown belong to the very submissions that are sent. After
 * success the ticks are cleared and the user is told how many went through.
 */
import { yuan } from "../../rules/money";
import { unitRewardCents } from "../../rules/task-charges";
import { isRefusal } from "../client/api-error";
import { html } from "../common/markup";
import { publisherPage } from "../publisher/publisher-page";
import { readAll, type Submission } from "../publisher/submissions";
import { isInFront } from "../publisher/view-states";
import { closeDialog, dialogButtons, openDialog } from "../shell/dialog";
import { setOut } from "../shell/place";
import { notify, showToast } from "../shell/toast";
import { openAllReviews } from "./all-reviews";
import { endSelecting, type ReviewBoard, reviewBoards, tickedSubmissions } from "./board";
import { approveAll } from "./decisions";

export function askToApproveBatch(board: ReviewBoard) {
  const selection = tickedSubmissions(board);
  if (selection.length === 0) return showToast("请先选择需要通过的订单");
  askToApproveAll(
    selection,
    "确认批量审核",
    `将把选中的 ${selection.length} 个待审核订单全部通过并立即发放佣金。请确认已核对任务资料，操作完成后不可撤销。`,
    { name: "workspace-batch-approve", label: "通过选中订单" },
  );
}

export function askToApproveTicked(board: ReviewBoard) {
  const selection = tickedSubmissions(board);
  if (selection.length === 0) return showToast("请先选择待审核提交");
  // Ticks on the list of all tasks can span several tasks, so distinct ids are counted. Task ids
  // a, a, b give 2 and the extra sentence; a, a give 1 and no sentence.
  const taskCount = new Set(selection.map(({ taskId }) => taskId)).size;
  const origin = taskCount > 1 ? `已选择的提交来自 ${taskCount} 个任务。` : "";
  askToApproveAll(
    selection,
    "批量审核通过",
    `${origin}将通过已选择的 ${selection.length} 项提交并立即结算。请确认已逐项核对验证资料；未操作的提交到达审核截止时间后仍会由系统自动通过。`,
    { name: "bulk-approve", label: "确认通过" },
  );
}

/** All that wait on a task. They are read first, so this is the `run` of an action. */
export async function askToApproveTask(taskId: string) {
  // Must be taken before the read is awaited, because it is asked afterwards whether the user is
  // still where the action began. Without it the dialog could open over another page.
  const isStillHere = setOut();
  const waiting = await readAll(taskId, "pending");
  if (!isStillHere()) return;
  if (waiting.length === 0) {
    const draw = () => html`<p>当前任务暂无未审核记录，无需进行一键审核。</p>
<button type="button" class="btn primary wide" data-publisher-dialog="close">知道了</button>`;
    return openDialog({ title: "一键审核", draw });
  }
  askToApproveAll(
    waiting,
    "一键审核警告",
    `此操作会将本任务全部未审核任务直接审核通过，并立即发放佣金，共 ${waiting.length} 条。操作不可撤销，请确认已经核对任务情况。`,
    { name: "task-bulk-approve", label: "确认全部通过并发放佣金", taskId },
  );
}

interface Confirmation {
  name: "workspace-batch-approve" | "bulk-approve" | "task-bulk-approve";
  label: string;
  /**
   * Set only for the approval of a whole task; without it the button gets no `data-task-id`.
   */
  taskId?: string;
}

/** What is approved is what the dialog has counted; whatever comes in meanwhile goes on waiting. */
function askToApproveAll(
  submissions: Submission[],
  title: string,
  text: string,
  { name, label, taskId }: Confirmation,
) {
  const button = html`<button type="button" class="btn primary" data-publisher-dialog="${name}" ${taskId && html`data-task-id="${taskId}"`}>${label}</button>`;
  // View and board are noted while the question is put. By the time `confirm` runs, another page
  // may be shown, and its ticks must not be cleared instead.
  const view = publisherPage.shown();
  const board = reviewBoards.shown();
  const prices = submissions.map(({ taskSnapshot }) => unitRewardCents(taskSnapshot));
  // One price of zero or less makes this `false` and the dialog leaves the total out, since a
  // partial sum would mislead. Prices of 150 and 250 cents give `yuan(400)`.
  const sum = prices.every((cents) => cents > 0) && yuan(prices.reduce((total, cents) => total + cents, 0));
  openDialog({
    title,
    draw: () => html`<p>${text}</p>${sum && html`<p>赏金合计 <b>${sum}</b></p>`}${dialogButtons(button)}`,
    async confirm(dialog) {
      await approveAll(submissions).catch((error) => {
        // Its count no longer holds. What still waits stays selected for the next dialog.
        if (isRefusal(error)) closeDialog(dialog);
        // Thrown on so that the steps below, which report success and clear the ticks, are
        // skipped.
        throw error;
      });
      closeDialog(dialog);
      if (board) endSelecting(board);
      // A user who has moved on during the request is not pulled back to the list.
      if (!__DEMONSTRATION__ && isInFront(view)) openAllReviews();
      notify(approvedText(name, submissions.length));
    },
  });
}

function approvedText(way: Confirmation["name"], count: number): string {
  // `way` matters only in a demonstration. There, "bulk-approve" with 3 gives "已批量通过 3 项".
  if (!__DEMONSTRATION__) return `已通过 ${count} 条真实审核记录`;
  if (way === "workspace-batch-approve") return `已通过 ${count} 个订单并发放佣金`;
  return `已批量通过 ${count} ${way === "task-bulk-approve" ? "条待审核" : "项"}`;
}
