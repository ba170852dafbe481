import { api, type Sent } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { refresh } from "../backend/remote";
import { ownTaskSource } from "../publisher/own-tasks";
import { readAfterWrite } from "../publisher/task-writes";
import { closeDialog, shownDialog } from "../shell/dialog";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { dropFromLists, type Submission } from "./submissions";

export type Decision = { decision: "approve" } | { decision: "reject"; reason: string; evidence: string[] };

/** Decides on it as it is given: the server refuses when it has been rejected or handed in anew since. */
export async function decideSubmission(
  { id, revision, status, taskId }: Submission,
  decision: Decision,
): Promise<Submission> {
  const wish =
    decision.decision === "approve" ? { ...decision, onlyIfPending: status === "pending" } : decision;
  const { application } = await review("publisher-review", [id, revision, wish], (idempotencyKey) =>
    api("POST /publisher/applications/:id/review", {
      id,
      body: { ...wish, expectedRevision: revision, idempotencyKey },
    }),
  );
  dropFromLists([application]);
  void refresh(ownTaskSource(taskId), ownTaskCounts);
  return application;
}

/** Approves exactly these, all or none. */
export async function approveAll(submissions: Submission[]) {
  const items = submissions.map(({ id, revision }) => ({ id, expectedRevision: revision }));
  await review("publisher-batch-review", items, (idempotencyKey) =>
    api("POST /publisher/applications/batch-review", { body: { items, idempotencyKey } }),
  );
  dropFromLists(submissions);
  void readAfterWrite();
}

/** After a failure the screen shows what holds now. */
function review<Reply>(prefix: string, scope: unknown[], send: (key: string) => Sent<Reply>) {
  const dialog = shownDialog();
  const write = keyedWrite(
    { prefix, scope, name: "审核", tidyUp: () => dialog && closeDialog(dialog) },
    send,
  );
  write.catch(readAfterWrite);
  return write;
}
