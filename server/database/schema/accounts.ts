import { sql } from "drizzle-orm";
import {
  type AnyPgColumn,
  boolean,
  char,
  index,
  integer,
  jsonb,
  numeric,
  pgTable,
  text,
  unique,
  uniqueIndex,
} from "drizzle-orm/pg-core";
import type { NotificationPreferences } from "../../../contract/account";
import type { AgreementRecord, DeletionBlocker } from "../../../contract/privacy";
import { defaultPreferences } from "../../../rules/preferences";
import {
  at,
  bytes,
  choice,
  count,
  createdAt,
  id,
  list,
  primaryId,
  updatedAt,
  valueChecks,
  words,
} from "./columns";

/** The user to whom a row belongs */
export const ofUser = () =>
  id<"user">()
    .notNull()
    .references(() => users.id);

// The display name also has a trigram index, made by hand in the migration that installs pg_trgm.
export const users = pgTable(
  "users",
  {
    id: primaryId<"user">(),
    publicId: char({ length: 6 }).notNull().unique(),
    phone: text().unique(),
    passwordHash: text().notNull(),
    /** Devices that signed in before are strangers. Null: never changed */
    passwordChangedAt: at(),
    /** After a reset by SMS `checkNotJustReset` refuses for a while: a code may have been talked out of its owner. */
    phoneHeldUntil: at(),
    displayName: text().notNull(),
    avatarId: id<"file">().references((): AnyPgColumn => files.id),
    role: choice(["user", "admin"]).default("user"),
    status: choice(["active", "disabled", "deleted"]).default("active"),
    identityStatus: choice(["unverified", "pending", "verified", "rejected", "failed"]).default("unverified"),
    realNameEnc: bytes(),
    /** Both digests outlive a deletion, so that whoever comes back is known. */
    identityDigest: bytes(),
    phoneDigest: bytes(),
    /** The first account of the same person: what can be had once counts by it. */
    personId: id<"user">().notNull(),
    verifiedAt: at(),
    /** X-Device-Id of the registration */
    deviceId: text(),
    ratings: count(),
    goodRatings: count(),
    reputationAdjust: numeric({ mode: "number" }).notNull().default(0),
    preferences: jsonb().$type<NotificationPreferences>().notNull().default(defaultPreferences),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    uniqueIndex("users_living_identity").on(table.identityDigest).where(sql`${table.status} <> 'deleted'`),
    index("users_disabled").on(table.id).where(sql`${table.status} = 'disabled'`),
    // Every task that waits for the platform is told to all of them.
    index("users_administrators").on(table.id).where(sql`${table.role} = 'admin'`),
    index().on(table.identityDigest),
    index().on(table.phoneDigest),
    index().on(table.personId),
    index().on(table.createdAt),
    index().on(table.deviceId),
    // Deleting a file looks for whatever names it, here as in payout accounts, exports and download tokens.
    index().on(table.avatarId),
  ],
);

export const sessions = pgTable(
  "sessions",
  {
    id: primaryId<"session">(),
    userId: ofUser(),
    tokenHash: bytes().notNull().unique(),
    deviceId: words(),
    deviceName: words(),
    ipDigest: words(),
    lastSeenAt: createdAt(),
    expiresAt: at().notNull(),
    endedAt: at(),
    /** What ended it from elsewhere, so that whoever comes back with it is told */
    endedBy: text({ enum: ["password", "phone"] }),
    /** When the password was typed into an app that keeps no proof of it, in the network of `ipDigest` */
    provedAt: at(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.deviceId),
    index("sessions_not_ended").on(table.userId).where(sql`${table.endedAt} is null`),
  ],
);

export const challenges = pgTable(
  "challenges",
  {
    id: primaryId<"challenge">(),
    type: choice(["captcha", "sms", "phone_proof", "wechat"]),
    purpose: words(),
    phone: text(),
    userId: id<"user">().references(() => users.id),
    secretHash: bytes().notNull(),
    /** Of a captcha: the SMS that it was spent on. Of a proof: the SMS whose code gave it. */
    smsId: id<"challenge">(),
    status: text().notNull().default("pending"),
    tries: count(),
    expiresAt: at().notNull(),
    usedAt: at(),
    createdAt: createdAt(),
  },
  (table) => valueChecks(table),
);

