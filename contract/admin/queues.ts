import { type Static, Type } from "typebox";
import { ServerApplication } from "../applications";
import {
  Cents,
  countedPageOf,
  IdempotencyKey,
  Iso,
  idOf,
  Limit,
  nullable,
  Offset,
  pathId,
  Who,
} from "../common";
import type { Endpoint } from "../endpoint";
import { PayChannel } from "../profile";
import { ReportTarget } from "../reports";
import { OwnTask } from "../tasks";
import { WalletType } from "../wallet";
import { queueOf } from "./lists";

export const ReviewStatus = Type.Enum(["pending", "verified", "rejected", "failed"]);

/** What somebody decides by: untold, it is not nothing. */
const ToldCents = Type.Integer({ staysEmpty: true });

const IdentityItem = Type.Object({
  id: Type.String(),
  status: ReviewStatus,
  provider: Type.String({ untold: "平台核验" }),
  /** what the provider answered, "" for nothing */
  providerMessage: Type.String(),
  idNumberMasked: Type.String(),
  createdAt: Iso,
  user: Type.Object({ ...Who.properties, realNameMasked: Type.String({ untold: "资料已脱敏" }) }),
  /** a suspended or banned account with the same identity, which an approval takes from it */
  holder: Type.Optional(Type.Object({ ...Who.properties, balanceCents: ToldCents })),
});

const BindingItem = Type.Object({
  id: idOf<"binding">(),
  status: ReviewStatus,
  type: PayChannel,
  accountMasked: Type.String({ untold: "已脱敏" }),
  payeeNameMasked: Type.Optional(Type.String()),
  createdAt: Iso,
  updatedAt: Type.String({ holds: "time", orElse: ["createdAt"] }),
  user: Who,
});

export const AdminWithdrawal = Type.Object({
  id: idOf<"withdrawal">(),
  walletType: WalletType,
  amountCents: ToldCents,
  feeCents: ToldCents,
  payoutCents: ToldCents,
  status: Type.Enum(["pending", "paid", "rejected"]),
  createdAt: Iso,
  user: Who,
  userPublicId: Type.String({ untold: "------" }),
  /** suspended or banned by now */
  isUserDisabled: Type.Boolean(),
  /** while pending: its owner has another payout account by now */
  isPayeeReplaced: Type.Boolean(),
  /** in full; null once the account is deleted */
  payee: nullable(
    Type.Object({
      type: PayChannel,
      account: Type.String(),
      name: Type.String(),
    }),
  ),
  /** of the payment, once it is recorded */
  providerReference: nullable(Type.String()),
});
export type AdminWithdrawal = Static<typeof AdminWithdrawal>;

export const AdminReport = Type.Object({
  id: idOf<"case">(),
  category: Type.String(),
  targetType: ReportTarget,
  description: Type.String(),
  createdAt: Iso,
  targetId: Type.String(),
  reporter: Who,
  /** reported, or talked about */
  task: Type.Object({ id: idOf<"task">(), title: Type.String() }),
  /** its publisher, or the other side of the conversation */
  accused: Who,
  evidence: Type.Array(Type.String()),
});
export type AdminReport = Static<typeof AdminReport>;

export const Appeal = Type.Object({
  id: idOf<"case">(),
  kind: Type.Enum(["order", "device"]),
  reason: Type.String(),
  createdAt: Iso,
  member: Who,
  /** of a duplicate device only */
  device: Type.Optional(
    Type.Object({
      inviter: Who,
      /** registered on the same device; the first of them, if there are many */
      others: Type.Array(Who),
      /** what waits for the decision */
      heldCents: ToldCents,
      /** and what a refusal takes from the inviter for good */
      lostCents: ToldCents,
      /** a refusal leaves no further appeal */
      isLast: Type.Boolean(),
    }),
  ),
  // Of an order only
  orderNo: Type.Optional(Type.String()),
  /** what the member is paid if the order is approved */
  rewardCents: Type.Optional(Cents),
  /** An earlier appeal of the order was accepted: accepting this one approves and pays it. */
  paysWhenAccepted: Type.Optional(Type.Boolean()),
  taskTitle: Type.Optional(Type.String()),
  publisher: Type.Optional(Who),
  /** as signed up for, like the steps */
  description: Type.Optional(Type.String()),
  stepDetails: Type.Optional(OwnTask.properties.stepDetails),
  /** as last handed in, the proofs as addresses */
  submission: ServerApplication.properties.payload,
  rejectionReason: Type.Optional(Type.String()),
  rejectionEvidence: Type.Optional(Type.Array(Type.String())),
  /** filed with the appeal */
  evidence: Type.Optional(Type.Array(Type.String())),
  arguments: Type.Optional(
    Type.Array(
      Type.Object({
        side: Type.Enum(["member", "publisher"]),
        turnNumber: Type.Integer(),
        statement: Type.String(),
        evidence: Type.Array(Type.String()),
        createdAt: Iso,
      }),
    ),
  ),
});
export type Appeal = Static<typeof Appeal>;

