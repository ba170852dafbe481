/*
 * Describes the administrators' view of the platform's money: a summary, the ledger, product
 * orders, payments, the platform's revenue and a reconciliation. Each request is a GET, so nothing
 * here changes a balance. The lists are paged and take the same optional period, and groups of
 * members that several replies have in common are kept as plain objects and spread into them.
 */
import { Type } from "typebox";
import { ProductType } from "../commerce";
import { Code, countedPageOf, Filter, Iso, idOf, Micros, nullable, paging, pathId } from "../common";
import type { Endpoint } from "../endpoint";
import { AdminUserRef, Period, Snapshot } from "./lists";

/** Cents; as decimal text where a number could not hold them */
const Sum = Type.Union([Type.Integer(), Type.String()]);

/**
 * Balances and pending withdrawals are as of now, whatever period is asked for, so they need not
 * add up with the figures beside them. A `Sum` may come as text: turned into a number,
 * "9007199254740993" would become 9007199254740992, so large sums must be added without that step.
 */
export const ReadFinanceSummary = {
  route: "GET /admin/finance/summary",
  querystring: Period,
  reply: Type.Object({
    metrics: Type.Object({
      // As of now
      walletBalanceCents: Sum,
      walletFrozenCents: Sum,
      pendingWithdrawalCents: Sum,
      // Within the period
      ledgerNetCents: Sum,
      ledgerCount: Type.Integer(),
      paidProductSalesCents: Sum,
      paidProductOrders: Type.Integer(),
      platformRevenueMicros: Micros,
      paidWithdrawalCents: Sum,
      paidPaymentOrders: Type.Integer(),
      paymentOrderCount: Type.Integer(),
    }),
    /** China's dates, empty without a bound */
    period: Type.Object({ from: Type.String(), to: Type.String() }),
    generatedAt: Iso,
  }),
} satisfies Endpoint;

/**
 * Shared by ledger entries and revenue. Either id may be null, since an entry need not concern a
 * task or an application.
 */
const references = {
  taskId: nullable(Type.String()),
  applicationId: nullable(Type.String()),
  /** The order number of the application that the entry is about */
  orderNo: Type.Union([Type.String(), Type.Null()], { orElse: ["applicationId"] }),
};
/**
 * Shared by ledger entries, product orders and payments. Revenue does not use it, having no user
 * and counting in micros.
 */
const booked = { createdAt: Iso, user: AdminUserRef, amountCents: Sum };

/**
 * Left as bare members, not a schema, so that the single entry's reply can add its calculation to
 * what the list shows.
 */
const entry = {
  id: idOf<"ledgerEntry">(),
  kind: Code,
  frozenDeltaCents: Sum,
  ...booked,
  ...references,
};

/**
 * `Period` is spread because the query string is one flat object; `from` and `to` stand beside the
 * paging members.
 */
export const ListAllLedger = {
  route: "GET /admin/finance/ledger",
  querystring: Type.Object({ ...paging, q: Filter, kind: Filter, ...Period.properties }),
  reply: countedPageOf(Type.Object(entry)),
} satisfies Endpoint;

export const ReadAnyLedgerEntry = {
  route: "GET /admin/finance/ledger/:id",
  params: pathId<"ledgerEntry">(),
  reply: Type.Object({
    entry: Type.Object({ ...entry, calculationMicros: Micros, roundingMicros: Micros, detail: Snapshot }),
  }),
} satisfies Endpoint;

/**
 * `productSnapshot` carries the version, quantity and duration belonging to the order, so they
 * need not be looked up in the catalogue, where the product may have a newer version by now.
 */
export const ListAllProductOrders = {
  route: "GET /admin/finance/product-orders",
  querystring: Type.Object({ ...paging, q: Filter, status: Filter, type: Filter, ...Period.properties }),
  reply: countedPageOf(
    Type.Object({
      ...booked,
      productName: Type.String({ orElse: ["productId"] }),
      productId: Type.String(),
      productType: ProductType,
      paymentMethod: Type.String(),
      status: Code,
      productSnapshot: Type.Object({
        version: Type.Integer(),
        quantity: Type.Integer(),
        durationDays: nullable(Type.Integer()),
      }),
      benefitVersion: nullable(Type.Integer()),
    }),
  ),
} satisfies Endpoint;

export const ListAllPayments = {
  route: "GET /admin/finance/payment-orders",
  querystring: Type.Object({ ...paging, q: Filter, status: Filter, orderType: Filter, ...Period.properties }),
  reply: countedPageOf(
    Type.Object({
      ...booked,
      orderType: Code,
      provider: Type.String(),
      providerOrderId: nullable(Type.String()),
      status: Code,
    }),
  ),
} satisfies Endpoint;

/**
 * Filters by exact references as well as kind, but has no free search `q` as the other lists do.
 */
export const ListRevenue = {
  route: "GET /admin/finance/platform-revenue",
  querystring: Type.Object({
    ...paging,
    kind: Filter,
    taskId: Filter,
    applicationId: Filter,
    ...Period.properties,
  }),
  reply: countedPageOf(
    Type.Object({
      createdAt: Iso,
      kind: Code,
      ...references,
      grossMicros: Micros,
      commissionMicros: Micros,
      roundingMicros: Micros,
      totalMicros: Micros,
    }),
  ),
} satisfies Endpoint;

/**
 * Take the number of mismatches from `mismatchCount`, not from the length of `items`: with 250 of
 * them, the count is 250 and at most 100 are listed.
 */
const Check = Type.Object({
  ok: Type.Boolean(),
  mismatchCount: Type.Integer(),
  /** at most 100 */
  items: Type.Array(Snapshot),
});

/**
 * A record instead of fixed members, so a further check fits the schema under its own name.
 */
export const Reconcile = {
  route: "GET /admin/finance/reconciliation",
  reply: Type.Object({
    /** by name: `walletLedgerBalance`, `paidProductOrders` */
    checks: Type.Record(Type.String(), Check),
    note: Type.String(),
  }),
} satisfies Endpoint;
