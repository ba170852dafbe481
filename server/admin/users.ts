/*
 * Gives administrators a directory of users: a page filtered by text, role and status, and one
 * user in full. Both go through `userReply`, as does the general search, so that a user looks the
 * same wherever he is listed. The full view gathers wallet, membership, payout accounts, identity
 * checks, ledger and dispositions in separate reads, and starts them only once the user is known
 * to exist. The real name leaves the server masked.
 */
import { and, desc, eq, ne } from "drizzle-orm";
import { type AdminUser, ListUsers, ReadUser } from "../../contract/admin/users";
import { maskName } from "../../rules/masks";
import { clock } from "../base/clock";
import { notFound } from "../base/refusal";
import { decrypt } from "../base/secrets";
import { type Database, only } from "../database/connection";
import {
  applications,
  audit,
  identityChecks,
  ledger,
  memberships,
  payoutBindings,
  tasks,
  users,
  wallets,
} from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { userMatches } from "../records/user-search";
import { aboutUser, readDispositions } from "./dispositions";
import { newestPage } from "./list-parts";

export const userDirectoryRoutes: Routes = async (app) => {
  answer(app, ListUsers, read(listUsers), administrator);
  answer(app, ReadUser, read(readUser), administrator);
};

async function listUsers(db: Database, { query, settings }: Asked<typeof ListUsers>) {
  const { q, role, status, ...paging } = query;
  // Filters that were not given are undefined, and `and` skips them.
  const wanted = and(
    q ? userMatches(q, settings) : undefined,
    role && eq(users.role, role),
    status && (status === "active" ? eq : ne)(users.status, "active"),
  );
  const { onPage, total } = await newestPage(db, users, wanted, paging);
  const rows = await db.select().from(users).where(onPage).orderBy(desc(users.id));
  return { items: rows.map(userReply), total };
}

/**
 * Picks its fields one by one, so a column added to `users` does not reach the client by itself.
 * Keep it so: the row also holds the encrypted real name. A user without a phone gets an empty
 * text.
 */
export function userReply({
  id,
  publicId,
  displayName,
  phone,
  role,
  status,
  createdAt,
}: typeof users.$inferSelect): AdminUser {
  return {
    id,
    publicId,
    displayName,
    phone: phone ?? "",
    role,
    status: status === "active" ? "active" : "disabled",
    createdAt: createdAt.toISOString(),
  };
}

/**
 * Applies to identity checks, ledger entries and dispositions, each on its own. Payout accounts
 * are listed without a limit.
 */
const RECENT = 10;

async function readUser(db: Database, { params: { id }, settings }: Asked<typeof ReadUser>) {
  const [user] = await db.select().from(users).where(eq(users.id, id));
  if (!user) throw notFound("用户不存在");
  const wallet = await only(db.select().from(wallets).where(eq(wallets.userId, id)));
  const membership = await only(db.select().from(memberships).where(eq(memberships.userId, id)));
  // A membership that has run out keeps its row, so the date decides. Without a date, or with one
  // that is not later than now, `live` is undefined and the reply below names the plan "free" with
  // no benefit version.
  const live = membership.expiresAt && membership.expiresAt > clock.now() ? membership : undefined;
  const bindings = await db.select().from(payoutBindings).where(eq(payoutBindings.userId, id));
  const checks = await db
    .select()
    .from(identityChecks)
    .where(eq(identityChecks.userId, id))
    .orderBy(desc(identityChecks.id))
    .limit(RECENT);
  const entries = await db
    .select()
    .from(ledger)
    .where(eq(ledger.userId, id))
    .orderBy(desc(ledger.id))
    .limit(RECENT);
  // The name is decrypted only to be masked, and `realNameMasked` is absent when none is stored.
  // The balance joins both wallets: 1200 cents of income and 300 of bounty show as 1500, while
  // frozen money is stated apart. The number of violations leaves out entries with the action
  // "restore", as these lift a measure.
  return {
    user: {
      ...userReply(user),
      realNameStatus: user.identityStatus,
      ...(user.realNameEnc && { realNameMasked: maskName(decrypt(user.realNameEnc, settings)) }),
    },
    counts: {
      tasks: await db.$count(tasks, eq(tasks.publisherId, id)),
      applications: await db.$count(applications, eq(applications.memberId, id)),
      violations: await db.$count(audit, and(aboutUser(id), ne(audit.action, "restore"))),
    },
    wallet: { balanceCents: wallet.incomeCents + wallet.bountyCents, frozenCents: wallet.frozenCents },
    membership: {
      planId: live?.planId ?? "free",
      benefitConfigVersion: live?.benefits?.configVersion ?? null,
    },
    bindings: bindings.map(({ type, accountMasked, status, reason }) => ({
      type,
      accountMasked,
      status,
      reviewReason: reason,
    })),
    identityVerifications: checks.map(({ status, provider, createdAt }) => ({
      status,
      provider,
      createdAt: createdAt.toISOString(),
    })),
    recentLedger: entries.map(({ kind, amountCents, createdAt }) => ({
      kind,
      amountCents,
      createdAt: createdAt.toISOString(),
    })),
    recentViolations: await readDispositions(db, aboutUser(id), RECENT),
  };
}
