/*
 * Shows a user's store with its tasks and figures, and keeps the follows between users. A follow
 * is a mark of type "follow" whose userId is the follower and whose targetId is the followed.
 * Tasks and followers come in pages: a query sorts by two keys, cutPage makes the next cursor from
 * them, and keysBefore reads it back on the following request. The keys of the sort, the
 * comparison and the cursor must therefore stay the same.
 */
import { and, desc, eq, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { Follow, ListFollowers, ListFollowing, ReadStore, Unfollow } from "../../contract/stores";
import { reputationScore } from "../../rules/reputation";
import { clock } from "../base/clock";
import { conflict } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { marks, tasks, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { hasRoomFor, MOST_MARKS, mark, markedBy, unmark } from "../records/marks";
import { findUser, userReference, userReferenceColumns } from "../records/users";
import { isOnOffer } from "../tasks/on-offer";
import { isPublic } from "../tasks/task-list";
import { selectTasks, viewedTasks } from "../tasks/viewed-tasks";

export const storeRoutes: Routes = async (app) => {
  answer(app, ReadStore, read(readStore));
  answer(app, ListFollowing, read(listFollowing));
  answer(app, ListFollowers, read(listFollowers));
  answer(app, Follow, transact(follow));
  answer(app, Unfollow, transact(unfollow));
};

const PAGE_SIZE = 100;

async function readStore(db: Database, { user, params, query, origin }: Asked<typeof ReadStore>) {
  const owner = await findUser(db, params.id);
  const now = clock.now();
  // Shared by the list and the sums, so that the figures cover exactly the tasks that the pages
  // show.
  const inStore = and(eq(tasks.publisherId, owner.id), isPublic);
  // As a number it can be sorted, compared with the cursor and summed into openTaskCount.
  const isOpen = sql`${isOnOffer(now)}::int`;
  const last = query.before ? keysBefore(query.before, "isOpen") : undefined;
  // The pairs are compared key by key: after a cursor of 1 and id 5 come the open tasks with ids
  // below 5, then all that are not open. The one row beyond the page tells cutPage whether more
  // follow.
  const [found, reference, sums, followingCount, followersCount] = await Promise.all([
    selectTasks(db, now)
      .where(and(inStore, last && sql`(${isOpen}, ${tasks.id}) < (${last.isOpen}::bigint, ${last.id})`))
      .orderBy(desc(isOpen), desc(tasks.id))
      .limit(PAGE_SIZE + 1),
    only(db.select(userReferenceColumns).from(users).where(eq(users.id, owner.id))),
    only(
      db
        .select({
          openTaskCount: sql<number>`coalesce(sum(${isOpen}), 0)::int`,
          completedCount: sql<number>`coalesce(sum(${tasks.completedCount}), 0)::int`,
        })
        .from(tasks)
        .where(inStore),
    ),
    db.$count(marks, markedBy(owner.id, "follow")),
    db.$count(marks, follows(owner.id)),
  ]);
  // This must give the same 1 or 0 as isOpen does in the query, or the next page would skip or
  // repeat tasks. It relies on selectTasks reporting no slots for a task that is not on offer.
  const { rows, nextBefore } = cutPage(found, PAGE_SIZE, (task) => [
    Number(task.availableSlots > 0),
    task.id,
  ]);
  return {
    store: {
      user: { ...userReference(reference, origin), bio: "", reputationScore: reputationScore(owner) },
      tasks: await viewedTasks(db, rows, user, origin),
      followingCount,
      followersCount,
      ...sums,
    },
    nextBefore,
  };
}

const follows = (userId: Id<"user">) => and(eq(marks.type, "follow"), eq(marks.targetId, userId));

async function listFollowing(db: Database, { params, origin }: Asked<typeof ListFollowing>) {
  // This list needs no pages, since follow refuses to go beyond MOST_MARKS.
  const rows = await db
    .select(userReferenceColumns)
    .from(marks)
    .innerJoin(users, eq(users.id, marks.targetId))
    .where(markedBy(params.id, "follow"))
    .orderBy(desc(marks.createdAt));
  return { items: rows.map((row) => userReference(row, origin)) };
}

async function listFollowers(db: Database, { params, query, origin }: Asked<typeof ListFollowers>) {
  const last = query.before ? keysBefore(query.before, "since") : undefined;
  // Followers have no such limit. The follower's id is the second key, so that marks made at the
  // same moment keep one order across pages.
  const found = await db
    .select({ ...userReferenceColumns, since: marks.createdAt })
    .from(marks)
    .innerJoin(users, eq(users.id, marks.userId))
    .where(
      and(
        follows(params.id),
        last && sql`(${marks.createdAt}, ${marks.userId}) < (${new Date(last.since)}, ${last.id})`,
      ),
    )
    .orderBy(desc(marks.createdAt), desc(marks.userId))
    .limit(PAGE_SIZE + 1);
  const { rows, nextBefore } = cutPage(found, PAGE_SIZE, ({ since, id }) => [since, id]);
  return { items: rows.map((row) => userReference(row, origin)), nextBefore };
}

async function follow(tx: Tx, { user, params }: Asked<typeof Follow>) {
  if ((await findUser(tx, params.id)).id === user.id) throw conflict("不能关注自己");
  // The target is passed so that following the same user again succeeds even when the list is
  // full.
  if (!(await hasRoomFor(tx, user.id, "follow", params.id))) throw conflict(`最多关注${MOST_MARKS}人`);
  await mark(tx, user.id, "follow", params.id);
  return {};
}

async function unfollow(tx: Tx, { user, params }: Asked<typeof Unfollow>) {
  await unmark(tx, user.id, "follow", params.id);
  return {};
}
