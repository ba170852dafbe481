import { sql } from "drizzle-orm";
import {
  boolean,
  char,
  index,
  integer,
  jsonb,
  pgTable,
  primaryKey,
  text,
  uniqueIndex,
} from "drizzle-orm/pg-core";
import type { Id } from "../../../contract/common";
import type { CommissionReason, InviteRelation } from "../../../contract/invites";
import { ofUser, users } from "./accounts";
import { amount, at, choice, createdAt, id, primaryId, updatedAt, valueChecks } from "./columns";

export const inviteRelations = pgTable(
  "invite_relations",
  {
    userId: id<"user">()
      .primaryKey()
      .references(() => users.id),
    inviterId: id<"user">().references(() => users.id),
    /** The inviter's inviter, kept in step. */
    level2Id: id<"user">().references(() => users.id),
    status: choice(["unbound", "bound", "pending_review"]).default("unbound"),
    source: text().$type<NonNullable<InviteRelation["relationBindingSource"]>>(),
    boundAt: at(),
    /** Outlasts a review: only a relation that was asked for at the registration brings a red packet. */
    askedBy: text({ enum: ["registration", "manual"] }),
    /** Since when real name, WeChat and Alipay are all proved; null while one is not. */
    provedAt: at(),
    /** When the person's first withdrawal of income was paid, on whichever account. */
    firstWithdrawalAt: at(),
    /** When nothing of the newcomer missions was left but to claim them. */
    newcomerDoneAt: at(),
    /** From when on the inviter earns commission; null: not yet, for the reason beside it. */
    eligibleFrom: at(),
    reason: text().$type<CommissionReason>(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.inviterId, table.boundAt),
    index().on(table.level2Id, table.boundAt),
  ],
);

/** A friend on whom a prize or a subsidy rests, and what a leader is paid for them. */
export interface CountedFriend {
  id: Id<"user">;
  withdrawalCents?: number;
  newcomerCents?: number;
  /** Brings a subsidy, but is not one of the `leastFriends` who keep the leader on the board. */
  isUnqualified?: boolean;
}

export interface RewardDetail {
  /** What its ledger entry says. */
  reason?: string;
  /** Why it is held or was refused. */
  hold?: string;
  /** Its owner may have had no time to claim it: it is credited when its window ends. */
  creditsItself?: boolean;
  board?: Board;
  targetCount?: number;
  applicationId?: Id<"application">;
  orderId?: Id<"order">;
  /** Of an activity's refund */
  activityId?: string;
  order?: { orderNo: string; paidAt: string; amountCents: number };
  friends?: CountedFriend[];
  /** With fewer friends left, it is refused. */
  leastFriends?: number;
}

export const rewards = pgTable(
  "rewards",
  {
    id: primaryId<"reward">(),
    userId: ofUser(),
    type: choice([
      "mission",
      "invite",
      "red_packet",
      "growth",
      "ranking",
      "leader_subsidy",
      "official_refund",
    ]),
    /** Type, event, person, level, day or month: a second booking is impossible. */
    key: text().notNull().unique(),
    friendId: id<"user">().references(() => users.id),
    level: integer(),
    /** China month, "2026-08" */
    period: char({ length: 7 }),
    amountCents: amount().notNull(),
    status: choice([
      "waiting",
      "pending",
      "claimable",
      "claimed",
      "pending_review",
      "rejected",
      "expired",
      "frozen",
    ]),
    detail: jsonb().$type<RewardDetail>().notNull().default({}),
    /** A waiting reward is paid from then on; null until the friend is eligible. */
    availableAt: at(),
    expiresAt: at(),
    settledAt: at(),
    updatedAt: updatedAt(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    index().on(table.userId, table.type, table.updatedAt),
    index().on(table.friendId, table.status),
    index("rewards_due").on(table.availableAt).where(sql`${table.status} = 'waiting'`),
    index("rewards_lapsing").on(table.expiresAt).where(sql`${table.status} in ('pending', 'claimable')`),
  ],
);

export const leaderApplications = pgTable(
  "leader_applications",
  {
    id: primaryId<"leaderApplication">(),
    userId: ofUser(),
    status: choice(["assessing", "qualified", "active", "expired"]).default("assessing"),
    target: integer().notNull(),
    endsAt: at().notNull(),
    qualifiedAt: at(),
    activatedAt: at(),
    createdAt: createdAt(),
  },
  (table) => [
    ...valueChecks(table),
    uniqueIndex("leader_applications_one_open").on(table.userId).where(sql`${table.status} <> 'expired'`),
    index().on(table.userId, table.id),
    index("leader_applications_running").on(table.endsAt).where(sql`${table.status} = 'assessing'`),
  ],
);

export const qualifiedFriends = pgTable(
  "qualified_friends",
  {
    friendId: ofUser(),
    /** A month, or the id of a leader application. */
    period: text().notNull(),
    inviterId: ofUser(),
    qualifiedAt: at().notNull(),
    /** Since when the friend does not count: their device is under review, or they are suspended. */
    heldAt: at(),
  },
  (table) => [
    primaryKey({ columns: [table.friendId, table.period] }),
    index().on(table.inviterId, table.period),
  ],
);

const boards = ["task", "game", "promotion"] as const;
export type Board = (typeof boards)[number];

const standing = () => ({
  board: choice(boards),
  period: char({ length: 7 }).notNull(),
  userId: ofUser(),
  /** Cents, or friends on the promotion board. */
  metric: amount().notNull(),
  reachedAt: at().notNull(),
  createdAt: createdAt(),
});

/** Everybody's figure of a month, raised by the write that earns it. A closed month never changes. */
export const rankings = pgTable(
  "rankings",
  {
    ...standing(),
    /** False while the account is not active, or its user not verified. */
    listed: boolean().notNull().default(true),
    /** From the closing on. */
    prizeCents: amount().notNull().default(0),
  },
  (table) => [
    ...valueChecks(table),
    primaryKey({ columns: [table.board, table.period, table.userId] }),
    index("rankings_order")
      .on(table.board, table.period, sql`(-${table.metric})`, table.reachedAt, table.userId)
      .where(sql`${table.listed}`),
  ],
);

/** Who stood at every thousandth rank a while ago: a rank far down is counted from the nearest of them. */
export const rankMarks = pgTable("rank_marks", { ...standing(), rank: integer().notNull() }, (table) => [
  ...valueChecks(table),
  primaryKey({ columns: [table.board, table.period, table.rank] }),
]);

/** Whoever inserts the row closes the month. */
export const closedMonths = pgTable("closed_months", {
  period: char({ length: 7 }).primaryKey(),
  createdAt: createdAt(),
});
