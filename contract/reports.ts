/*
 * Declares the one call that files a report against a task or a conversation, and the report it
 * returns. Two small builders make the text and picture rules, which differ between the two
 * targets only in their upper limits.
 */
import { type Static, Type } from "typebox";
import {
  chatReportReasons,
  LONGEST_CHAT_REPORT,
  LONGEST_TASK_REPORT,
  MOST_CHAT_REPORT_PICTURES,
  MOST_TASK_REPORT_PICTURES,
  SHORTEST_REPORT,
  taskReportReasons,
} from "./choices";
import { IdempotencyKey, Iso, idOf } from "./common";
import type { Endpoint } from "./endpoint";

export const ReportTarget = Type.Enum(["task", "conversation"]);

/**
 * Target id and category are plain strings here, looser than in the request. The screenshots are
 * not part of the reply.
 */
export const Report = Type.Object({
  id: idOf<"case">(),
  targetType: ReportTarget,
  targetId: Type.String(),
  category: Type.String(),
  description: Type.String(),
  status: Type.Enum(["pending", "resolved", "rejected"]),
  resolution: Type.String(),
  createdAt: Iso,
});
export type Report = Static<typeof Report>;

/**
 * The limit goes into both the rule and its message, so the two cannot drift apart.
 */
const description = (maxLength: number) =>
  Type.String({
    minLength: SHORTEST_REPORT,
    maxLength,
    message: `举报说明须为${SHORTEST_REPORT}—${maxLength}字`,
  });
/**
 * At least one picture is required: with a limit of 3, one to three file ids pass and an empty
 * list fails.
 */
const screenshots = (maxItems: number) =>
  Type.Array(idOf<"file">(), { minItems: 1, maxItems, message: `请上传1—${maxItems}张举报截图` });

/**
 * The literal `targetType` lets at most one branch match, so a conversation cannot be reported
 * with a reason that only tasks have.
 */
export const FileReport = {
  route: "POST /reports",
  body: Type.Union([
    Type.Object({
      targetType: Type.Literal("conversation"),
      targetId: idOf<"conversation">(),
      category: Type.Enum([...chatReportReasons]),
      description: description(LONGEST_CHAT_REPORT),
      evidence: screenshots(MOST_CHAT_REPORT_PICTURES),
      idempotencyKey: IdempotencyKey,
    }),
    Type.Object({
      targetType: Type.Literal("task"),
      targetId: idOf<"task">(),
      // The chat's own categories too: a chat whose conversation is unknown reports the task.
      category: Type.Enum([...taskReportReasons, ...chatReportReasons]),
      description: description(LONGEST_TASK_REPORT),
      evidence: screenshots(MOST_TASK_REPORT_PICTURES),
      idempotencyKey: IdempotencyKey,
    }),
  ]),
  reply: Type.Object({ report: Report }),
} satisfies Endpoint;
