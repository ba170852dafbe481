import { type Static, Type } from "typebox";
import { TOP_UP_TOO_SMALL } from "./choices";
import { Before, Cents, Code, IdempotencyKey, Iso, idOf, nullable, pageOf, pathId } from "./common";
import type { Endpoint } from "./endpoint";

export const WalletType = Type.Enum(["income", "bounty"]);
export type WalletType = Static<typeof WalletType>;

export const WalletAccount = Type.Object({
  // An untold balance or fee is not none.
  income_balance_cents: Type.Integer({ staysEmpty: true, orElse: ["balance_cents"] }),
  bounty_balance_cents: Type.Integer({
    staysEmpty: true,
    orElse: ["publisher_balance_cents", "publisherBalanceCents"],
  }),
  frozen_cents: Cents,
  bounty_withdraw_fee_bps: Type.Integer({ staysEmpty: true }),
  bounty_withdraw_minimum_fee_cents: Cents,
});
export type WalletAccount = Static<typeof WalletAccount>;

/** Of every positive entry of both wallets */
const WalletSums = Type.Object({
  totalCents: Cents,
  todayCents: Cents,
  /** rewards and refunds */
  taskCents: Cents,
  benefitCents: Cents,
  inviteCents: Cents,
});
export type WalletSums = Static<typeof WalletSums>;

export type LedgerDetail = {
  taskTitle?: string;
  reason?: string;
  quantity?: number;
  additionalSlots?: number;
  openApplications?: number;
  targetCount?: number;
  unitRewardCents?: number;
  rewardBudgetCents?: number;
  extraRewardCents?: number;
  extraFeeCents?: number;
  feeCents?: number;
  feeBasisPoints?: number;
  feePercentage?: number;
  /** percent: 90 for 9000 basis points */
  payoutRate?: number;
  totalPaymentCents?: number;
  refundRewardCents?: number;
  refundFeeCents?: number;
  refundTotalCents?: number;
  walletType?: WalletType;
  orderId?: string;
  productId?: string;
  planId?: string;
  campaignId?: string;
  providerReference?: string;
};

export const LedgerEntry = Type.Object({
  id: idOf<"ledgerEntry">(),
  kind: Code,
  wallet_type: WalletType,
  amount_cents: Cents,
  created_at: Iso,
  // Without a schema, because its members are shown in the order in which they were stored.
  detail: Type.Optional(Type.Unsafe<LedgerDetail | string>({})),
  task_id: Type.Optional(idOf<"task">()),
  task_title: Type.Optional(Type.String()),
});
export type LedgerEntry = Static<typeof LedgerEntry>;

export const Withdrawal = Type.Object({
  id: idOf<"withdrawal">(),
  walletType: WalletType,
  /** what left the balance, fee included */
  amountCents: Cents,
  feeCents: Cents,
  status: Type.Enum(["处理中", "已到账", "已退回"], { untold: "处理中" }),
  /** why it was returned, else "" */
  reason: Type.String(),
  createdAt: Iso,
});
export type Withdrawal = Static<typeof Withdrawal>;

const PaymentStatus = Type.Enum(["created", "pending", "paid", "failed", "closed", "refunded"]);

export const Payment = Type.Object({
  id: idOf<"payment">(),
  status: PaymentStatus,
  /** there while it is not paid */
  paymentUrl: Type.Optional(Type.String()),
});
export type Payment = Static<typeof Payment>;

/** Of both wallets unless one is named */
const WalletPage = Type.Object({
  walletType: Type.Optional(WalletType),
  before: Before,
});

export const ReadWallet = {
  route: "GET /wallet",
  querystring: WalletPage,
  reply: Type.Object({
    account: WalletAccount,
    sums: WalletSums,
    ledger: Type.Array(LedgerEntry),
    nextBefore: nullable(Type.String()),
  }),
} satisfies Endpoint;

export const ListWithdrawals = {
  route: "GET /wallet/withdrawals",
  querystring: WalletPage,
  reply: pageOf(Withdrawal),
} satisfies Endpoint;

export const Withdraw = {
  route: "POST /wallet/withdrawals",
  body: Type.Object({
    walletType: WalletType,
    bindingId: idOf<"binding">(),
    /** whole yuan as typed; each wallet has its own sentence for a wrong one */
    amount: Type.String({ maxLength: 40 }),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ withdrawal: Withdrawal }),
} satisfies Endpoint;

export const TransferIncome = {
  route: "POST /wallet/transfers/income-to-bounty",
  body: Type.Object({
    amount: Type.String({
      pattern: "^\\d{1,10}(\\.\\d{1,2})?$",
      message: "请输入正确的划转金额",
      code: "AMOUNT_INVALID",
    }),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ account: WalletAccount }),
} satisfies Endpoint;

export const TopUp = {
  route: "POST /wallet/topups",
  body: Type.Object({
    amount: Type.String({
      pattern: "^\\d{1,10}(\\.\\d{1,2})?$",
      message: TOP_UP_TOO_SMALL,
      code: "AMOUNT_INVALID",
    }),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ payment: Payment }),
} satisfies Endpoint;

export const ReconcilePayment = {
  route: "POST /payments/:id/reconcile",
  params: pathId<"payment">(),
  reply: Type.Object({ payment: Type.Object({ status: PaymentStatus }) }),
} satisfies Endpoint;

/** Answers with a page; only the test page sends a result. */
export const ReturnFromPayment = {
  route: "GET /payments/:id/return",
  params: pathId<"payment">(),
  querystring: Type.Object({
    result: Type.Optional(Type.Enum(["paid", "closed"])),
  }),
} satisfies Endpoint;

/** For the provider, who tells here that something has happened. It is asked what. */
export const HearOfPayment = {
  route: "POST /payments/:id/notification",
  params: pathId<"payment">(),
} satisfies Endpoint;
