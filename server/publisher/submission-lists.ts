/*
 * Answers a publisher's requests for sign-ups to his tasks: all of his, those of one task, or a
 * single one. Both lists go through page, which puts waiting sign-ups first and fills up with the
 * others, so one cursor has to lead through both parts. It holds a time and an id, and a time of 0
 * says that the waiting part is over. The rows found are turned into replies by submissionReplies.
 */
import { and, asc, desc, eq, inArray, lt, type SQL, sql } from "drizzle-orm";
import type { ApplicationStatus } from "../../contract/applications";
import {
  ListPublisherApplications,
  ListTaskApplications,
  ReadPublisherApplication,
} from "../../contract/publisher";
import { applicationStatuses } from "../../contract/statuses";
import { notFound } from "../base/refusal";
import { type Database, only } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { applications } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import { type Asked, limitOf } from "../http/asked";
import { read } from "../http/transact";
import { deadlinesFirst } from "../tasks/deadlines";
import { findOwnTask } from "../tasks/own-task";
import { submissionReplies } from "./submission-reply";

export const submissionListRoutes: Routes = async (app) => {
  answer(app, ListPublisherApplications, read(listAll), deadlinesFirst);
  answer(app, ListTaskApplications, read(listOfTask), deadlinesFirst);
  answer(app, ReadPublisherApplication, read(readOne), deadlinesFirst);
};

async function listAll(db: Database, asked: Asked<typeof ListPublisherApplications>) {
  return page(db, eq(applications.publisherId, asked.user.id), asked);
}

async function listOfTask(db: Database, asked: Asked<typeof ListTaskApplications>) {
  // The filter below names the task alone, so it is this lookup by user that ties the list to its
  // publisher.
  const task = await findOwnTask(db, asked.params.id, asked.user.id);
  return page(db, eq(applications.taskId, task.id), asked);
}

async function readOne(db: Database, { user, params, origin }: Asked<typeof ReadPublisherApplication>) {
  const rows = await db
    .select()
    .from(applications)
    .where(and(eq(applications.id, params.id), eq(applications.publisherId, user.id)));
  // A sign-up under another publisher gets the same refusal as an id that does not exist.
  if (rows.length === 0) throw notFound("提交记录不存在");
  return { application: await only(submissionReplies(db, rows, origin)) };
}

type PageAsked = Pick<Asked<typeof ListTaskApplications>, "query" | "origin">;

/** Two lists in a row: what waits, by the time it was handed in, then all others by their ids. */
async function page(db: Database, among: SQL, { query, origin }: PageAsked) {
  const limit = limitOf(query);
  const statuses = new Set(query.status ?? applicationStatuses);
  const last = query.before ? keysBefore(query.before, "waitsSince") : undefined;
  const isPastWaiting = last?.waitsSince === NOT_WAITING;
  // The delete has to come first, because it also takes pending out of the set that newest gets.
  // Behind the other condition it would be skipped once the waiting part is over, and waiting rows
  // would show up again.
  const wantsWaiting = statuses.delete("pending") && !isPastWaiting;
  const found = wantsWaiting ? await longestWaiting(db, among, last, limit + 1) : [];
  const beforeId = isPastWaiting ? last.id : undefined;
  // With a limit of 20 and 5 waiting rows, newest is asked for 16, which makes 21 in all. A cursor
  // still inside the waiting part sets no beforeId, so the others start from their newest.
  found.push(...(await newest(db, among, [...statuses], beforeId, limit + 1 - found.length)));
  const { rows, nextBefore } = cutPage(found, limit, ({ status, submittedAt, id }) => [
    (status === "pending" && submittedAt) || NOT_WAITING,
    id,
  ]);
  return { items: await submissionReplies(db, rows, origin), nextBefore };
}

const NOT_WAITING = 0;

function longestWaiting(
  db: Database,
  among: SQL,
  last: { waitsSince: number; id: string } | undefined,
  limit: number,
) {
  const { submittedAt, id } = applications;
  // Compared as a pair, in the order of the sort: rows handed in at the same moment are told apart
  // by id, so a page break between them loses and repeats none.
  const isLater = last && sql`(${submittedAt}, ${id}) > (${new Date(last.waitsSince)}, ${last.id})`;
  return db
    .select()
    .from(applications)
    .where(and(among, eq(applications.status, "pending"), isLater))
    .orderBy(asc(submittedAt), asc(id))
    .limit(limit);
}

/** The index is ordered within each status: the newest of each are taken from it, and only those are sorted. */
async function newest(
  db: Database,
  among: SQL,
  statuses: ApplicationStatus[],
  beforeId: string | undefined,
  limit: number,
) {
  // Without statuses the union below would be empty, which is not valid SQL.
  if (limit === 0 || statuses.length === 0) return [];
  const isOlder = beforeId ? lt(applications.id, sql`${beforeId}`) : undefined;
  const ofEach = statuses.map((status) =>
    db
      .select({ id: applications.id })
      .from(applications)
      .where(and(among, eq(applications.status, status), isOlder))
      .orderBy(desc(applications.id))
      .limit(limit),
  );
  const ids = sql`(SELECT id FROM (${sql.join(ofEach, sql` UNION ALL `)}) newest ORDER BY id DESC LIMIT ${limit})`;
  return db.select().from(applications).where(inArray(applications.id, ids)).orderBy(desc(applications.id));
}
