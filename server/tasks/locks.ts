import { asc, inArray } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Tx } from "../database/connection";
import { applications, memberships, tasks, wallets } from "../database/schema";
import { notFound, Refusal } from "../refusal";
import type { Application } from "./application-reply";

/*
 * Every write locks what it will change in the same order: tasks, applications, cases, memberships, wallets, and
 * each by id. "No key" leaves other writes free to store rows that only name the locked one.
 */

export type Task = typeof tasks.$inferSelect;

/** A sign-up together with its task: what an approval or a returned slot changes. */
export interface Order {
  task: Task;
  application: Application;
}

/** For what touches neither slots nor money. It exists only for its member. */
export async function lockApplication(tx: Tx, id: Id<"application">, memberId: Id<"user">) {
  const [application] = await lockApplications(tx, [id]);
  if (application?.memberId !== memberId) throw notFound("提交记录不存在");
  return application;
}

/** For a member who is given, it exists only as their own. */
export async function lockOrder(tx: Tx, id: Id<"application">, memberId?: Id<"user">): Promise<Order> {
  const [order] = await lockOrders(tx, [id]);
  if (!order || (memberId && memberId !== order.application.memberId)) throw notFound("提交记录不存在");
  return order;
}

export function checkRevision({ revision }: Application, expected: number) {
  if (revision !== expected) throw new Refusal("VERSION_CONFLICT", "审核记录已变化，请刷新后重试");
}

/** Those that exist. An application's task never changes, so it is looked up before anything is locked. */
export async function lockOrders(tx: Tx, ids: Id<"application">[]): Promise<Order[]> {
  const found = await tx
    .selectDistinct({ taskId: applications.taskId })
    .from(applications)
    .where(inArray(applications.id, ids));
  const taskIds = found.map(({ taskId }) => taskId);
  const locked = await tx
    .select()
    .from(tasks)
    .where(inArray(tasks.id, taskIds))
    .orderBy(asc(tasks.id))
    .for("no key update");
  const byId = new Map(locked.map((task) => [task.id, task]));
  const rows = await lockApplications(tx, ids);
  return rows.flatMap((application) => {
    const task = byId.get(application.taskId);
    return task ? [{ task, application }] : [];
  });
}

function lockApplications(tx: Tx, ids: Id<"application">[]) {
  return tx
    .select()
    .from(applications)
    .where(inArray(applications.id, ids))
    .orderBy(asc(applications.id))
    .for("no key update");
}

/** A user's membership row stands for the stock of promotion tools too. */
export function lockMemberships(tx: Tx, userIds: Id<"user">[]) {
  return tx
    .select()
    .from(memberships)
    .where(inArray(memberships.userId, userIds))
    .orderBy(asc(memberships.userId))
    .for("no key update");
}

export async function lockWallets(tx: Tx, userIds: Id<"user">[]) {
  await tx
    .select({ userId: wallets.userId })
    .from(wallets)
    .where(inArray(wallets.userId, userIds))
    .orderBy(asc(wallets.userId))
    .for("no key update");
}
