/*
 * Answers an administrator's search with three groups: users, tasks and violation cases. The users
 * are read first, because their ids then widen the two later queries: a task or case also fits
 * when its publisher is among them. Each group is cut to the same `limit`, newest first, and the
 * text is matched to tasks by the same `taskFits` that the task directory uses.
 */
import { and, desc, eq, inArray, or, type SQL } from "drizzle-orm";
import { union } from "drizzle-orm/pg-core";
import { SearchEverything } from "../../contract/admin/overview";
import type { Database } from "../database/connection";
import { cases, tasks, users } from "../database/schema";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read } from "../http/transact";
import { userMatches } from "../records/user-search";
import { whoColumns } from "../records/users";
import { taskFits } from "./tasks";
import { userReply } from "./users";

export const searchRoutes: Routes = async (app) => {
  answer(app, SearchEverything, read(search), administrator);
};

/** A person's tasks and cases are found with him. */
async function search(db: Database, { query, settings }: Asked<typeof SearchEverything>) {
  const { q } = query;
  const limit = limitOf(query, 50, 8);
  const isWanted = userMatches(q, settings);
  const people = await db.select().from(users).where(isWanted).orderBy(desc(users.id)).limit(limit);
  // Holds only the people read above, so tasks come in through their publisher for those shown in
  // the reply. With nobody found, the list is empty and this condition fits nothing.
  const isTheirs = inArray(
    tasks.publisherId,
    people.map(({ id }) => id),
  );
  // As two queries, each uses an index. Joined by OR, they would read every task.
  const newest = (wanted: SQL | undefined) =>
    db.select({ id: tasks.id }).from(tasks).where(wanted).orderBy(desc(tasks.id)).limit(limit);
  const { title, bountyName, status } = tasks;
  // The union drops a task that both halves found. Cutting each half to `limit` loses nothing:
  // with a limit of 8 it yields at most 16 ids, and the newest 8 of all matches are among them.
  const foundTasks = await db
    .select({ title, bountyName, status, publisher: whoColumns })
    .from(tasks)
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(inArray(tasks.id, union(newest(taskFits(q)), newest(isTheirs))))
    .orderBy(desc(tasks.id))
    .limit(limit);
  // `taskFits` and `isTheirs` speak of columns of `tasks`, so that table has to be joined here.
  const foundCases = await db
    .select({
      id: cases.id,
      caseNo: cases.caseNo,
      code: cases.category,
      status: cases.status,
      task: { title },
      publisher: whoColumns,
    })
    .from(cases)
    .innerJoin(tasks, eq(tasks.id, cases.taskId))
    .innerJoin(users, eq(users.id, tasks.publisherId))
    .where(
      and(eq(cases.type, "task_violation"), or(eq(cases.caseNo, q.toUpperCase()), taskFits(q), isTheirs)),
    )
    .orderBy(desc(cases.id))
    .limit(limit);
  return {
    query: q,
    total: people.length + foundTasks.length + foundCases.length,
    groups: {
      users: people.map(userReply),
      tasks: foundTasks,
      violationCases: foundCases.map((found) => ({ ...found, caseNo: found.caseNo ?? "" })),
    },
  };
}
