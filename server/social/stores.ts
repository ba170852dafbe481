import { and, desc, eq, inArray, isNotNull, sql } from "drizzle-orm";
import { Follow, ListFollowers, ListFollowing, ReadStore, Unfollow } from "../../contract/stores";
import { reputationScore } from "../../rules/reputation";
import { userReference, userReferenceColumns } from "../account/user-reference";
import { findUser } from "../account/users";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { marks, tasks, users } from "../database/schema";
import { mark, markedBy, unmark } from "../marks";
import { conflict } from "../refusal";
import { isOnOffer, seesQrPictures } from "../tasks/task-list";
import { taskColumns, taskReply } from "../tasks/task-reply";
import { read, transact } from "../transact";

export const storeRoutes: Routes = async (app) => {
  answer(app, ReadStore, read(readStore));
  answer(app, ListFollowing, read(listFollowing));
  answer(app, ListFollowers, read(listFollowers));
  answer(app, Follow, transact(follow));
  answer(app, Unfollow, transact(unfollow));
};

async function readStore(db: Database, { user, params, origin }: Asked<typeof ReadStore>) {
  const owner = await findUser(db, params.id);
  const [rows, followingCount, followersCount] = await Promise.all([
    db
      .select({
        ...taskColumns,
        isOnOffer: sql<boolean>`${isOnOffer(clock.now())}`,
        seesQrPictures: seesQrPictures(user),
      })
      .from(tasks)
      .innerJoin(users, eq(users.id, tasks.publisherId))
      .where(
        and(
          eq(tasks.publisherId, owner.id),
          isNotNull(tasks.approvedAt),
          inArray(tasks.status, ["active", "paused", "ended"]),
        ),
      )
      .orderBy(desc(tasks.id)),
    db.$count(marks, markedBy(owner.id, "follow")),
    db.$count(marks, and(eq(marks.type, "follow"), eq(marks.targetId, owner.id))),
  ]);
  return {
    store: {
      user: { ...userReference(owner, origin), bio: "", reputationScore: reputationScore(owner) },
      tasks: rows.map((task) => ({
        ...taskReply(task, origin, task.seesQrPictures ? "shown" : "hidden"),
        // Whoever looks at the store counts the rows with free slots as open for sign-up.
        ...(!task.isOnOffer && { availableSlots: 0 }),
      })),
      followingCount,
      followersCount,
    },
  };
}

async function listFollowing(db: Database, { params, origin }: Asked<typeof ListFollowing>) {
  const rows = await db
    .select(userReferenceColumns)
    .from(marks)
    .innerJoin(users, eq(users.id, marks.targetId))
    .where(markedBy(params.id, "follow"))
    .orderBy(desc(marks.createdAt));
  return { items: rows.map((row) => userReference(row, origin)) };
}

async function listFollowers(db: Database, { params, origin }: Asked<typeof ListFollowers>) {
  const rows = await db
    .select(userReferenceColumns)
    .from(marks)
    .innerJoin(users, eq(users.id, marks.userId))
    .where(and(eq(marks.type, "follow"), eq(marks.targetId, params.id)))
    .orderBy(desc(marks.createdAt));
  return { items: rows.map((row) => userReference(row, origin)) };
}

async function follow(tx: Tx, { user, params }: Asked<typeof Follow>) {
  if (params.id === user.id) throw conflict("不能关注自己");
  await findUser(tx, params.id);
  await mark(tx, user.id, "follow", params.id);
  return {};
}

async function unfollow(tx: Tx, { user, params }: Asked<typeof Unfollow>) {
  await unmark(tx, user.id, "follow", params.id);
  return {};
}
