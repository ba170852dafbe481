/*
 * Covers a task's takedown as its publisher meets it: the case, the answers sent so far, and the
 * two ways to answer. `ReadViolation` gives the case with its submissions, and both sending routes
 * share one request and reply shape, so the route alone tells a remediation from an appeal.
 */
import { type Static, Type } from "typebox";
import { SHORTEST_APPEAL, STATEMENT_TOO_SHORT } from "./choices";
import { IdempotencyKey, Iso, idOf, pathId } from "./common";
import type { Endpoint } from "./endpoint";

/**
 * `canRectify` is told apart from `status`, so a client should go by it and not work it out from
 * an `open` case.
 */
export const ViolationCase = Type.Object({
  caseNo: Type.String({ untold: "-" }),
  reason: Type.String({ untold: "平台检测到任务内容违反发布规范" }),
  penalty: Type.String(),
  fundStatus: Type.Enum(["platform_reviewing", "in_use", "refunded"], { untold: "platform_reviewing" }),
  status: Type.Enum(["open", "restored", "upheld"], { untold: "open" }),
  /** a remediation may be sent now */
  canRectify: Type.Boolean(),
  appealDeadline: Iso,
});
export type ViolationCase = Static<typeof ViolationCase>;

export const ViolationSubmission = Type.Object({
  id: idOf<"statement">(),
  submissionType: Type.Enum(["remediation", "appeal"], { untold: "remediation" }),
  status: Type.Enum(["pending", "approved", "rejected"], { untold: "pending" }),
  statement: Type.String(),
  resolution: Type.String(),
});
export type ViolationSubmission = Static<typeof ViolationSubmission>;

/** A task's takedown, with what its publisher has answered, newest first */
export const Violation = Type.Object({ case: ViolationCase, submissions: Type.Array(ViolationSubmission) });
export type Violation = Static<typeof Violation>;

export const ReadViolation = {
  route: "GET /publisher/tasks/:id/violation",
  params: pathId<"task">(),
  reply: Violation,
} satisfies Endpoint;

/**
 * The statement is an intersection of two strings because one schema holds one `message`: too
 * short and too long need different sentences. A text of 2000 characters passes, one of 2001 gets
 * the second. A change here alters both routes below.
 */
const statement = {
  params: pathId<"task">(),
  body: Type.Object({
    statement: Type.Intersect([
      Type.String({ minLength: SHORTEST_APPEAL, message: STATEMENT_TOO_SHORT }),
      Type.String({ maxLength: 2000, message: "内容过长，请精简后重试" }),
    ]),
    /** always empty */
    evidence: Type.Optional(Type.Array(Type.String())),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ submission: ViolationSubmission }),
};

export const SendRemediation = {
  route: "POST /publisher/tasks/:id/violation/remediation",
  ...statement,
} satisfies Endpoint;

export const AppealViolation = {
  route: "POST /publisher/tasks/:id/violation/appeal",
  ...statement,
} satisfies Endpoint;
