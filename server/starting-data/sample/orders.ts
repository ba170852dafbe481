/*
 * Carries an application from sign-up to one of its ends, standing in for the people who would act
 * on it. All steps share one transaction, so each sees the rows the earlier ones wrote: signUp
 * yields the application id that the later order steps take, and appeal yields the case id that
 * refuseAppeal takes. Steps that start from an application lock the order first and read the
 * member, publisher or revision from it, which is why callers pass little more than an id.
 */
import type {
  ApplicationStatus,
  ReviewSubmission,
  SignUp,
  SubmitProof,
} from "../../../contract/applications";
import type { Id } from "../../../contract/common";
import type { OpenDispute } from "../../../contract/disputes";
import type { Body } from "../../../contract/endpoint";
import { newId } from "../../base/ids";
import type { Tx } from "../../database/connection";
import { caseStatements, files } from "../../database/schema";
import { review } from "../../publisher/review";
import { endDispute, lockDispute } from "../../tasks/dispute-decisions";
import { openDispute } from "../../tasks/disputes";
import { lockOrder } from "../../tasks/locks";
import { approveAndPay, closeUnpaid } from "../../tasks/order-endings";
import { signUp } from "../../tasks/sign-up";
import { submitProof } from "../../tasks/submission";
import type { Asking } from "./asked";
import type { Drawing } from "./drawings";

type ApplicationId = Id<"application">;
type UserId = Id<"user">;

/** What happens to sign-ups, by the functions that answer the app's requests. */
export function ordersIn(tx: Tx, asked: Asking, proof: Drawing) {
  const idempotencyKey = "";

  return {
    async signUp(taskId: Id<"task">, memberId: UserId): Promise<ApplicationId> {
      const body = { expectedTaskVersion: 1, idempotencyKey };
      return (await signUp(tx, await asked<typeof SignUp>(memberId, taskId, body))).application.id;
    },

    /** Hands in a drawing for each screenshot and a value for each field. */
    async submit(id: ApplicationId) {
      // The snapshot kept on the application decides which proofs are due, and the revision read
      // under this lock is the one sent back below as expectedRevision.
      const { application } = await lockOrder(tx, id);
      const { memberId, revision: expectedRevision, taskSnapshot } = application;
      const upload = { purpose: "task_proof", uploadStatus: "uploaded", scanStatus: "clean" } as const;
      const screenshots = taskSnapshot.stepDetails.filter(({ type }) => type === "screenshot");
      // The ids are made up front because both the file rows and the submitted body need them, in
      // the order of the screenshot steps.
      const proofs = screenshots.map(() => newId<"file">());
      // The file rows go in before submitProof, which receives only their ids. At least one
      // screenshot step is required here, as Drizzle rejects an insert with an empty list of
      // values.
      await tx
        .insert(files)
        .values(proofs.map((fileId) => ({ id: fileId, ownerId: memberId, ...upload, ...proof })));
      // Numbering counts all steps from 1, not just those with a value, so the index must come
      // from the full list. With six steps of which only the last is an info step, the result is a
      // single entry with stepNumber 6.
      const stepValues = taskSnapshot.stepDetails.flatMap(({ type }, index) => {
        if (type !== "info" && type !== "phone") return [];
        return [{ stepNumber: index + 1, value: type === "phone" ? "13900001234" : "83026417" }];
      });
      const note = "已按任务步骤完成并提交验证资料";
      const body = { proofs, note, stepValues, expectedRevision, idempotencyKey };
      await submitProof(tx, await asked<typeof SubmitProof>(memberId, id, body));
    },

    async approve(id: ApplicationId) {
      const order = await lockOrder(tx, id);
      await approveAndPay(tx, [order], order.task.publisherId);
    },

    // Pays like approve, but passes no publisher as the one who acted.
    async approveByClock(id: ApplicationId) {
      await approveAndPay(tx, [await lockOrder(tx, id)]);
    },

    async reject(id: ApplicationId, reason: string) {
      const { task, application } = await lockOrder(tx, id);
      const { revision: expectedRevision } = application;
      const body = { decision: "reject" as const, reason, evidence: [], expectedRevision, idempotencyKey };
      await review(tx, await asked<typeof ReviewSubmission>(task.publisherId, id, body));
    },

    async close(id: ApplicationId, status: ApplicationStatus) {
      await closeUnpaid(tx, await lockOrder(tx, id), status);
    },

    async appeal(
      id: ApplicationId,
      category: Body<typeof OpenDispute>["category"],
      text: string,
      picture: Id<"file">,
    ) {
      // The member who signed up is the one who appeals, so the id comes from the order and not
      // from the caller.
      const { application } = await lockOrder(tx, id);
      const body = { category, reason: `${category}：${text}`, evidence: [], idempotencyKey };
      // The picture travels beside the request as a separate argument, while the evidence list in
      // the body stays empty.
      return (
        await openDispute(tx, await asked<typeof OpenDispute>(application.memberId, id, body), [picture])
      ).dispute.id;
    },

    async refuseAppeal(caseId: Id<"case">, administratorId: UserId) {
      const text = "录音只有二十秒，任务要求一分钟左右。";
      // The publisher's argument is written straight to the table, before the dispute is locked
      // and ended, so the case already holds it when the decision falls.
      await tx.insert(caseStatements).values({ caseId, type: "argument", side: "publisher", text });
      const resolution = "录音时长不足，不符合任务要求，维持驳回。";
      const ending = { status: "resolved", resolution, actorId: administratorId } as const;
      await endDispute(tx, await lockDispute(tx, caseId), "refuse_appeal", ending);
    },
  };
}
