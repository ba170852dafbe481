/*
 * Declares the endpoints through which users see and change what is held about their agreements,
 * data copies and account deletion. ReadPrivacy returns all three together. The id of the copy
 * that CreateDataCopy returns goes into the path of ReadDataCopy, and the id from AskForDeletion
 * into that of WithdrawDeletion.
 */
import { type Static, Type } from "typebox";
import { KnownPassword } from "./account";
import { IdempotencyKey, Iso, idOf, pathId } from "./common";
import type { Endpoint } from "./endpoint";

/**
 * `untold`, `orElse` and `holds` are no JSON Schema keywords: they take effect only in code that
 * reads them off the schema.
 */
export const AgreementRecord = Type.Object({
  type: Type.Enum(["user_agreement", "privacy_policy"], { untold: "user_agreement" }),
  version: Type.String({ untold: "-", orElse: ["userAgreementVersion"] }),
  source: Type.String({ untold: "记录确认" }),
  acceptedAt: Type.String({ holds: "time", orElse: ["createdAt"] }),
});
export type AgreementRecord = Static<typeof AgreementRecord>;

/**
 * Format and status admit a single value each, so a second format has to be added here and in the
 * body of CreateDataCopy.
 */
export const DataCopy = Type.Object({
  id: idOf<"export">(),
  format: Type.Literal("json"),
  status: Type.Literal("ready"),
  requestedAt: Iso,
  expiresAt: Iso,
});
export type DataCopy = Static<typeof DataCopy>;

export const DeletionBlocker = Type.Object({
  code: Type.String(),
  message: Type.String({ orElse: ["code"] }),
  count: Type.Integer(),
});
export type DeletionBlocker = Static<typeof DeletionBlocker>;

/**
 * Both times are required whatever the status, so a cancelled request carries them too.
 */
export const DeletionRequest = Type.Object({
  id: idOf<"deletion">(),
  status: Type.Enum(["pending", "blocked", "cancelled", "executed"], { untold: "pending" }),
  requestedAt: Iso,
  earliestExecutionAt: Iso,
  /** empty unless blocked */
  blockers: Type.Array(DeletionBlocker),
});
export type DeletionRequest = Static<typeof DeletionRequest>;

export const ReadPrivacy = {
  route: "GET /account/privacy",
  reply: Type.Object({
    /** newest first, as the copies */
    agreements: Type.Array(AgreementRecord),
    /** empty: the app has a text of its own */
    retentionNotice: Type.String(),
    dataExports: Type.Array(DataCopy),
    /** the newest request */
    deletion: Type.Optional(DeletionRequest),
  }),
} satisfies Endpoint;

/**
 * The literal makes a body with `false` invalid, so this call cannot record a refusal.
 */
export const AcceptAgreements = {
  route: "POST /account/agreements",
  body: Type.Object({
    agreementAccepted: Type.Literal(true),
    userAgreementVersion: Type.String({ maxLength: 40 }),
    privacyPolicyVersion: Type.String({ maxLength: 40 }),
  }),
} satisfies Endpoint;

export const CreateDataCopy = {
  route: "POST /account/data-exports",
  body: Type.Object({ format: Type.Literal("json"), idempotencyKey: IdempotencyKey }),
  reply: Type.Object({ export: DataCopy }),
} satisfies Endpoint;

/**
 * Unknown lets every value through: the shape of `data` is not checked, and callers must narrow it
 * before use.
 */
export const ReadDataCopy = {
  route: "GET /account/data-exports/:id",
  params: pathId<"export">(),
  /** `data` is saved as the file: account, tasks, applications, money and messages */
  reply: Type.Object({ export: DataCopy, data: Type.Unknown() }),
} satisfies Endpoint;

/**
 * The reason may be an empty string but not absent; 1000 characters pass, 1001 bring the message.
 */
export const AskForDeletion = {
  route: "POST /account/deletion",
  body: Type.Object({
    password: KnownPassword,
    reason: Type.String({ maxLength: 1000, message: "注销原因不能超过1000字" }),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ deletion: DeletionRequest }),
} satisfies Endpoint;

export const WithdrawDeletion = {
  route: "DELETE /account/deletion/:id",
  params: pathId<"deletion">(),
  reply: Type.Object({ deletion: DeletionRequest }),
} satisfies Endpoint;
