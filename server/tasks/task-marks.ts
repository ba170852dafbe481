/*
 * Keeps what a member has viewed, favoured or blocked among the tasks, and lists it again.
 * Viewing, favouring and blocking first pass through findTask, which throws for a task the user
 * may not know of, before a mark is written. The lists join the marks to the tasks, so they show a
 * task's present title and status. The public view count goes its own way: it is gathered in this
 * process's memory and added to the task after the mark's transaction.
 */
import { and, desc, eq, gte, inArray, ne, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import {
  AddFavorite,
  BlockTask,
  ListFavorites,
  ListTaskBlocks,
  ListTaskViews,
  RecordTaskView,
  RemoveFavorite,
  type ViewSource,
} from "../../contract/tasks";
import { addHours } from "../../rules/deadlines";
import { VIEW_DAYS, VIEWS_SHOWN } from "../../rules/views";
import { clock } from "../base/clock";
import { conflict } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { marks, tasks, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { avatarAddress } from "../http/picture-address";
import { read, transact } from "../http/transact";
import { hasRoomFor, MOST_MARKS, mark, markedBy, unmark } from "../records/marks";
import { shownAvatarId, shownName } from "../records/users";
import { findTask } from "./task-list";

/** What a member has marked among the tasks: seen, kept, hidden. */
export const taskMarkRoutes: Routes = async (app) => {
  answer(app, RecordTaskView, async (request, reply) => {
    // The count comes after the transaction, so a view that throws here is not counted, and the
    // mark holds no transaction open while the task's row is updated.
    const recorded = await transact(recordView)(request, reply);
    await countView(request.server.db, request.params.id);
    return recorded;
  });
  answer(app, ListTaskViews, read(listViews));
  answer(app, AddFavorite, transact(addFavorite));
  answer(app, RemoveFavorite, transact(removeFavorite));
  answer(app, ListFavorites, read(listFavorites));
  answer(app, BlockTask, transact(block));
  answer(app, ListTaskBlocks, read(listBlocks));
};

async function recordView(tx: Tx, { user, params, body }: Asked<typeof RecordTaskView>) {
  const task = await findTask(tx, user, params.id);
  await mark(tx, user.id, "view", task.id, { detail: body.source });
  return {};
}

/** Views that are not yet in the database, by task */
const uncounted = new Map<Id<"task">, number>();
/**
 * Tasks whose views some request is writing at this moment. Other requests for them only add to
 * the waiting number and leave.
 */
const counting = new Set<Id<"task">>();

/**
 * A thousand people may open one task at once: whoever comes first counts them all, one statement after the other. He
 * waits for no lock either: the views of a task that somebody holds are counted with its next one.
 */
async function countView(db: Database, id: Id<"task">) {
  // The view is added before the check, so that the request already counting finds it. Nothing is
  // awaited between the check and the entry in the set, so two requests of this process cannot
  // both start counting a task.
  uncounted.set(id, (uncounted.get(id) ?? 0) + 1);
  if (counting.has(id)) return;
  counting.add(id);
  try {
    // Reads the number again after each update, for views that came meanwhile. If 1 is being
    // written while 3 more arrive, the map holds 4, 4 - 1 = 3 remain, and the next round adds
    // those 3 and clears the entry.
    for (let views = uncounted.get(id); views; views = uncounted.get(id)) {
      // Selects the task's row only if nobody has it locked; otherwise the update finds nothing to
      // change.
      const free = db.select({ id: tasks.id }).from(tasks).where(eq(tasks.id, id));
      const { rowCount } = await db
        .update(tasks)
        .set({ viewCount: sql`${tasks.viewCount} + ${views}` })
        .where(inArray(tasks.id, free.for("no key update", { skipLocked: true })));
      // No row was free: the number stays in the map, and the task's next view tries again with
      // all of them.
      if (!rowCount) return;
      const later = (uncounted.get(id) ?? 0) - views;
      if (later > 0) uncounted.set(id, later);
      else uncounted.delete(id);
    }
  } finally {
    // Must run after a failed update too, or this process would never count views of the task
    // again.
    counting.delete(id);
  }
}

async function listViews(db: Database, { user }: Asked<typeof ListTaskViews>) {
  const rows = await db
    .select({
      taskId: tasks.id,
      title: tasks.title,
      category: tasks.category,
      bountyName: tasks.bountyName,
      status: tasks.status,
      unitRewardMicros: tasks.unitRewardMicros,
      viewedAt: marks.updatedAt,
      source: marks.detail,
    })
    .from(marks)
    .innerJoin(tasks, eq(tasks.id, marks.targetId))
    .where(and(markedBy(user.id, "view"), gte(marks.updatedAt, addHours(clock.now(), -24 * VIEW_DAYS))))
    .orderBy(desc(marks.updatedAt))
    .limit(VIEWS_SHOWN);
  // The reward is sent as a string and the time as ISO text. The cast of the source checks
  // nothing; it relies on recordView having stored the source as the mark's detail.
  return {
    items: rows.map((row) => ({
      ...row,
      unitRewardMicros: String(row.unitRewardMicros),
      viewedAt: row.viewedAt.toISOString(),
      source: row.source as ViewSource,
    })),
  };
}

async function addFavorite(tx: Tx, { user, params }: Asked<typeof AddFavorite>) {
  const task = await findTask(tx, user, params.id);
  if (!(await hasRoomFor(tx, user.id, "favorite", task.id))) throw conflict(`最多收藏${MOST_MARKS}个任务`);
  await mark(tx, user.id, "favorite", task.id);
  return {};
}

/**
 * Does without findTask, so a member can drop a favourite even if he may no longer know of the
 * task.
 */
async function removeFavorite(tx: Tx, { user, params }: Asked<typeof RemoveFavorite>) {
  await unmark(tx, user.id, "favorite", params.id);
  return {};
}

const FAVORITES_A_PAGE = 100;

async function listFavorites(db: Database, { user, query, origin }: Asked<typeof ListFavorites>) {
  const { taskId, before } = query;
  // The mark of the previous page carries the time and task id of its last row. Both are compared
  // together below, so favourites kept at the same time are neither skipped nor repeated between
  // pages.
  const last = before ? keysBefore(before, "keptAt") : undefined;
  const found = await db
    .select({
      keptAt: marks.updatedAt,
      taskId: tasks.id,
      title: tasks.title,
      bountyName: tasks.bountyName,
      category: tasks.category,
      status: tasks.status,
      publisherPublicId: users.publicId,
      publisherDisplayName: shownName,
      publisherAvatarId: shownAvatarId,
    })
    .from(marks)
    .innerJoin(tasks, eq(tasks.id, marks.targetId))
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(
      and(
        markedBy(user.id, "favorite"),
        taskId && eq(marks.targetId, taskId),
        last && sql`(${marks.updatedAt}, ${marks.targetId}) < (${new Date(last.keptAt)}, ${last.id})`,
      ),
    )
    .orderBy(desc(marks.updatedAt), desc(marks.targetId))
    .limit(FAVORITES_A_PAGE + 1);
  // One row more than a page was asked for, to show whether another page follows. The key must
  // name the same columns as the ordering: of 102 favourites the first page gives 100 and a next
  // mark, the second gives 2 and null.
  const { rows, nextBefore } = cutPage(found, FAVORITES_A_PAGE, (row) => [row.keptAt, row.taskId]);
  return {
    items: rows.map(({ publisherAvatarId, keptAt: _, ...row }) => ({
      ...row,
      publisherAvatarUrl: avatarAddress(origin, publisherAvatarId),
    })),
    nextBefore,
    total: await db.$count(marks, markedBy(user.id, "favorite")),
  };
}

async function block(tx: Tx, { user, params }: Asked<typeof BlockTask>) {
  const task = await findTask(tx, user, params.id);
  await mark(tx, user.id, "block", task.id);
  return {};
}

/**
 * Unlike the favourites, blocked tasks disappear from this list once they have ended, though their
 * marks remain.
 */
async function listBlocks(db: Database, { user }: Asked<typeof ListTaskBlocks>) {
  const items = await db
    .select({ taskId: tasks.id, title: tasks.title })
    .from(marks)
    .innerJoin(tasks, eq(tasks.id, marks.targetId))
    .where(and(markedBy(user.id, "block"), ne(tasks.status, "ended")))
    .orderBy(desc(marks.updatedAt))
    .limit(MOST_MARKS);
  return { items };
}
