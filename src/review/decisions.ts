import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { refresh } from "../backend/remote";
import { ownTaskSource } from "../publisher/own-tasks";
import { readAfterWrite } from "../publisher/task-writes";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { dropFromLists, type Submission } from "./submissions";

export type Decision = { decision: "approve" } | { decision: "reject"; reason: string; evidence: string[] };

/** Decides on the very revision that is given: the server refuses when another has been handed in since. */
export async function decide({ id, revision, taskId }: Submission, decision: Decision): Promise<Submission> {
  const { application } = await orReadAnew(
    keyedWrite({ prefix: "publisher-review", scope: [id, revision, decision] }, (idempotencyKey) =>
      api("POST /publisher/applications/:id/review", {
        id,
        body: { ...decision, expectedRevision: revision, idempotencyKey },
      }),
    ),
  );
  dropFromLists([application]);
  void refresh(ownTaskSource(taskId), ownTaskCounts);
  return application;
}

/** Approves exactly these, all or none. */
export async function approveAll(submissions: Submission[]) {
  const items = submissions.map(({ id, revision }) => ({ id, expectedRevision: revision }));
  await orReadAnew(
    keyedWrite({ prefix: "publisher-batch-review", scope: items }, (idempotencyKey) =>
      api("POST /publisher/applications/batch-review", { body: { items, idempotencyKey } }),
    ),
  );
  dropFromLists(submissions);
  void readAfterWrite();
}

/** Whatever has gone wrong, the screen shows what holds now. */
function orReadAnew<Reply>(write: Promise<Reply>): Promise<Reply> {
  write.catch(readAfterWrite);
  return write;
}
