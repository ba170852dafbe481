import { sql } from "drizzle-orm";
import {
  boolean,
  check,
  date,
  index,
  json,
  jsonb,
  numeric,
  pgTable,
  primaryKey,
  text,
  unique,
  uniqueIndex,
} from "drizzle-orm/pg-core";
import type { BenefitSnapshot, Product } from "../../../contract/commerce";
import type { LedgerDetail } from "../../../contract/wallet";
import { ofUser, users } from "./accounts";
import {
  amount,
  at,
  bytes,
  choice,
  count,
  createdAt,
  id,
  primaryId,
  updatedAt,
  valueChecks,
  words,
} from "./columns";
import { applications, tasks } from "./tasks";

const stockTypes = ["refresh", "top", "expedite", "recommend"] as const;

/** A product as it was bought. */
export interface OrderedProduct {
  type: Product["type"];
  name: string;
  version: number;
  quantity: number;
  durationDays: number | null;
}

export const wallets = pgTable(
  "wallets",
  {
    userId: id<"user">()
      .primaryKey()
      .references(() => users.id),
    incomeCents: amount().notNull().default(0),
    bountyCents: amount().notNull().default(0),
    frozenCents: amount().notNull().default(0),
    createdAt: createdAt(),
  },
  (table) => [
    check(
      "wallets_covered",
      sql`${table.incomeCents} >= 0 and ${table.bountyCents} >= 0 and ${table.frozenCents} >= 0`,
    ),
  ],
);

/** Append-only. */
export const ledger = pgTable(
  "ledger",
  {
    id: primaryId<"ledgerEntry">(),
    userId: ofUser(),
    wallet: choice(["income", "bounty"]),
    kind: text().notNull(),
    /** Change of the wallet's available money. */
    amountCents: amount().notNull(),
    frozenDeltaCents: amount().notNull().default(0),
    /** What caused the entry, e.g. `payout:<application>`: it cannot be booked twice. */
    sourceKey: text().notNull().unique(),
    taskId: id<"task">().references(() => tasks.id),
    applicationId: id<"application">().references(() => applications.id),
    refId: id<"withdrawal" | "payment" | "order" | "reward">(),
    calculationMicros: amount(),
    roundingMicros: amount(),
    /** Of a payout: false where publisher and worker have shared a device. It makes no progress anywhere. */
    countsForGrowth: boolean("counts"),
    // Not jsonb, which would lose the order of the keys: the app shows them in it.
    detail: json().$type<LedgerDetail>().notNull().default({}),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.id),
    index().on(table.userId, table.wallet, table.id),
    index().on(table.kind, table.createdAt),
    index().on(table.createdAt),
    index().on(table.taskId),
  ],
);

/** The positive entries of the ledger, added up as they are written. */
export const creditSums = pgTable(
  "credit_sums",
  {
    userId: ofUser(),
    type: choice(["task", "benefit", "invite", "other"]),
    totalCents: amount().notNull(),
    /** The day of the last entry, and what came on it */
    day: date().notNull(),
    dayCents: amount().notNull(),
  },
  (table) => [...valueChecks(table), primaryKey({ columns: [table.userId, table.type] })],
);

/** Append-only. */
export const revenue = pgTable(
  "revenue",
  {
    id: primaryId<"revenue">(),
    kind: choice(["task_commission", "task_service_fee", "withdrawal_fee"]),
    /** A task is the source of what the rounding of its service fee has left at its end. */
    sourceId: id<"application" | "withdrawal" | "task">().notNull(),
    taskId: id<"task">().references(() => tasks.id),
    grossMicros: amount().notNull(),
    commissionMicros: amount().notNull(),
    roundingMicros: amount().notNull().default(0),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    unique().on(table.kind, table.sourceId),
    index().on(table.taskId),
    index().on(table.createdAt),
  ],
);

/** What a book holds of one kind on a day of China that is over. It can be emptied: a sweep fills it again. */
export const daySums = pgTable(
  "day_sums",
  {
    book: choice(["ledger", "revenue", "payouts"]),
    startsAt: at().notNull(),
    kind: text().notNull(),
    count: amount().notNull(),
    /** Micros of revenue, else cents */
    amount: numeric().notNull(),
  },
  (table) => [...valueChecks(table), primaryKey({ columns: [table.book, table.startsAt, table.kind] })],
);