/** How often something was tried, such as a password from one address. */
export const attempts = pgTable("attempts", {
  key: bytes().primaryKey(),
  count: integer().notNull(),
  until: at().notNull(),
});

export const identityChecks = pgTable(
  "identity_checks",
  {
    id: primaryId<"identityCheck">(),
    userId: ofUser(),
    status: choice(["pending", "verified", "rejected", "failed"]).default("pending"),
    provider: text().notNull(),
    nameEnc: bytes().notNull(),
    numberEnc: bytes().notNull(),
    identityDigest: bytes().notNull(),
    alipayEnc: bytes(),
    reason: words(),
    decidedBy: id<"user">().references(() => users.id),
    decidedAt: at(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    uniqueIndex("identity_checks_one_pending").on(table.userId).where(sql`${table.status} = 'pending'`),
    index().on(table.userId, table.id),
  ],
);

export const payoutBindings = pgTable(
  "payout_bindings",
  {
    id: primaryId<"binding">(),
    userId: ofUser(),
    type: choice(["wechat", "alipay", "bank_card"]),
    status: choice(["pending", "verified", "rejected"]).default("pending"),
    accountEnc: bytes().notNull(),
    accountDigest: bytes().notNull(),
    accountMasked: text().notNull(),
    nickname: text(),
    avatarId: id<"file">().references(() => files.id),
    /** A payout has shown that the account is the verified person's. */
    nameChecked: boolean().notNull().default(false),
    reason: words(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    unique().on(table.userId, table.type),
    index().on(table.avatarId),
    uniqueIndex("payout_bindings_one_owner")
      .on(table.type, table.accountDigest)
      .where(sql`${table.status} = 'verified'`),
    index("payout_bindings_waiting").on(table.id).where(sql`${table.status} = 'pending'`),
  ],
);

/** Append-only. */
export const agreements = pgTable(
  "agreements",
  {
    id: primaryId<"agreement">(),
    userId: ofUser(),
    type: text().$type<AgreementRecord["type"]>().notNull(),
    version: text().notNull(),
    source: text().notNull(),
    createdAt: createdAt(),
  },
  (table) => [index().on(table.userId)],
);

export const deletions = pgTable(
  "deletions",
  {
    id: primaryId<"deletion">(),
    userId: ofUser(),
    status: choice(["pending", "blocked", "cancelled", "executed"]).default("pending"),
    reason: words(),
    blockers: list<DeletionBlocker>(),
    /** Once executed: when it was */
    dueAt: at().notNull(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    uniqueIndex("deletions_one_open").on(table.userId).where(sql`${table.status} in ('pending', 'blocked')`),
    index().on(table.dueAt),
    index().on(table.userId, table.id),
  ],
);

export const files = pgTable(
  "files",
  {
    id: primaryId<"file">(),
    ownerId: ofUser(),
    purpose: choice([
      "task_proof",
      "report_evidence",
      "support_attachment",
      "picture",
      "chat_media",
      "export",
    ]),
    contentType: text().notNull(),
    sizeBytes: integer().notNull(),
    sha256: bytes().notNull(),
    storageKey: text().notNull(),
    uploadTokenHash: bytes(),
    uploadStatus: choice(["waiting", "uploaded"]).default("waiting"),
    scanStatus: choice(["pending", "clean", "rejected"]).default("pending"),
    /** The record that holds the file, such as an application, report or ticket; null: may be deleted. */
    usedBy: id<string>(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.ownerId),
    index("files_unused").on(table.createdAt).where(sql`${table.usedBy} is null`),
  ],
);

export const downloadTokens = pgTable(
  "download_tokens",
  {
    tokenHash: bytes().primaryKey(),
    fileId: id<"file">()
      .notNull()
      .references(() => files.id),
    expiresAt: at().notNull(),
    /** null: any number until it expires */
    downloadsLeft: integer(),
    createdAt: createdAt(),
  },
  (table) => [index().on(table.fileId), index().on(table.expiresAt)],
);
