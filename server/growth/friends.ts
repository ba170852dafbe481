/*
 * Answers a user's request for a page of their friends, of the first or second level, newest
 * binding first. For friends of the first level it also judges how far each one counts as
 * qualified in the running month; the facts for that are read once for the whole page and joined
 * to the rows by user id. The tests themselves come from `friend-facts`. The totals per level are
 * counted separately, over all friends instead of a page.
 */
import { and, desc, eq, inArray, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type InviteRecord, ListFriends, type QualificationReason } from "../../contract/invites";
import { chinaMonth, startOfChinaDay } from "../../rules/china-time";
import { monthSpan } from "../../rules/months";
import { clock } from "../base/clock";
import { type Database, only } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { inviteRelations, qualifiedFriends, users } from "../database/schema";
import { contains } from "../database/search";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";
import { whoColumns } from "../records/users";
import { lastingQualification, monthOf, qualification, readFriends, withIncome } from "./friend-facts";

/** Those whom the user has invited, and those whom they invited in turn. */
export const friendRoutes: Routes = async (app) => {
  answer(app, ListFriends, read(listFriends));
};

const PAGE = 50;

const isFriendOf = (userId: Id<"user">, level: 1 | 2) =>
  eq(level === 1 ? inviteRelations.inviterId : inviteRelations.level2Id, userId);

/**
 * `now` only decides where today begins, by the Chinese day; `all` has no limit in time.
 */
export function countLevel(db: Database, userId: Id<"user">, level: 1 | 2, now: Date) {
  const isNew = sql`${inviteRelations.boundAt} >= ${startOfChinaDay(now)}`;
  return only(
    db
      .select({ all: sql<number>`count(*)`, today: sql<number>`count(*) FILTER (WHERE ${isNew})` })
      .from(inviteRelations)
      .where(isFriendOf(userId, level)),
  );
}

async function listFriends(db: Database, { user, query }: Asked<typeof ListFriends>) {
  const level = query.level === 1 ? 1 : 2;
  const { userId } = inviteRelations;
  const boundAt = sql`${inviteRelations.boundAt}`.mapWith(inviteRelations.createdAt);
  const last = query.before ? keysBefore(query.before, "boundAt") : undefined;
  // Friends bound at the same moment are told apart by id, in the order and in the cursor alike.
  // Without the id, a page that ended between two of them would skip the second. The one row
  // beyond the page shows whether another page follows.
  const found = await db
    .select({ id: userId, boundAt, ...whoColumns })
    .from(inviteRelations)
    .innerJoin(users, eq(users.id, userId))
    .where(
      and(
        isFriendOf(user.id, level),
        query.search ? contains(users.publicId, query.search) : undefined,
        last && sql`(${boundAt}, ${userId}) < (${new Date(last.boundAt)}, ${last.id})`,
      ),
    )
    .orderBy(desc(boundAt), desc(userId))
    .limit(PAGE + 1);
  const { rows, nextBefore } = cutPage(found, PAGE, (row) => [row.boundAt, row.id]);
  // For the second level no ids are passed, so its records carry no qualification fields.
  const reasons = await qualifications(db, level === 1 ? rows.map(({ id }) => id) : []);
  const items = rows.map(({ id, ...row }): InviteRecord => {
    const reason = reasons.get(id);
    const judged = reason && {
      qualificationStatus: statuses[reason] ?? "not_qualified",
      qualificationReasonCode: reason,
    };
    return { ...row, level, boundAt: row.boundAt.toISOString(), ...judged };
  });
  return { items, nextBefore };
}

const statuses: Partial<Record<QualificationReason, InviteRecord["qualificationStatus"]>> = {
  QUALIFIED: "qualified",
  DUPLICATE_DEVICE_COMMISSION_REVIEW: "pending_review",
};

/** In the running month. */
async function qualifications(db: Database, ids: Id<"user">[]) {
  const month = chinaMonth(clock.now());
  const { start, end } = monthSpan(month);
  const friends = await readFriends(db, ids);
  const starts = friends.map((friend) => Number(monthOf(friend, month).start));
  // One query serves all friends, from the earliest start among them. The wider period lets no
  // false earner through: income before a friend's own `askedAt` is left out, and a friend bound
  // outside the month fails before income is looked at.
  const [earners, stored] = await Promise.all([
    withIncome(db, ids, { start: new Date(Math.min(Number(start), ...starts)), end }),
    db
      .select({ id: qualifiedFriends.friendId })
      .from(qualifiedFriends)
      .where(and(inArray(qualifiedFriends.friendId, ids), eq(qualifiedFriends.period, month))),
  ]);
  return new Map(
    friends.map((friend) => {
      const { userId } = friend.relation;
      // A stored row for this month spares the friend the full tests, even while it is held.
      const hasQualified = stored.some(({ id }) => id === userId);
      return [
        userId,
        hasQualified
          ? lastingQualification(friend)
          : qualification(friend, monthOf(friend, month), earners.has(userId)),
      ];
    }),
  );
}
