import { MOST_APPROVED_AT_ONCE } from "../../contract/choices";
import { api, type Sent } from "../client/api";
import { type KeyedWrite, keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { ownTaskSource } from "../publisher/own-tasks";
import { dropFromLists, type Submission } from "../publisher/submissions";
import { readAfterWrite } from "../publisher/task-writes";
import { closeDialog, shownDialog } from "../shell/dialog";
import { ownTaskCounts } from "../tasks/own-task-counts";

export type Decision = { decision: "approve" } | { decision: "reject"; reason: string; evidence: string[] };

/** The reason and pictures of a rejection answer one proof. */
export const rejectionDraft = ({ id, revision }: Submission) => `rejection ${id} ${revision}`;

/** Decides on it as it is given: the server refuses when it has been rejected or handed in anew since. */
export async function decideSubmission(submission: Submission, decision: Decision): Promise<Submission> {
  const { id, revision, status, taskId } = submission;
  const wish =
    decision.decision === "approve" ? { ...decision, onlyIfPending: status === "pending" } : decision;
  const draft = rejectionDraft(submission);
  const { application } = await review(
    { prefix: "publisher-review", scope: [[id, revision], wish], draft },
    (idempotencyKey) =>
      api("POST /publisher/applications/:id/review", {
        id,
        body: { ...wish, expectedRevision: revision, idempotencyKey },
      }),
  );
  dropFromLists([application]);
  void refresh(ownTaskSource(taskId), ownTaskCounts);
  return application;
}

/** Approves exactly these. Of more than the server takes at once, each part is approved whole or not at all. */
export async function approveAll(submissions: Submission[]) {
  for (let at = 0; at < submissions.length; at += MOST_APPROVED_AT_ONCE) {
    const part = submissions.slice(at, at + MOST_APPROVED_AT_ONCE);
    const items = part.map(({ id, revision }) => ({ id, expectedRevision: revision }));
    await review({ prefix: "publisher-batch-review", scope: items }, (idempotencyKey) =>
      api("POST /publisher/applications/batch-review", { body: { items, idempotencyKey } }),
    );
    dropFromLists(part);
  }
  void readAfterWrite();
}

/** After a failure the screen shows what holds now. */
function review<Reply>(keyed: KeyedWrite, send: (key: string) => Sent<Reply>) {
  const dialog = shownDialog();
  const tidyUp = () => dialog && closeDialog(dialog);
  const write = keyedWrite({ ...keyed, name: "审核", tidyUp }, send);
  write.catch(readAfterWrite);
  return write;
}
