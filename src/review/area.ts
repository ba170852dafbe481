/*
 * Wires the presses of the review pages to the code that carries them out, and tells the app how
 * to enter, refresh and forget this area. Some presses go through the `actions` table, others
 * through listeners set once in `start`. Most handlers are wrapped in `onBoard`, `onRow` or
 * `onPage`, which look up the board or submission on show at the moment of the press. Without one
 * the press does nothing, so handlers can rely on getting it.
 */
import "./review.css";
import { copiedText } from "../../rules/submissions";
import type { Area } from "../client/area";
import { byId, onInside } from "../common/dom";
import { keepProofsOf, loadProofs } from "../publisher/proofs";
import { publisherPage } from "../publisher/publisher-page";
import { groupNamed, type Submission } from "../publisher/submissions";
import { copyText } from "../shell/copy";
import { confirmShown } from "../shell/dialog";
import { everySecond } from "../shell/every-second";
import { openPicture } from "../shell/picture-viewer";
import { drawsItself, redraw } from "../shell/redraw";
import { forgetAllReviews, groupLeft, openAllReviews, selectAllWaiting } from "./all-reviews";
import { askToApproveBatch, askToApproveTicked } from "./batch-dialogs";
import {
  endSelecting,
  type ReviewBoard,
  readBoardNews,
  reviewBoards,
  shownList,
  tick,
  turnTo,
} from "./board";
import { contactPages, sendToMember } from "./contact-page";
import { askToApprove, askToReapprove, askToReject, fillInReason } from "./decision-dialogs";
import { reviewsForHosts } from "./for-hosts";
import { chatWithMember, toggleBarred } from "./member";
import { openNext, turnPage } from "./next-submission";
import { followProofLink } from "./proof-link";
import { openProofViewer, saveProof } from "./proof-viewer";
import { openSubmission, shownSubmission, submissionPages } from "./submission-page";
import { beginSelecting, toggleAll, toggleOne } from "./task-reviews";

/**
 * Names of the dialogs that ask before a decision. Each becomes a selector in `actions`, and all
 * lead to `confirmShown`, so a new dialog of this kind needs its name here.
 */
const confirmations = [
  "workspace-batch-approve",
  "task-bulk-approve",
  "bulk-approve",
  "submission-reapprove",
  "blacklist",
];

/** What members have handed in, and the publisher's decisions on it. */
export const review: Area = {
  start() {
    startLists();
    startSubmissionPage();
  },
  actions: [
    { control: "[data-submission-decision]", run: confirmShown },
    ...confirmations.map((name) => ({ control: `[data-publisher-dialog="${name}"]`, run: confirmShown })),
    { control: '[data-publisher-action="select-pending"]', run: onBoard(selectAllWaiting) },
    {
      control: "[data-submission-open]",
      // Under "doing" a press on a row leads to the chat with the member. With no board on show
      // the comparison is false.
      when: () => reviewBoards.shown()?.group === "doing",
      run: onRow((_board, submission) => chatWithMember(submission)),
    },
    { control: "[data-submission-contact]", run: onPage((submission) => chatWithMember(submission)) },
    { control: '[data-submission-risk="blacklist"]', run: onPage(toggleBarred) },
    { control: "[data-review-navigate]", run: ({ dataset }) => turnPage(dataset.reviewNavigate) },
    {
      control: "[data-review-proof-save]",
      run: onPage((submission, { reviewProofIndex }) => saveProof(submission, Number(reviewProofIndex) - 1)),
    },
    { control: "[data-member-message-send]", run: sendToMember },
  ],
  entries: {
    // Without an id there is no submission to open, so the list of all reviews takes its place.
    submission: ({ id }) => (id ? openSubmission(id) : openAllReviews()),
    "all-reviews": ({ id }) => openAllReviews(id ? groupNamed(id) : groupLeft()),
  },
  read: followProofLink,
  // A submission or contact page fetches its own news through the page's `read`; otherwise the
  // news is for the boards.
  readNews: async () =>
    submissionPages.shown() || contactPages.shown() ? publisherPage.shown()?.read?.() : readBoardNews(),
  // Proofs and the remembered group belong to the user who is leaving, so both are dropped.
  forget() {
    keepProofsOf([]);
    forgetAllReviews();
  },
  host: reviewsForHosts,
};

/**
 * The board is looked up at each press and not when the listener is set, because the listeners are
 * set once while boards come and go.
 */
function onBoard(handle: (board: ReviewBoard, control: HTMLElement) => unknown) {
  return (control: HTMLElement) => {
    const board = reviewBoards.shown();
    return board && handle(board, control);
  };
}

