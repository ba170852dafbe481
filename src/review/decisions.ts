import { api, isRefusal } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { refresh } from "../backend/remote";
import { ownTaskSource } from "../publisher/own-tasks";
import { readAfterWrite } from "../publisher/task-writes";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { dropFromLists, readSubmission, type Submission } from "./submissions";

export type Decision = { decision: "approve" } | { decision: "reject"; reason: string; evidence: string[] };

/** Decides on it as it is given: the server refuses when it has been rejected or handed in anew since. */
export async function decide(
  { id, revision, status, taskId }: Submission,
  decision: Decision,
): Promise<Submission> {
  const wish =
    decision.decision === "approve" ? { ...decision, onlyIfPending: status === "pending" } : decision;
  const reply = await sendDecision("publisher-review", [id, revision, wish], (idempotencyKey) =>
    api("POST /publisher/applications/:id/review", {
      id,
      body: { ...wish, expectedRevision: revision, idempotencyKey },
    }),
  );
  const application = reply?.application ?? (await readSubmission(id));
  dropFromLists([application]);
  void refresh(ownTaskSource(taskId), ownTaskCounts);
  return application;
}

/** Approves exactly these, all or none. */
export async function approveAll(submissions: Submission[]) {
  const items = submissions.map(({ id, revision }) => ({ id, expectedRevision: revision }));
  await sendDecision("publisher-batch-review", items, (idempotencyKey) =>
    api("POST /publisher/applications/batch-review", { body: { items, idempotencyKey } }),
  );
  dropFromLists(submissions);
  void readAfterWrite();
}

/** Succeeds without a reply where only the reply was lost. After a failure the screen shows what holds now. */
function sendDecision<Reply>(prefix: string, scope: unknown[], send: (key: string) => Promise<Reply>) {
  const write = keyedWrite({ prefix, scope }, (key) =>
    send(key).catch(async (error) => {
      if (isRefusal(error)) throw error;
      const word = await api("GET /writes/:key", { key }).catch(() => undefined);
      if (word?.carriedOut) return undefined;
      throw word ? error : new Error("未能确认审核结果，请检查网络后重试，不会重复结算");
    }),
  );
  write.catch(readAfterWrite);
  return write;
}
