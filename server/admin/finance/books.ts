/*
 * Answers administrators' requests for the money records: paged lists of ledger entries, product
 * orders, payments and revenue, and a single ledger entry by its id. Each list turns its query
 * into one SQL condition, `wanted`, from which `and` drops the filters that are undefined. The
 * page of rows and the total are then fetched side by side under that same condition, except that
 * ledger and revenue take the total from the sums kept by day when nothing is searched for.
 * Conditions on other tables are written as subqueries, so that counting needs no join.
 */
import { type AnyColumn, and, desc, eq, inArray, or, type SQL, sql } from "drizzle-orm";
import {
  ListAllLedger,
  ListAllPayments,
  ListAllProductOrders,
  ListRevenue,
  ReadAnyLedgerEntry,
} from "../../../contract/admin/finance";
import { isId } from "../../base/ids";
import { notFound } from "../../base/refusal";
import type { Settings } from "../../base/settings";
import type { Database } from "../../database/connection";
import {
  applications,
  ledger,
  payments,
  productOrders,
  revenue,
  taskNumber,
  tasks,
  users,
  withdrawals,
} from "../../database/schema";
import { administrator } from "../../http/access";
import { answer, type Routes } from "../../http/answer";
import type { Asked } from "../../http/asked";
import { read } from "../../http/transact";
import { userMatches } from "../../records/user-search";
import {
  adminUserColumns,
  adminUserRef,
  amongIfGiven,
  equalIfGiven,
  isOrderNo,
  onePage,
  within,
} from "../list-parts";
import { sumsOf } from "./day-sums";

export const bookRoutes: Routes = async (app) => {
  answer(app, ListAllLedger, read(listLedger), administrator);
  answer(app, ReadAnyLedgerEntry, read(readEntry), administrator);
  answer(app, ListAllProductOrders, read(listProductOrders), administrator);
  answer(app, ListAllPayments, read(listPayments), administrator);
  answer(app, ListRevenue, read(listRevenue), administrator);
};

/**
 * Rows written at the same instant are ordered by id. Without that second key their order could
 * differ between two requests, and a row could show on two pages or on none.
 */
const newestFirst = ({ createdAt, id }: Record<"createdAt" | "id", AnyColumn>) => [desc(createdAt), desc(id)];

const isTaskNumber = (text: string) => /^\d{8}$/.test(text);

/**
 * A number that no task bears makes the subquery empty, and `IN` then matches no row, so the list
 * comes back empty instead of failing.
 */
const isOfTaskNumbered = (taskId: AnyColumn, text: string) =>
  sql`${taskId} IN (SELECT id FROM ${tasks} WHERE ${taskNumber(tasks)} = ${text})`;

/** The form of a search text tells which column it is for. Joined by OR, the columns would use no index. */
function searchIn(
  db: Database,
  { id, userId }: Record<"id" | "userId", AnyColumn>,
  { query: { q: text }, settings }: { query: { q?: string }; settings: Settings },
  ofOrder: (orderNo: string) => SQL,
) {
  // Undefined drops out of the caller's `and`, so an empty search leaves the list unfiltered. An
  // id may be the row's own or its user's. Text of no known form is matched against the users, and
  // the rows of all users found are listed.
  if (!text) return undefined;
  if (isId(text)) return or(eq(id, text), eq(userId, text));
  if (isOrderNo(text)) return ofOrder(text);
  return inArray(userId, db.select({ id: users.id }).from(users).where(userMatches(text, settings)));
}

/**
 * Left without brackets so that callers can put it inside `IN (...)` or join it to another SELECT
 * by UNION ALL. It gives pairs of user and order, and the columns compared with it must be in that
 * order.
 */
const purchaseNumbered = (orderNo: string) =>
  sql`SELECT user_id, id FROM product_orders WHERE order_no = ${orderNo}`;

/**
 * The later keys win over the spread row: the Date gives way to its ISO string, and `user` is
 * added from the joined columns.
 */
function bookedReply<Row extends { createdAt: Date }>(row: Row, user: Parameters<typeof adminUserRef>[0]) {
  return { ...row, createdAt: row.createdAt.toISOString(), user: adminUserRef(user) };
}

