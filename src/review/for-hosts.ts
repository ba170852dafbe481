import { isRefusal } from "../client/api-error";
import { refresh } from "../client/remote";
import { statusMessage } from "../common/problem";
import { published } from "../demonstration/publisher";
import { submissionForHost } from "../publisher/host-records";
import { ownTask, ownTaskSource } from "../publisher/own-tasks";
import { giveProofs } from "../publisher/proofs";
import { publisherPage } from "../publisher/publisher-page";
import { groupNamed, listedSubmission, readSubmission, type Submission } from "../publisher/submissions";
import { openCenter } from "../publisher/ways-in";
import { setOut } from "../shell/place";
import { notify } from "../shell/toast";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { openAllReviews } from "./all-reviews";
import { contactPages, openContactPage } from "./contact-page";
import { askToApprove, askToReject } from "./decision-dialogs";
import { approveAll, decideSubmission } from "./decisions";
import { chatWithMember } from "./member";
import { openNext, turnPage } from "./next-submission";
import { openSubmission, queueOf, shownSubmission, submissionPages } from "./submission-page";
import { openTaskReviews } from "./task-reviews";

const known = (id: string) => (shownSubmission()?.id === id ? shownSubmission() : listedSubmission(id));
const knownOrRead = async (id: string) => known(id) ?? readSubmission(id);

/** Sign-ups are read list by list, so an id that none has told yet is tried if it can be one. */
const mayExist = (id: string) =>
  __DEMONSTRATION__ ? published().submissions.some((one) => one.id === id) : /^[\da-f-]{16,36}$/.test(id);

/** Nothing for an id that names no sign-up of the publisher's */
async function found(id: string) {
  try {
    return await knownOrRead(id);
  } catch (error) {
    if (isRefusal(error)) return undefined;
    throw error;
  }
}

/** A dialog is asked only over the proofs that it decides on. */
const onItsPage = (ask: (submission: Submission) => void) => async (id: string) => {
  const submission = await knownOrRead(id);
  if (shownSubmission()?.id !== id) openSubmission(id, submission);
  ask(submission);
};

/** Its page opens before the sign-up is read. One in progress has nothing to review yet. */
async function turnToContactPage(id: string) {
  const page = publisherPage.shown();
  const submission = await found(id).catch(() => undefined);
  if (submission?.status === "doing" && publisherPage.shown() === page)
    openContactPage(submission, publisherPage.replace);
}

/** A decision takes a sign-up out of the lists, and a host may name one that no list has told. */
async function askForNext(id: string) {
  const isStillWanted = setOut();
  const reviewed = mayExist(id) ? await found(id) : undefined;
  const taskId = reviewed?.taskId ?? shownSubmission()?.taskId ?? ownTask(publisherPage.shown()?.id)?.id;
  if (!taskId) return null;
  await queueOf({ taskId }).read();
  return isStillWanted() ? openNext({ id, taskId }) : null;
}

interface WayBack {
  returnMode?: string;
  returnView?: string;
}

/** From the chat, back leads to the task's list, or to the page of the submission. */
function openWayBack(submission: Submission, { returnMode, returnView = "doing" }: WayBack) {
  if (returnMode !== "submission") openTaskReviews(submission.taskId, groupNamed(returnView));
  else if (shownSubmission()?.id !== submission.id) openSubmission(submission.id, submission);
}

/** A host reads its tasks' figures when its call ends. */
function readFiguresOf(decided: Submission[]) {
  const taskIds = new Set(decided.map(({ taskId }) => taskId));
  return refresh(ownTaskCounts, ...[...taskIds].map(ownTaskSource));
}

export const reviewsForHosts = {
  korvelOpenPublisherReviewFilter(filter: string) {
    openCenter("tasks");
    openAllReviews(groupNamed(filter));
  },
  korvelGetPublisherSubmissionDetailId: () =>
    ((submissionPages.shown() ?? contactPages.shown()) && publisherPage.shown()?.id) ?? "",
  korvelOpenPublisherSubmission(id: string) {
    const submission = known(id);
    if (!submission && !mayExist(id)) return false;
    if (submission?.status === "doing") openContactPage(submission);
    else openSubmission(id);
    if (!submission) void turnToContactPage(id);
    return true;
  },
  korvelSetPublisherSubmissionEvidence(id: string, evidence: unknown) {
    const submission = known(id);
    if (submission) giveProofs(submission, Array.isArray(evidence) ? evidence : []);
    return submission !== undefined;
  },
  /** Answers at once where it is known what waits, else when the server has told. */
  korvelAdvancePublisherReview(id: string) {
    const reviewed = known(id);
    return reviewed && queueOf(reviewed).isRead ? openNext(reviewed) : askForNext(id);
  },
  /** Whether it has turned. When the queue has to be read first, the page turns only after this answer. */
  korvelNavigatePublisherReview(direction: string): boolean {
    const shownId = shownSubmission()?.id;
    turnPage(direction).catch((error) => notify(statusMessage(error)));
    return shownSubmission()?.id !== shownId;
  },
  korvelOpenPublisherApproveDialog: onItsPage(askToApprove),
  korvelOpenPublisherRejectDialog: onItsPage(askToReject),
  async korvelOpenPublisherMemberChat({ id }: { id: string }, way: WayBack = {}) {
    try {
      const submission = await knownOrRead(id);
      await chatWithMember(submission, () => openWayBack(submission, way));
    } catch (error) {
      notify(statusMessage(error));
    }
  },
  async korvelPublisherReviewSubmission(wish: {
    submissionId: string;
    approved: boolean;
    reason?: string;
    evidence?: string[];
  }) {
    const { submissionId, approved, reason = "", evidence = [] } = wish;
    const submission = await knownOrRead(submissionId);
    const decided = await (approved
      ? // Only the screen approves what has been rejected.
        decideSubmission({ ...submission, status: "pending" }, { decision: "approve" })
      : decideSubmission(submission, { decision: "reject", reason, evidence }));
    await readFiguresOf([decided]);
    return submissionForHost(decided);
  },
  async korvelPublisherBulkApprove({ submissionIds = [] }: { submissionIds?: string[] }) {
    const named = await Promise.all([...new Set(submissionIds)].map(found));
    const waiting = named.flatMap((submission) => (submission?.status === "pending" ? submission : []));
    if (waiting.length === 0) throw new Error("请选择待审核提交");
    await approveAll(waiting);
    const decided = await Promise.all(waiting.map(({ id }) => readSubmission(id)));
    await readFiguresOf(waiting);
    return decided.filter(({ status }) => status === "approved").map(submissionForHost);
  },
};
