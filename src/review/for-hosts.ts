import { submissionForHost } from "../publisher/host-records";
import { giveProofs } from "../publisher/proofs";
import { publisherPage } from "../publisher/publisher-page";
import { groupNamed, listedSubmission, readSubmission, type Submission } from "../publisher/submissions";
import { openAllReviews } from "./all-reviews";
import { contactPages, openContactPage } from "./contact-page";
import { askToApprove, askToReject } from "./decision-dialogs";
import { approveAll, decideSubmission } from "./decisions";
import { chatWithMember } from "./member";
import { openNext, turnPage } from "./next-submission";
import { openSubmission, shownSubmission, submissionPages } from "./submission-page";

const known = (id: string) => (shownSubmission()?.id === id ? shownSubmission() : listedSubmission(id));
const knownOrRead = async (id: string) => known(id) ?? readSubmission(id);

/** A dialog is asked only over the proofs that it decides on. */
const onItsPage = (ask: (submission: Submission) => void) => async (id: string) => {
  const submission = await knownOrRead(id);
  if (shownSubmission()?.id !== id) openSubmission(id, submission);
  ask(submission);
};

export const reviewsForHosts = {
  korvelOpenPublisherReviewFilter: (filter: string) => openAllReviews(groupNamed(filter)),
  korvelGetPublisherSubmissionDetailId: () =>
    ((submissionPages.shown() ?? contactPages.shown()) && publisherPage.shown()?.id) ?? "",
  /** Sign-ups are read list by list, so an id that none has told yet is tried if it can be one. */
  korvelOpenPublisherSubmission(id: string) {
    const submission = known(id);
    if (!submission && !/^[\da-f-]{16,36}$/.test(id)) return false;
    if (submission?.status === "doing") openContactPage(submission);
    else openSubmission(id);
    return true;
  },
  korvelSetPublisherSubmissionEvidence(id: string, evidence: unknown) {
    const submission = known(id);
    if (submission) giveProofs(submission, Array.isArray(evidence) ? evidence : []);
    return submission !== undefined;
  },
  korvelAdvancePublisherReview(id: string) {
    const reviewed = known(id) ?? shownSubmission();
    return reviewed ? openNext(reviewed) : null;
  },
  korvelNavigatePublisherReview: turnPage,
  korvelOpenPublisherApproveDialog: onItsPage(askToApprove),
  korvelOpenPublisherRejectDialog: onItsPage(askToReject),
  korvelOpenPublisherMemberChat: async ({ id }: { id: string }) => chatWithMember(await knownOrRead(id)),
  async korvelPublisherReviewSubmission(wish: {
    submissionId: string;
    approved: boolean;
    reason?: string;
    evidence?: string[];
  }) {
    const { submissionId, approved, reason = "", evidence = [] } = wish;
    const decided = await decideSubmission(
      await knownOrRead(submissionId),
      approved ? { decision: "approve" } : { decision: "reject", reason, evidence },
    );
    return submissionForHost(decided);
  },
  async korvelPublisherBulkApprove({ submissionIds = [] }: { submissionIds?: string[] }) {
    if (submissionIds.length === 0) throw new Error("请选择待审核提交");
    await approveAll(await Promise.all(submissionIds.map(knownOrRead)));
    const decided = await Promise.all(submissionIds.map(readSubmission));
    return decided.filter(({ status }) => status === "approved").map(submissionForHost);
  },
};
