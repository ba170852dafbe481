import type { OwnTask } from "../../contract/tasks";
import { byId } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { countOf, type Group, type Submission, submissionList } from "../publisher/submissions";
import { viewStates } from "../publisher/view-states";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import { longList } from "../shell/long-list";
import { redraw } from "../shell/redraw";
import { readOrTell } from "../shell/views";

/** The four lists of one task, or of all, with what is ticked in them. */
export interface ReviewBoard {
  taskId: string | undefined;
  counts: () => OwnTask["applicationCounts"] | undefined;
  readCounts: () => Promise<unknown>;
  /** As they stood when the list was read last */
  listedCounts: string;
  group: Group;
  isSelecting: boolean;
  /** With the revision: a tick is for what was handed in when it was set. */
  ticked: Set<string>;
  rows: ReturnType<typeof longList>;
}

export const reviewBoards = viewStates<ReviewBoard>();

export function newBoard(
  source: Pick<ReviewBoard, "taskId" | "counts" | "readCounts">,
  group: Group,
): ReviewBoard {
  return { ...source, group, listedCounts: "", isSelecting: false, ticked: new Set(), rows: longList() };
}

export const shownList = ({ taskId, group }: ReviewBoard) => submissionList(taskId, group);

/** No figure until it is known: what nobody reviews is paid. */
export function countIn(board: ReviewBoard, group: Group): number | undefined {
  const counts = board.counts();
  return counts && countOf(counts, group);
}

export async function readBoard(board: ReviewBoard) {
  await readTogether({ read: board.readCounts }, shownList(board));
  board.listedCounts = JSON.stringify(board.counts());
}

/** Rows are read again only when the counts above them have changed. */
export async function readBoardNews() {
  const board = reviewBoards.shown();
  await board?.readCounts();
  if (board && JSON.stringify(board.counts()) !== board.listedCounts) await readBoard(board);
}

export function turnTo(board: ReviewBoard, group: Group) {
  if (group === board.group) return;
  // The list of all tasks keeps its ticks across its chips, and with them the pages in which they stand.
  if (board.taskId) endSelecting(board);
  if (board.group !== "pending" || tickedSubmissions(board).length === 0) shownList(board).rewind();
  Object.assign(board, { group, rows: longList() });
  byId("publisherPageBody").scrollTop = 0;
  redraw();
  void readOrTell({ read: () => readBoard(board) });
}

export function endSelecting(board: ReviewBoard) {
  board.isSelecting = false;
  board.ticked.clear();
  redraw();
}

/** After a member's appeal the same revision waits again. */
const tickOf = ({ id, revision, rejectionCount }: Submission) => `${id} ${revision} ${rejectionCount}`;

export const isTicked = ({ ticked }: ReviewBoard, submission: Submission) => ticked.has(tickOf(submission));

export function tick({ ticked }: ReviewBoard, submissions: Submission[], isOn: boolean) {
  for (const submission of submissions) ticked[isOn ? "add" : "delete"](tickOf(submission));
  redraw();
}

/** What no longer waits is no longer selected. */
export const tickedSubmissions = (board: ReviewBoard) =>
  submissionList(board.taskId, "pending").items.filter((submission) => isTicked(board, submission));

export function drawRows(board: ReviewBoard, row: (submission: Submission) => Markup, empty: Markup): Markup {
  const list = shownList(board);
  return whenRead(list, () =>
    list.items.length === 0 && !list.hasMore
      ? empty
      : html`${board.rows.places(list.items, row)}${moreOf(list)}`,
  );
}
