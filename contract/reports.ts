import { type Static, Type } from "typebox";
import { IdempotencyKey, Iso, idOf, listOf } from "./common";

export const ReportTarget = Type.Enum(["task", "conversation"]);
export type ReportTarget = Static<typeof ReportTarget>;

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

export const FileReport = {
  body: Type.Union([
    Type.Object({
      targetType: Type.Literal("conversation"),
      targetId: idOf<"conversation">(),
      category: Type.Enum(["违规引流", "私下交易", "辱骂骚扰", "违法违规", "其他"]),
      description: Type.String({ minLength: 5, maxLength: 200 }),
      evidence: Type.Array(idOf<"file">(), { minItems: 1, maxItems: 2 }),
      idempotencyKey: IdempotencyKey,
    }),
    Type.Object({
      targetType: Type.Literal("task"),
      targetId: idOf<"task">(),
      // The chat's own categories too: a chat whose conversation is unknown reports the task.
      category: Type.Enum([
        "任务内容违规",
        "诱导私下交易",
        "虚假或欺诈",
        "其他问题",
        "违规引流",
        "私下交易",
        "辱骂骚扰",
        "违法违规",
        "其他",
      ]),
      description: Type.String({ minLength: 5, maxLength: 300 }),
      evidence: Type.Array(idOf<"file">(), { minItems: 1, maxItems: 3 }),
      idempotencyKey: IdempotencyKey,
    }),
  ]),
  response: { 200: Type.Object({ report: Report }) },
};

export const ListOwnReports = { response: { 200: listOf(Report) } };
