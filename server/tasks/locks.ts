import { asc, inArray } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { notFound, Refusal } from "../base/refusal";
import type { Tx } from "../database/connection";
import { type Application, applications, type Order, tasks } from "../database/schema";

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
