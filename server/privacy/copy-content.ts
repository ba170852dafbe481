/*
 * Gathers what the database holds about one user into a nested outline for a copy of his data.
 * `contentOfCopy` joins the branches: `person` queries at once and decrypts, while the others
 * describe their rows to `rowsOf` by table, condition and a list of columns. Conditions tie the
 * rows to the user, as owner, author or party, and `numberOf` puts a public number in the place of
 * another user's id.
 */
import { and, desc, eq, ne, type SQLWrapper, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { maskAccount, maskName } from "../../rules/masks";
import { decrypt, type Keys } from "../base/secrets";
import type { Tx } from "../database/connection";
import * as stored from "../database/schema";
import { findUser } from "../records/users";
import { nestedRows, type Outline, rowsOf } from "./copy-text";
import { openedBy, statedBy } from "./own-words";

type UserId = Id<"user">;

/** All that an account has. Every column is named here, so a secret that is added later stays out by itself. */
export async function contentOfCopy(tx: Tx, id: UserId, keys: Keys): Promise<Outline> {
  // Only `person` is awaited, as it alone reads and decrypts here. Its two entries, `profile` and
  // `preferences`, stand beside the lists from `account` in one branch; a list there with one of
  // these names would replace the entry.
  return {
    account: { ...(await person(tx, id, keys)), ...account(id) },
    tasks: published(id),
    applications: signUps(id),
    money: money(id),
    messages: words(tx, id),
  };
}

/** Other people appear by their user number alone. */
const numberOf = (userId: SQLWrapper) => sql`(SELECT public_id FROM users other WHERE other.id = ${userId})`;

/**
 * The keys serve two fields, the real name and the identity number. Both are decrypted only to be
 * masked at once, so their clear text does not get into the outline.
 */
async function person(tx: Tx, id: UserId, keys: Keys): Promise<Outline> {
  const { identityChecks } = stored;
  const user = await findUser(tx, id);
  // The highest id is the latest verified check, and the identity number is taken from that one.
  // Checks with another status give no number here, though `account` lists them with status and
  // reason.
  const check = await tx.query.identityChecks.findFirst({
    where: and(eq(identityChecks.userId, id), eq(identityChecks.status, "verified")),
    orderBy: desc(identityChecks.id),
  });
  // A user without a stored real name, or without a verified check, gets an empty text in that
  // field, and nothing is decrypted for it.
  const profile = {
    publicId: user.publicId,
    displayName: user.displayName,
    phoneMasked: maskAccount(user.phone ?? ""),
    realNameStatus: user.identityStatus,
    realNameMasked: user.realNameEnc ? maskName(decrypt(user.realNameEnc, keys)) : "",
    idNumberMasked: check ? maskAccount(decrypt(check.numberEnc, keys)) : "",
    ratings: user.ratings,
    goodRatings: user.goodRatings,
    createdAt: user.createdAt,
  };
  // Both are single values rather than rows of a table, so they go into the outline as finished
  // JSON text.
  return { profile: JSON.stringify(profile), preferences: JSON.stringify(user.preferences) };
}

function account(id: UserId): Outline {
  const { agreements, payoutBindings, sessions, identityChecks, inviteRelations, leaderApplications } =
    stored;
  const { marks, notices, files, deletions } = stored;
  // Invitations are read from both ends, and only bound ones: `invitedBy` finds the row in which
  // the user is the one invited, `invited` the rows in which he is the inviter. A mark shows the
  // public number of its target where a user has that id, and otherwise the id itself as text,
  // through `coalesce`. Notices of the `admin` channel and files made for an export are left out.
  return {
    agreements: rowsOf(agreements, eq(agreements.userId, id), ["type", "version", "source"]),
    identityChecks: rowsOf(identityChecks, eq(identityChecks.userId, id), ["status", "reason", "decidedAt"]),
    payoutAccounts: rowsOf(payoutBindings, eq(payoutBindings.userId, id), [
      "type",
      "status",
      "accountMasked",
      "nickname",
    ]),
    sessions: rowsOf(sessions, eq(sessions.userId, id), ["deviceName", "lastSeenAt", "expiresAt", "endedAt"]),
    invitedBy: rowsOf(
      inviteRelations,
      and(eq(inviteRelations.userId, id), eq(inviteRelations.status, "bound")),
      ["boundAt"],
      {
        user: numberOf(inviteRelations.inviterId),
      },
    ),
    invited: rowsOf(
      inviteRelations,
      and(eq(inviteRelations.inviterId, id), eq(inviteRelations.status, "bound")),
      ["boundAt"],
      {
        user: numberOf(inviteRelations.userId),
      },
    ),
    leaderApplications: rowsOf(leaderApplications, eq(leaderApplications.userId, id), [
      "status",
      "target",
      "endsAt",
    ]),
    marks: rowsOf(marks, eq(marks.userId, id), ["type", "detail"], {
      target: sql`coalesce(${numberOf(marks.targetId)}, ${marks.targetId}::text)`,
    }),
    // Without their bodies, which quote what others wrote.
    notifications: rowsOf(notices, and(eq(notices.userId, id), ne(notices.channel, "admin")), [
      "type",
      "title",
      "readAt",
    ]),
    files: rowsOf(files, and(eq(files.ownerId, id), ne(files.purpose, "export")), [
      "id",
      "purpose",
      "contentType",
      "sizeBytes",
    ]),
    deletionRequests: rowsOf(deletions, eq(deletions.userId, id), ["status", "reason"]),
  };
}

function published(id: UserId) {
  const { tasks, schedulePlans: plans } = stored;
  // The condition names `tasks.id`, a column of the query around it, so these rows make sense only
  // nested in the query on tasks below, where each task gets its own plans.
  const ownPlans = rowsOf(plans, eq(plans.taskId, tasks.id), [
    "type",
    "startsAt",
    "endsAt",
    "repeatMode",
    "enabled",
  ]);
  return rowsOf(
    tasks,
    eq(tasks.publisherId, id),
    [
      "id",
      "status",
      "title",
      "category",
      "bountyName",
      "content",
      "settings",
      "unitRewardMicros",
      "totalSlots",
      "completedCount",
      "rewardBudgetCents",
      "serviceFeeCents",
      "usedRewardCents",
      "refundedCents",
      "platformReason",
      "approvedAt",
      "endedAt",
    ],
    { plans: nestedRows(ownPlans) },
  );
}

function signUps(id: UserId) {
  const { applications, submissions } = stored;
  // Tied to the application's row in the same way as the plans are to their task: each sign-up
  // carries its own revisions.
  const handedIn = rowsOf(submissions, eq(submissions.applicationId, applications.id), [
    "revision",
    "note",
    "stepValues",
    "proofFiles",
  ]);
  // Only sign-ups in which the user is the member; those that others made for his tasks are not
  // listed here. The title is read from the application's own snapshot, not from `tasks`, and `->`
  // leaves it a JSON value. The publisher appears by number.
  return rowsOf(
    applications,
    eq(applications.memberId, id),
    [
      "id",
      "orderNo",
      "taskId",
      "status",
      "unitRewardMicros",
      "payoutCents",
      "reviewedAt",
      "rating",
      "ratingTags",
    ],
    {
      taskTitle: sql`${applications.taskSnapshot} -> 'title'`,
      publisher: numberOf(applications.publisherId),
      submissions: nestedRows(handedIn),
    },
  );
}

function money(id: UserId): Outline {
  const { wallets, ledger, withdrawals, payments, productOrders: orders, memberships } = stored;
  const { stock, stockMoves, rewards, rankings } = stored;
  // The `CASE` has no `ELSE`, so a red packet with no `settledAt` gives null for its amount. One
  // of 500 cents shows null before it is settled and 500 after; a reward of another type shows its
  // amount in either state.
  return {
    wallets: rowsOf(wallets, eq(wallets.userId, id), ["incomeCents", "bountyCents", "frozenCents"]),
    ledger: rowsOf(ledger, eq(ledger.userId, id), [
      "id",
      "wallet",
      "kind",
      "amountCents",
      "frozenDeltaCents",
      "taskId",
      "detail",
    ]),
    withdrawals: rowsOf(withdrawals, eq(withdrawals.userId, id), [
      "id",
      "wallet",
      "amountCents",
      "feeCents",
      "status",
      "reason",
      "decidedAt",
    ]),
    payments: rowsOf(payments, eq(payments.userId, id), ["id", "type", "amountCents", "status", "paidAt"]),
    orders: rowsOf(orders, eq(orders.userId, id), ["orderNo", "product", "amountCents", "status", "paidAt"]),
    memberships: rowsOf(memberships, eq(memberships.userId, id), ["planId", "startsAt", "expiresAt"]),
    stock: rowsOf(stock, eq(stock.userId, id), ["type", "quantity", "expiresAt"]),
    stockMoves: rowsOf(stockMoves, eq(stockMoves.userId, id), ["type", "delta", "reason", "taskId"]),
    rewards: rowsOf(rewards, eq(rewards.userId, id), ["type", "status", "period", "settledAt"], {
      // A red packet keeps its amount to itself until it is opened.
      amountCents: sql`CASE WHEN ${rewards.type} <> 'red_packet' OR ${rewards.settledAt} IS NOT NULL THEN ${rewards.amountCents} END`,
      friend: numberOf(rewards.friendId),
    }),
    rankings: rowsOf(rankings, eq(rankings.userId, id), ["board", "period", "metric", "prizeCents"]),
  };
}

/**
 * Selects by author rather than by thread: of a chat or a ticket, the user gets his own messages,
 * and the replies of others stay out. `threadId` still tells which messages belong together.
 */
function words(tx: Tx, id: UserId): Outline {
  const { messages, cases, caseStatements, applications, tickets, discoverPosts } = stored;
  // What staff note among themselves is about others.
  const writtenIn = (place: typeof messages.$inferSelect.threadType) =>
    rowsOf(
      messages,
      and(eq(messages.authorId, id), eq(messages.threadType, place), ne(messages.type, "internal_note")),
      ["threadId", "type", "content", "files"],
    );
  // The reason for a rejection is the publisher's text, so it goes into his copy; `signUps` does
  // not name that column for the member. An empty reason means there is nothing of his to show.
  const hasRejected = and(eq(applications.publisherId, id), ne(applications.rejectionReason, ""));
  return {
    chats: writtenIn("conversation"),
    comments: writtenIn("discover_post"),
    posts: rowsOf(discoverPosts, eq(discoverPosts.authorId, id), ["id", "title", "content"]),
    cases: rowsOf(cases, openedBy(id), ["id", "type", "status", "taskId", "category", "reason", "evidence"]),
    statements: rowsOf(caseStatements, statedBy(tx, id), ["caseId", "type", "text", "evidence"]),
    rejections: rowsOf(applications, hasRejected, ["orderNo", "rejectionReason", "rejectionEvidence"]),
    tickets: rowsOf(tickets, eq(tickets.userId, id), [
      "id",
      "ticketNo",
      "subject",
      "status",
      "rating",
      "ratingComment",
    ]),
    ticketMessages: writtenIn("ticket"),
  };
}
