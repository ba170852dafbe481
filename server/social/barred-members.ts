/*
 * Lets a user bar members from signing up for his tasks, see whom he has barred, and readmit them.
 * A bar is a "blacklist" mark held by the user on the member, and it counts only while its time is
 * no older than barredSince allows. The list filters by that condition and the check for room
 * receives it too. Each change writes its log line in the same transaction, so neither is stored
 * without the other.
 */
import { and, desc, eq, gte } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { BarMember, ListBarredMembers, ReadmitMember } from "../../contract/stores";
import { clock } from "../base/clock";
import { conflict } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { marks, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { record } from "../records/audit";
import { barredAt, hasRoomFor, MOST_MARKS, mark, markedBy, unmark } from "../records/marks";
import { findUser } from "../records/users";
import { barredSince } from "../tasks/sign-up";

export const barredMemberRoutes: Routes = async (app) => {
  answer(app, ListBarredMembers, read(listBarredMembers));
  answer(app, BarMember, transact(barMember));
  answer(app, ReadmitMember, transact(readmitMember));
};

/**
 * Built on each call, because a constant would keep the cutoff of the moment the module was
 * loaded.
 */
const stillBars = () => gte(barredAt, barredSince(clock.now()));

async function listBarredMembers(db: Database, { user }: Asked<typeof ListBarredMembers>) {
  const rows = await db
    .select({
      id: users.id,
      publicId: users.publicId,
      displayName: users.displayName,
      reason: marks.detail,
      barredAt,
    })
    .from(marks)
    .innerJoin(users, eq(users.id, marks.targetId))
    .where(and(markedBy(user.id, "blacklist"), stillBars()))
    .orderBy(desc(barredAt));
  return { items: rows.map(({ barredAt, ...row }) => ({ ...row, createdAt: barredAt.toISOString() })) };
}

async function barMember(tx: Tx, { user, params, body }: Asked<typeof BarMember>) {
  if ((await findUser(tx, params.id)).id === user.id) throw conflict("不能拉黑自己");
  // The member's id goes along so that renewing a bar is not refused when the list is full.
  if (!(await hasRoomFor(tx, user.id, "blacklist", params.id, stillBars())))
    throw conflict(`黑名单最多${MOST_MARKS}人，请先移出不需要的会员`);
  // Barring again stores the new reason and starts the period anew.
  await mark(tx, user.id, "blacklist", params.id, { detail: body.reason, barredAt: clock.now() });
  await logOperation(tx, user.id, "member-blacklist", params.id);
  return {};
}

async function readmitMember(tx: Tx, { user, params }: Asked<typeof ReadmitMember>) {
  // Readmitting someone who was not barred gives the same empty answer but leaves no line in the
  // log.
  if (await unmark(tx, user.id, "blacklist", params.id))
    await logOperation(tx, user.id, "member-unblacklist", params.id);
  return {};
}

/** A line of the publisher's log that belongs to no task. It outlives the member's account, so it has no name. */
async function logOperation(tx: Tx, publisherId: Id<"user">, action: string, memberId: Id<"user">) {
  const { publicId } = await findUser(tx, memberId);
  await record(tx, {
    source: "task_operation",
    entityType: "publisher",
    entityId: publisherId,
    action,
    actorId: publisherId,
    detail: { text: `会员 ${publicId}` },
  });
}
