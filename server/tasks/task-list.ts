import { gzipSync } from "node:zlib";
import { and, eq, exists, inArray, isNotNull, or } from "drizzle-orm";
import type { FastifyReply, FastifyRequest } from "fastify";
import type { Id } from "../../contract/common";
import { ListTasks, ReadTask } from "../../contract/tasks";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked, SignedInUser, Visitor } from "../asked";
import { type Database, only, type Tx } from "../database/connection";
import { applications, tasks } from "../database/schema";
import { ownTaskReply } from "../publisher/own-task-reply";
import { notFound } from "../refusal";
import { sharedReads } from "../shared-read";
import { read } from "../transact";
import { deadlinesFirst } from "./deadlines";
import { readHallPage } from "./hall-order";
import {
  forViewer,
  liveStatuses,
  type PublicTask,
  publicTask,
  selectTasks,
  viewedTasks,
} from "./viewed-tasks";

export const taskListRoutes: Routes = async (app) => {
  answer(app, ListTasks, read(taskLister()), {
    ...anyone,
    ...deadlinesFirst,
    // The reply is built member by member. Holding a hundred tasks against their schema takes longer than all else.
    serializerCompiler: () => JSON.stringify,
    onSend: compressQuickly,
  });
  answer(app, ReadTask, read(readTask), deadlinesFirst);
};

/** In one go and lightly: handing the most asked reply piece by piece to another thread costs more than packing it. */
async function compressQuickly(request: FastifyRequest, reply: FastifyReply, body: unknown) {
  const takesGzip = /\bgzip\b(?!;)/.test(request.headers["accept-encoding"] ?? "");
  if (!takesGzip || typeof body !== "string") return body;
  reply.headers({ "Content-Encoding": "gzip", Vary: "Accept-Encoding" });
  return gzipSync(body, { level: 2 });
}

/** Most readers want the same page: it is read once for all who wait, and each gets his own marks on it. */
function taskLister() {
  const shared = sharedReads<{ list: PublicTask[]; nextBefore: string | null }>();
  return async (db: Database, { user, query, origin }: Asked<typeof ListTasks, Visitor>) => {
    const { list, nextBefore } = await shared(JSON.stringify([query, origin]), async () => {
      const { rows, nextBefore } = await readHallPage(db, query);
      return { list: rows.map((row) => publicTask(row, origin)), nextBefore };
    });
    return { items: await forViewer(db, list, user, origin), nextBefore };
  };
}

async function readTask(db: Database, { user, params, origin }: Asked<typeof ReadTask>) {
  const { id, publisherId } = await findTask(db, user, params.id);
  if (publisherId === user.id) return { task: await ownTaskReply(db, id, origin) };
  const rows = await selectTasks(db).where(eq(tasks.id, id));
  return { task: await only(viewedTasks(db, rows, user, origin)) };
}

/** A task that is or was on offer */
export const isPublic = and(
  isNotNull(tasks.approvedAt),
  inArray(tasks.status, ["active", "paused", "ended"]),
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
    .select({ id: tasks.id, publisherId: tasks.publisherId })
    .from(tasks)
    .where(and(eq(tasks.id, id), mayKnow));
  if (!task) throw notFound("任务不存在");
  return task;
}