const Text = Type.String({ minLength: 1, maxLength: 2000 });

const reviewPage = Type.Object({
  status: Type.Optional(ReviewStatus),
  limit: Type.Optional(Limit),
  offset: Type.Optional(Offset),
});

const accountReview = {
  body: Type.Union([
    Type.Object({
      decision: Type.Literal("approve"),
      idempotencyKey: IdempotencyKey,
    }),
    Type.Object({
      decision: Type.Literal("reject"),
      reason: Text,
      idempotencyKey: IdempotencyKey,
    }),
  ]),
  /** replayed: the repeat of an earlier request */
  reply: Type.Object({ replayed: Type.Optional(Type.Boolean()) }),
};

export const ListIdentityChecks = {
  route: "GET /admin/identity-verifications",
  querystring: reviewPage,
  reply: countedPageOf(IdentityItem),
} satisfies Endpoint;

export const ReviewIdentity = {
  route: "POST /admin/identity-verifications/:id/review",
  params: Type.Object({ id: Type.String() }),
  ...accountReview,
} satisfies Endpoint;

export const ListBindingsToReview = {
  route: "GET /admin/bindings",
  querystring: reviewPage,
  reply: countedPageOf(BindingItem),
} satisfies Endpoint;

export const ReviewBinding = {
  route: "POST /admin/bindings/:id/review",
  params: pathId<"binding">(),
  ...accountReview,
} satisfies Endpoint;

export const ListWithdrawalRequests = {
  route: "GET /admin/withdrawals",
  reply: queueOf(AdminWithdrawal),
} satisfies Endpoint;

export const ReviewWithdrawal = {
  route: "POST /admin/withdrawals/:id/review",
  params: pathId<"withdrawal">(),
  body: Type.Union([
    Type.Object({
      decision: Type.Literal("reject"),
      reason: Text,
      idempotencyKey: Type.Optional(IdempotencyKey),
    }),
    Type.Object({
      decision: Type.Literal("mark_paid"),
      /** of this payment alone: no other withdrawal bears it */
      providerReference: Type.String({
        minLength: 1,
        maxLength: 200,
        message: "请填写200字以内的付款凭据编号",
      }),
      idempotencyKey: Type.Optional(IdempotencyKey),
    }),
  ]),
} satisfies Endpoint;

export const ListReports = {
  route: "GET /admin/reports",
  reply: queueOf(AdminReport),
} satisfies Endpoint;

export const ReviewReport = {
  route: "POST /admin/reports/:id/review",
  params: pathId<"case">(),
  body: Type.Object({
    decision: Type.Enum(["resolved", "rejected"]),
    resolution: Text,
    idempotencyKey: Type.Optional(IdempotencyKey),
  }),
} satisfies Endpoint;

export const ListAppeals = {
  route: "GET /admin/appeals",
  reply: queueOf(Appeal),
} satisfies Endpoint;

export const ReviewAppeal = {
  route: "POST /admin/appeals/:id/review",
  params: pathId<"case">(),
  body: Type.Object({
    decision: Type.Enum(["approve", "reject"]),
    resolution: Text,
    /** The appeal's that is decided: a device case may have a later one, which the administrator has not read. */
    createdAt: Type.Optional(Iso),
    idempotencyKey: Type.Optional(IdempotencyKey),
  }),
} satisfies Endpoint;