/**
 * The left join keeps entries that belong to no application; their `orderNo` is null. An inner
 * join there would lose them from the list and from the lookup by id.
 */
const selectEntries = (db: Database) =>
  db
    .select({ entry: ledger, user: adminUserColumns, orderNo: applications.orderNo })
    .from(ledger)
    .innerJoin(users, eq(users.id, ledger.userId))
    .leftJoin(applications, eq(applications.id, ledger.applicationId));

/** By the provider's or the bank's reference, users' 支付流水. Six digits and phone numbers are people. */
async function paidAs(db: Database, reference: string | undefined) {
  if (!reference || /^(\d{6}|1\d{10})$/.test(reference)) return undefined;
  // The second column is what the entry's `refId` is compared with: the order's id if the payment
  // has one, otherwise the payment's own. An order_id of 7 on payment 9 gives 7, a null one gives
  // 9.
  const paid = sql`SELECT user_id, coalesce(order_id, id) FROM ${payments} WHERE provider_order_id = ${reference}
    UNION ALL SELECT user_id, id FROM ${withdrawals} WHERE provider_reference = ${reference}`;
  // The query runs once by itself because the caller needs to know whether the reference exists.
  // Undefined sends it on to the other readings of the text, whereas a condition that matches
  // nothing would end the search with an empty list.
  if ((await db.execute(paid)).rowCount === 0) return undefined;
  return sql`(${ledger.userId}, ${ledger.refId}) IN (${paid})`;
}

async function listLedger(db: Database, asked: Asked<typeof ListAllLedger>) {
  const { query } = asked;
  const ofOrder = (
    orderNo: string,
  ) => sql`(${ledger.userId}, coalesce(${ledger.applicationId}, ${ledger.refId}))
    IN (${purchaseNumbered(orderNo)} UNION ALL SELECT member_id, id FROM applications WHERE order_no = ${orderNo})`;
  // The readings are tried in turn: eight digits are a task number and are not looked up as a
  // reference, then comes a payment reference, then the forms that `searchIn` knows. The first
  // that applies is the only one used.
  const wanted = and(
    query.q && isTaskNumber(query.q)
      ? isOfTaskNumbered(ledger.taskId, query.q)
      : ((await paidAs(db, query.q)) ?? searchIn(db, ledger, asked, ofOrder)),
    amongIfGiven(ledger.kind, query.kind),
    within(ledger.createdAt, query),
  );
  const ordered = selectEntries(db)
    .where(wanted)
    .orderBy(...newestFirst(ledger));
  // The sums by day know only period and kind, so they can give the total just when there is no
  // search text. They must get the same period and kinds as `wanted`, or the total would not fit
  // the rows.
  const [rows, total] = await Promise.all([
    onePage(ordered.$dynamic(), query),
    query.q ? db.$count(ledger, wanted) : sumsOf(db, "ledger", query, query.kind).then(({ count }) => count),
  ]);
  return { items: rows.map(({ entry, user, orderNo }) => ({ ...bookedReply(entry, user), orderNo })), total };
}

async function readEntry(db: Database, { params }: Asked<typeof ReadAnyLedgerEntry>) {
  const [found] = await selectEntries(db).where(eq(ledger.id, params.id));
  if (!found) throw notFound();
  const { calculationMicros, roundingMicros } = found.entry;
  // Null amounts go out as "0". These strings are spread last in the reply, so that they replace
  // the values of the same name that come with the entry.
  const micros = {
    calculationMicros: String(calculationMicros ?? 0),
    roundingMicros: String(roundingMicros ?? 0),
  };
  return { entry: { ...bookedReply(found.entry, found.user), orderNo: found.orderNo, ...micros } };
}

async function listProductOrders(db: Database, asked: Asked<typeof ListAllProductOrders>) {
  const { query } = asked;
  const wanted = and(
    searchIn(db, productOrders, asked, (orderNo) => eq(productOrders.orderNo, orderNo)),
    equalIfGiven(productOrders.status, query.status),
    equalIfGiven(sql`${productOrders.product} ->> 'type'`, query.type),
    within(productOrders.createdAt, query),
  );
  const ordered = db
    .select({ order: productOrders, user: adminUserColumns })
    .from(productOrders)
    .innerJoin(users, eq(users.id, productOrders.userId))
    .where(wanted)
    .orderBy(...newestFirst(productOrders));
  // The count reads product_orders alone, which works because `wanted` names no column of the
  // joined users.
  const [rows, total] = await Promise.all([
    onePage(ordered.$dynamic(), query),
    db.$count(productOrders, wanted),
  ]);
  const items = rows.map(({ order, user }) => ({
    ...bookedReply(order, user),
    productName: order.product.name,
    productType: order.product.type,
    productSnapshot: order.product,
    benefitVersion: order.benefits?.configVersion ?? null,
  }));
  return { items, total };
}