export const withdrawals = pgTable(
  "withdrawals",
  {
    id: primaryId<"withdrawal">(),
    userId: ofUser(),
    wallet: choice(["income", "bounty"]),
    amountCents: amount().notNull(),
    feeCents: amount().notNull().default(0),
    status: choice(["pending", "paid", "rejected"]).default("pending"),
    /** No foreign key: the binding may be removed later, the payee's data stays here. Empty once the account is deleted. */
    bindingId: id<"binding">().notNull(),
    payeeEnc: bytes().notNull(),
    providerReference: text(),
    /** Paid before one payment closed one withdrawal: an earlier one bears the same reference. */
    repeatsReference: boolean().notNull().default(false),
    reason: words(),
    decidedBy: id<"user">().references(() => users.id),
    decidedAt: at(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    check("withdrawals_fee", sql`${table.feeCents} < ${table.amountCents}`),
    uniqueIndex("withdrawals_one_payment")
      .on(table.providerReference)
      .where(sql`not ${table.repeatsReference}`),
    index().on(table.status, table.id),
    index().on(table.decidedAt),
    index().on(table.userId, table.id),
  ],
);

export const productOrders = pgTable(
  "product_orders",
  {
    id: primaryId<"order">(),
    orderNo: text().notNull().unique(),
    userId: ofUser(),
    productId: text().notNull(),
    // Both as they were when ordered.
    product: jsonb().$type<OrderedProduct>().notNull(),
    benefits: jsonb().$type<BenefitSnapshot>(),
    amountCents: amount().notNull(),
    paymentMethod: choice(["wallet", "external"]),
    status: choice(["pending", "paid", "failed", "refunded"]).default("pending"),
    paidAt: at(),
    createdAt: createdAt(),
  },
  (table) => [...valueChecks(table), index().on(table.userId, table.id), index().on(table.createdAt)],
);

export type ProductOrder = typeof productOrders.$inferSelect;

export const payments = pgTable(
  "payments",
  {
    id: primaryId<"payment">(),
    userId: ofUser(),
    type: choice(["wallet_topup", "product_purchase"]),
    amountCents: amount().notNull(),
    orderId: id<"order">().references(() => productOrders.id),
    provider: text().notNull(),
    providerOrderId: text(),
    status: choice(["created", "pending", "paid", "failed", "closed", "refunded"]).default("created"),
    expiresAt: at().notNull(),
    paidAt: at(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    unique().on(table.provider, table.providerOrderId),
    index().on(table.userId, table.id),
    index().on(table.createdAt),
    index("payments_open").on(table.expiresAt).where(sql`${table.status} in ('created', 'pending')`),
  ],
);

/** One row for each user from registration on: it is also the lock for stock and free refreshes. */
export const memberships = pgTable(
  "memberships",
  {
    userId: id<"user">()
      .primaryKey()
      .references(() => users.id),
    planId: text().notNull().default("free"),
    productId: text(),
    startsAt: at(),
    expiresAt: at(),
    benefits: jsonb().$type<BenefitSnapshot>(),
    revision: count(),
    createdAt: createdAt(),
  },
  (table) => [index().on(table.expiresAt)],
);

/** One row for what a user has of one type until one time, used up or not, until it lapses. */
export const stock = pgTable(
  "stock",
  {
    id: primaryId<"stock">(),
    userId: ofUser(),
    type: choice(stockTypes),
    /** Seconds of top time, else pieces. */
    quantity: amount().notNull(),
    expiresAt: at(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    check("stock_covered", sql`${table.quantity} >= 0`),
    index().on(table.userId, table.type, table.expiresAt),
    index().on(table.updatedAt),
    index("stock_lapsing").on(table.expiresAt).where(sql`${table.expiresAt} is not null`),
  ],
);

/** Append-only. The free refreshes of a day are its `free` rows since midnight. */
export const stockMoves = pgTable(
  "stock_moves",
  {
    id: primaryId<"stockMove">(),
    userId: ofUser(),
    type: choice(stockTypes),
    delta: amount().notNull(),
    reason: choice(["purchase", "gift", "correction", "use", "free", "plan", "return", "lapse"]),
    taskId: id<"task">().references(() => tasks.id),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.type, table.id),
    index("stock_moves_free").on(table.userId, table.createdAt).where(sql`${table.reason} = 'free'`),
  ],
);

/** Where the money goes, copied from the binding: a later change of it does not redirect the payout. */
export interface Payee {
  type: "alipay" | "wechat";
  account: string;
  name: string;
}
