import { sql } from "drizzle-orm";
import { boolean, index, integer, json, jsonb, pgTable, primaryKey, text } from "drizzle-orm/pg-core";
import { files, ofUser, users } from "./accounts";
import { at, bytes, choice, count, createdAt, id, primaryId, valueChecks, words } from "./columns";
import { tasks } from "./tasks";

/** The one history of what people and the clock decided. Append-only. */
export const audit = pgTable(
  "audit",
  {
    id: primaryId<"audit">(),
    source: choice([
      "admin_action",
      "configuration",
      "user_violation",
      "task_operation",
      "inventory_adjustment",
      "membership_adjustment",
      "ticket_event",
      "account_change",
    ]),
    action: text().notNull(),
    entityType: text().notNull(),
    entityId: text().notNull(),
    /** null: the system */
    actorId: id<"user">().references(() => users.id),
    reason: words(),
    detail: jsonb().$type<Record<string, unknown>>().notNull().default({}),
    before: jsonb().$type<Record<string, unknown>>(),
    after: jsonb().$type<Record<string, unknown>>(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index("audit_task_operations")
      .on(table.entityType, table.entityId, table.id)
      .where(sql`${table.source} = 'task_operation'`),
    index().on(table.source, table.id),
    index().on(table.actorId, table.id),
    index().on(table.entityId),
    index().on(table.createdAt),
  ],
);

/** Everything configured. In force is the highest version whose `effectiveAt` has passed. Append-only. */
export const versions = pgTable(
  "versions",
  {
    type: text().notNull(),
    key: words(),
    version: integer().notNull().default(1),
    data: jsonb().$type<unknown>().notNull(),
    effectiveAt: createdAt(),
    actorId: id<"user">().references(() => users.id),
    reason: words(),
    createdAt: createdAt(),
  },
  (table) => [primaryKey({ columns: [table.type, table.key, table.version] })],
);

/** One row: which servers may use these data. Their keys are told from any others without being revealed. */
export const keyFingerprints = pgTable("key_fingerprints", {
  id: integer().primaryKey().default(1),
  encryption: bytes().notNull(),
  digest: bytes().notNull(),
  /** Set by the first production server, for good */
  production: boolean().notNull().default(false),
});

/** In place of names in the rows that an earlier release has written: nobody has looked for them. */
export const UNREAD = "unread";

/** The replies of writes that the app may repeat. */
export const idempotency = pgTable(
  "idempotency",
  {
    userId: ofUser(),
    endpoint: text().notNull(),
    key: text().notNull(),
    bodyHash: bytes().notNull(),
    /** Empty until the write that holds the row has its reply, within one transaction. */
    reply: json().$type<unknown>().notNull().default({}),
    /** Whom the reply names: user numbers, and the order of a dispute. Whoever is erased is found by it. */
    names: text().array().notNull().default([UNREAD]),
    createdAt: createdAt(),
  },
  (table) => [
    primaryKey({ columns: [table.userId, table.endpoint, table.key] }),
    index().on(table.createdAt),
    index("idempotency_names").using("gin", table.names).with({ fastupdate: false }),
  ],
);

export const dataExports = pgTable(
  "exports",
  {
    id: primaryId<"export">(),
    type: choice(["account", "applications"]),
    userId: ofUser(),
    taskId: id<"task">().references(() => tasks.id),
    /** null once it has expired and is deleted */
    fileId: id<"file">().references(() => files.id),
    fileName: text().notNull(),
    rowCount: count(),
    detail: jsonb().$type<Record<string, unknown>>().notNull().default({}),
    expiresAt: at().notNull(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.id),
    index().on(table.fileId),
    index("exports_with_file").on(table.expiresAt).where(sql`${table.fileId} is not null`),
  ],
);
