import { gzipSync } from "node:zlib";
import { and, eq, exists, inArray, isNotNull, or, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ListTasks, ReadTask } from "../../contract/tasks";
import { clock } from "../base/clock";
import { notFound } from "../base/refusal";
import { sharedReads } from "../base/shared-read";
import { ownTurns, turns } from "../base/turns";
import { type Database, only, type Tx } from "../database/connection";
import { applications, tasks } from "../database/schema";
import { anyone } from "../http/access";
import type { Handler } from "../http/answer";
import { answer, type Routes } from "../http/answer";
import { type Asked, askedOf, limitOf, type SignedInUser, type Visitor } from "../http/asked";
import { read } from "../http/transact";
import { deadlinesFirst } from "./deadlines";
import { readHallPage } from "./hall-order";
import { isDisplayedAt } from "./on-offer";
import { ownTaskReply } from "./own-task-reply";
import {
  forViewer,
  liveStatuses,
  type PublicTask,
  publicTask,
  selectTasks,
  viewedTasks,
} from "./viewed-tasks";

export const taskListRoutes: Routes = async (app) => {
  answer(app, ListTasks, taskLister(), { ...anyone, ...deadlinesFirst });
  answer(app, ReadTask, read(readTask), deadlinesFirst);
};

/** A search looks at every task on offer. Each asker has one at a time, and all together leave the database free. */
const inSearchTurn = turns(2, "当前搜索的人较多，请稍后再试");
const inOwnTurn = ownTurns("搜索过于频繁，请稍等几秒再试", { mostWaiting: 10 });
/**
 * A stranger can ask for ever other pages, and with a made-up mark for one that reads every task. The app shows the hall
 * only to users, who have their own lines and wait for no read of his.
 */
const inStrangersTurn = turns(2, "当前访问的人较多，请稍后再试");

/**
 * The most asked reply. Most readers want the same page: it is read and written out once for all who wait, and each
 * gets his own marks on it. It is packed lightly and in one go, which costs less than handing it to another thread.
 */
function taskLister(): Handler {
  const shared = sharedReads<{ list: PublicTask[]; nextBefore: string | null }>();
  return async (request, reply) => {
    const { db } = request.server;
    const { user, query, origin, networkAddress }: Asked<typeof ListTasks, Visitor> = askedOf(request);
    const { before, category, search, sort } = query;
    // Without what makes no difference: else everybody who asks for another limit above the greatest reads alone.
    const asked = { before, category, search, sort, limit: limitOf(query) };
    const readTasks = async () => {
      const { rows, nextBefore } = await readHallPage(db, asked);
      return { list: rows.map((row) => publicTask(row, origin)), nextBefore };
    };
    // Of a first page many may want the same. A search has had its turn already, and so has a later page.
    const isStrangersFirst = !user && !search && !before;
    const readPage = () =>
      shared(JSON.stringify([asked, origin, !user]), () =>
        isStrangersFirst ? inStrangersTurn(readTasks) : readTasks(),
      );
    const isAwaited = () => !request.socket.destroyed;
    const readInTurn = () => {
      if (search) return inOwnTurn(user?.id ?? networkAddress, () => inSearchTurn(readPage), isAwaited);
      return before && !user ? inStrangersTurn(readPage, isAwaited) : readPage();
    };
    const { list, nextBefore } = await readInTurn();
    const page = pageBytes(await forViewer(db, list, user, origin), nextBefore);
    reply.type("application/json; charset=utf-8").header("Vary", "Accept-Encoding");
    if (!/\bgzip\b(?!;)/.test(request.headers["accept-encoding"] ?? "")) return page;
    reply.header("Content-Encoding", "gzip");
    return gzipSync(page, { level: 2 });
  };
}

/**
 * The bytes of each task, written once for all readers: for a hundred tasks in Chinese that takes longer than
 * everything else together.
 */
const written = new WeakMap<object, Buffer>();

function pageBytes(items: Awaited<ReturnType<typeof forViewer>>, nextBefore: string | null) {
  const pieces = items.flatMap(({ reply, viewerDone }, position) => {
    const withoutEnd = written.get(reply) ?? Buffer.from(JSON.stringify(reply).slice(0, -1));
    written.set(reply, withoutEnd);
    const own = viewerDone ? `,"viewerDone":${JSON.stringify(viewerDone)}` : "";
    return [withoutEnd, Buffer.from(`${own}}${position < items.length - 1 ? "," : ""}`)];
  });
  return Buffer.concat([
    Buffer.from(`{"nextBefore":${JSON.stringify(nextBefore)},"items":[`),
    ...pieces,
    Buffer.from("]}"),
  ]);
}

async function readTask(db: Database, { user, params, origin }: Asked<typeof ReadTask>) {
  const { id, publisherId, outsideHours } = await findTask(db, user, params.id);
  if (publisherId === user.id) return { task: await ownTaskReply(db, id, origin) };
  const rows = await selectTasks(db).where(eq(tasks.id, id));
  return { task: { ...(await only(viewedTasks(db, rows, user, origin))), outsideHours } };
}

/** A task that is or was on offer. What somebody has written and ended is hidden while he is shut out. */
export const isPublic = and(
  isNotNull(tasks.approvedAt),
  or(
    inArray(tasks.status, ["active", "paused"]),
    sql`${tasks.status} = 'ended' AND NOT EXISTS (SELECT FROM users shut_out WHERE shut_out.id = ${tasks.publisherId} AND shut_out.status = 'disabled')`,
  ),
);

/** A task that the user may know of: a public one, an own one, one signed up for. */
export async function findTask(db: Database | Tx, user: SignedInUser, id: Id<"task">) {
  const ownSignUp = db
    .select({ id: applications.id })
    .from(applications)
    .where(
      and(
        eq(applications.taskId, id),
        eq(applications.memberId, user.id),
        inArray(applications.status, [...liveStatuses]),
      ),
    );
  const mayKnow =
    user.role === "admin" ? undefined : or(isPublic, eq(tasks.publisherId, user.id), exists(ownSignUp));
  const [task] = await db
    .select({
      id: tasks.id,
      publisherId: tasks.publisherId,
      outsideHours: sql<boolean>`NOT ${isDisplayedAt(clock.now())}`,
    })
    .from(tasks)
    .where(and(eq(tasks.id, id), mayKnow));
  if (!task) throw notFound("任务不存在");
  return task;
}