async function listPayments(db: Database, asked: Asked<typeof ListAllPayments>) {
  const { query } = asked;
  const ofOrder = (orderNo: string) =>
    sql`(${payments.userId}, ${payments.orderId}) IN (${purchaseNumbered(orderNo)})`;
  // With an empty search this is falsy and the choice below falls to `searchIn`, which adds no
  // condition. Otherwise a reference that at least one payment bears goes before every other
  // reading of the text.
  const isReference = query.q && eq(payments.providerOrderId, query.q);
  const wanted = and(
    isReference && (await db.$count(payments, isReference)) > 0
      ? isReference
      : searchIn(db, payments, asked, ofOrder),
    equalIfGiven(payments.status, query.status),
    equalIfGiven(payments.type, query.orderType),
    within(payments.createdAt, query),
  );
  const ordered = db
    .select({ payment: payments, user: adminUserColumns })
    .from(payments)
    .innerJoin(users, eq(users.id, payments.userId))
    .where(wanted)
    .orderBy(...newestFirst(payments));
  const [rows, total] = await Promise.all([onePage(ordered.$dynamic(), query), db.$count(payments, wanted)]);
  return {
    items: rows.map(({ payment, user }) => ({ ...bookedReply(payment, user), orderType: payment.type })),
    total,
  };
}

async function listRevenue(db: Database, { query }: Asked<typeof ListRevenue>) {
  const { kind, taskId, applicationId } = query;
  const ofTask = (text: string) =>
    isId(text) ? sql`${revenue.taskId} = ${text}` : isOfTaskNumbered(revenue.taskId, text);
  // Task and source are compared as a pair, so a row counts only if both belong to the
  // application. The text is compared with the id or with the order number, depending on its form.
  const ofApplication = (text: string) =>
    sql`(${revenue.taskId}, ${revenue.sourceId}) IN (SELECT task_id, id FROM ${applications}
      WHERE ${isId(text) ? applications.id : applications.orderNo} = ${text})`;
  // Stays undefined when neither filter is given, and that is what lets the total below come from
  // the sums by day.
  const named = and(
    taskId ? ofTask(taskId) : undefined,
    applicationId ? ofApplication(applicationId) : undefined,
  );
  const wanted = and(named, amongIfGiven(revenue.kind, kind), within(revenue.createdAt, query));
  const ordered = db
    .select({ row: revenue, orderNo: applications.orderNo })
    .from(revenue)
    .leftJoin(applications, eq(applications.id, revenue.sourceId))
    .where(wanted)
    .orderBy(...newestFirst(revenue));
  const [rows, total] = await Promise.all([
    onePage(ordered.$dynamic(), query),
    named ? db.$count(revenue, wanted) : sumsOf(db, "revenue", query, kind).then(({ count }) => count),
  ]);
  return { items: rows.map(({ row, orderNo }) => ({ ...revenueReply(row), orderNo })), total };
}

/**
 * The total is added up before it becomes text: 1500 and 20 give "1520", while joining the strings
 * would give "150020". A source counts as an application only if the row has a task and the source
 * is not that task itself; otherwise `applicationId` is null.
 */
function revenueReply(row: typeof revenue.$inferSelect) {
  const { kind, taskId, sourceId, grossMicros, commissionMicros, roundingMicros } = row;
  return {
    createdAt: row.createdAt.toISOString(),
    kind,
    taskId,
    applicationId: taskId && sourceId !== taskId ? sourceId : null,
    grossMicros: String(grossMicros),
    commissionMicros: String(commissionMicros),
    roundingMicros: String(roundingMicros),
    totalMicros: String(commissionMicros + roundingMicros),
  };
}
