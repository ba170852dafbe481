import { sql } from "drizzle-orm";
import {
  char,
  index,
  integer,
  jsonb,
  pgTable,
  primaryKey,
  text,
  unique,
  uniqueIndex,
} from "drizzle-orm/pg-core";
import type { InviteRelation } from "../../../contract/invites";
import { users } from "./accounts";
import { amount, at, createdAt, id, primaryId, updatedAt, valueChecks } from "./columns";

export const inviteRelations = pgTable(
  "invite_relations",
  {
    userId: id<"user">()
      .primaryKey()
      .references(() => users.id),
    inviterId: id<"user">().references(() => users.id),
    status: text({ enum: ["unbound", "bound", "pending_review"] })
      .notNull()
      .default("unbound"),
    source: text().$type<NonNullable<InviteRelation["relationBindingSource"]>>(),
    boundAt: at(),
    /** From when on the inviter earns commission; null: not yet, for the reason beside it. */
    eligibleFrom: at(),
    reason: text(),
    createdAt: createdAt(),
  },
  (table) => [...valueChecks(table), index().on(table.inviterId, table.boundAt)],
);

export const rewards = pgTable(
  "rewards",
  {
    id: primaryId<"reward">(),
    userId: id<"user">()
      .notNull()
      .references(() => users.id),
    type: text({
      enum: ["mission", "invite", "red_packet", "growth", "ranking", "leader_subsidy", "official_refund"],
    }).notNull(),
    /** Type, event, person, level, day or month: a second booking is impossible. */
    key: text().notNull().unique(),
    friendId: id<"user">().references(() => users.id),
    level: integer(),
    /** China month, "2026-08" */
    period: char({ length: 7 }),
    amountCents: amount().notNull(),
    status: text({
      enum: ["waiting", "pending", "claimable", "claimed", "pending_review", "rejected", "expired", "frozen"],
    }).notNull(),
    detail: jsonb().$type<Record<string, unknown>>().notNull().default({}),
    availableAt: at(),
    expiresAt: at(),
    settledAt: at(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.type, table.id),
    index().on(table.friendId),
  ],
);

export const leaderApplications = pgTable(
  "leader_applications",
  {
    id: primaryId<"leaderApplication">(),
    userId: id<"user">()
      .notNull()
      .references(() => users.id),
    status: text({ enum: ["assessing", "qualified", "active", "expired"] })
      .notNull()
      .default("assessing"),
    target: integer().notNull(),
    endsAt: at().notNull(),
    qualifiedAt: at(),
    activatedAt: at(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    uniqueIndex("leader_applications_one_open").on(table.userId).where(sql`${table.status} <> 'expired'`),
  ],
);

/** The running month is rewritten again and again, closed ones never. */
export const rankings = pgTable(
  "rankings",
  {
    board: text({ enum: ["task", "game", "promotion"] }).notNull(),
    period: char({ length: 7 }).notNull(),
    userId: id<"user">()
      .notNull()
      .references(() => users.id),
    rank: integer().notNull(),
    metric: amount().notNull(),
    reachedAt: at().notNull(),
    prizeCents: amount().notNull().default(0),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    primaryKey({ columns: [table.board, table.period, table.userId] }),
    unique().on(table.board, table.period, table.rank),
  ],
);