/**
 * Goes from the pressed control up to the nearest `data-key` and seeks that id in the list now
 * shown. A row whose submission has left the list meanwhile finds nothing, and the press is
 * dropped.
 */
function onRow(handle: (board: ReviewBoard, submission: Submission, control: HTMLElement) => unknown) {
  return onBoard((board, control) => {
    const key = control.closest<HTMLElement>("[data-key]")?.dataset.key;
    const submission = shownList(board).items.find(({ id }) => id === key);
    return submission && handle(board, submission, control);
  });
}

/**
 * Hands over the control's data attributes as well, for handlers that need more than the
 * submission, such as a proof's index.
 */
function onPage(handle: (submission: Submission, data: DOMStringMap) => unknown) {
  return ({ dataset }: HTMLElement) => {
    const submission = shownSubmission();
    return submission && handle(submission, dataset);
  };
}

/**
 * Listens in both the page and the dialog, as the same controls can stand in either.
 */
function pressed(selector: string, handle: (control: HTMLElement) => unknown) {
  for (const id of ["publisherPage", "publisherDialog"]) onInside(byId(id), "click", selector, handle);
}

function startLists() {
  const body = byId("publisherPageBody");
  // The rows are filled in by the board itself, and the scroll listener below lets them follow the
  // position. That listener is passive, so the browser need not wait for it before scrolling.
  drawsItself(byId("publisherPage"), () => reviewBoards.shown()?.rows.fill(body));
  body.addEventListener("scroll", () => reviewBoards.shown()?.rows.follow(body), { passive: true });
  // Tabs and chips carry the group under different attributes. The tab's value is taken first, the
  // chip's if there is none.
  pressed(
    ".tabs [data-workspace-view], [data-review-filter]",
    onBoard((board, { dataset }) => turnTo(board, groupNamed(dataset.workspaceView ?? dataset.reviewFilter))),
  );
  // While the board is selecting, a press ticks or unticks the row; otherwise it opens the
  // submission, passing along the one already loaded.
  pressed(
    '[data-submission-open], [data-workspace-batch-id], [data-review-action="detail"]',
    onRow((board, submission) =>
      board.isSelecting ? toggleOne(board, submission) : openSubmission(submission.id, submission),
    ),
  );
  pressed(
    "[data-submission-reapprove]",
    onRow((_board, submission) => askToReapprove(submission)),
  );
  // By the time of the click event the browser has already switched the box, so `:checked` gives
  // the new state.
  pressed(
    "[data-review-select]",
    onRow((board, submission, box) => tick(board, [submission], box.matches(":checked"))),
  );
  // The two links are told apart by their attribute text, which must match the markup exactly.
  pressed('[data-workspace-link="批量审核"]', onBoard(beginSelecting));
  pressed('[data-workspace-link="放弃"]', onBoard(endSelecting));
  pressed("[data-workspace-batch-all]", onBoard(toggleAll));
  pressed("[data-workspace-batch-submit]", onBoard(askToApproveBatch));
  pressed('[data-publisher-action="bulk-approve"]', onBoard(askToApproveTicked));
}

/**
 * Sets up the page of a single submission. Nearly all its controls go through `onPage`; the reply
 * texts and the pictures carry what they need themselves.
 */
function startSubmissionPage() {
  // The page shows the minutes that are left for the review.
  everySecond(byId("publisherPage"), () => shownSubmission() && redraw());
  pressed("[data-review-approve-open]", onPage(askToApprove));
  pressed("[data-review-reject-open]", onPage(askToReject));
  pressed("[data-review-advance]", onPage(openNext));
  pressed("[data-review-reject-reply]", ({ dataset }) => fillInReason(dataset.reviewRejectReply ?? ""));
  pressed("[data-review-proof-retry]", onPage(loadProofs));
  // This index is passed on unchanged, whereas the one for saving a proof counts from 1 and is
  // lowered by one in `actions`.
  pressed(
    "[data-review-proof-open]",
    onPage((submission, { reviewProofOpen }) => openProofViewer(submission, Number(reviewProofOpen))),
  );
  // The address in the attribute goes before the one of the picture on the page. A control without
  // an image inside does nothing, since the image also supplies the alternative text.
  pressed("[data-review-proof-zoom], [data-review-evidence]", (control) => {
    const picture = control.querySelector("img");
    if (picture) openPicture(control.dataset.reviewEvidence ?? picture.src, picture.alt);
  });
  pressed(
    "[data-review-copy-text]",
    onPage((submission) => copyText(copiedText(submission), "会员提交内容已复制")),
  );
}
