/*
 * Takes a task off offer for a violation, opens a case with a deadline for appeal, and later
 * closes it by restoring the task or keeping it down. Both endings pass through decide, which
 * settles the case together with its waiting statements. If the deadline passes with nothing
 * waiting, upholdLapsedTakedowns collects such cases without a lock, and upholdIfLapsed looks
 * again under the task's lock before it rules. The statusBefore stored at the takedown is what
 * restore starts from.
 */
import { and, eq, inArray, isNull, lte, notExists, type SQL, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { beijingTime, chinaDay } from "../../rules/china-time";
import { addHours, TAKEDOWN_APPEAL_HOURS } from "../../rules/deadlines";
import { restoredStatus, STILL_PAID } from "../../rules/task-states";
import { clock } from "../base/clock";
import { type Database, only, type Tx } from "../database/connection";
import { inPortions } from "../database/portions";
import { applications, caseStatements, cases, type Task } from "../database/schema";
import { inChunks } from "../database/sweep";
import { recordTaskOperation } from "../records/audit";
import { type Case, updateCase } from "../records/cases";
import { notifyUsers, quoted } from "../records/notices";
import { changeTask, lockAnyTask } from "../tasks/own-task";
import { refundUpheld } from "../tasks/task-funds";
import { endTask, leaveOffer, tellPublisher } from "../tasks/task-status";
import { askForReview } from "./publishing";

/* A takedown and its statements change only while their task is locked. */

interface Charges {
  code: string;
  reason: string;
  penalty: string;
  /**
   * Adds rectification to the answers offered in the publisher's message, and is kept in the
   * case's detail.
   */
  canRectify: boolean;
}

/** Slots, money and running orders stay as they are. */
export async function takeDown(tx: Tx, task: Task, charges: Charges, actorId: Id<"user">): Promise<Case> {
  const { code, reason, penalty, canRectify } = charges;
  const now = clock.now();
  const deadline = addHours(now, TAKEDOWN_APPEAL_HOURS);
  await leaveOffer(tx, task, { status: "violated", statusBefore: task.status, platformReason: reason });
  await recordTaskOperation(tx, task.id, "task-violated", `${task.title} · ${reason}`, actorId);
  const answers = canRectify ? "提交整改或申诉" : "提交申诉";
  const until = beijingTime(deadline);
  await tellPublisher(
    tx,
    task,
    "critical",
    "任务已违规下架",
    `已违规下架：${reason}。可在${until} 前${answers}。`,
    "发布的内容已被下架，请按时申诉",
  );
  await tellWorkers(tx, task);
  // Nothing is sent yet: the insert runs through returning below. The case number takes its digits
  // from the day in China and from a sequence value padded to five places, so 42 ends it as 00042.
  const opened = tx.insert(cases).values({
    type: "task_violation",
    caseNo: sql`${`WG${chinaDay(now).replaceAll("-", "")}`} || lpad(nextval('case_numbers')::text, 5, '0')`,
    status: "open",
    userId: task.publisherId,
    taskId: task.id,
    category: code,
    reason,
    detail: { penalty, canRectify, fundStatus: "platform_reviewing" },
    deadline,
  });
  return only(opened.returning());
}

/** Only those who still have something to hand in: for the others nothing changes. */
async function tellWorkers(tx: Tx, task: Task) {
  const working = await tx
    .select({ id: applications.id, userId: applications.memberId })
    .from(applications)
    .where(
      and(
        eq(applications.taskId, task.id),
        inArray(applications.status, ["doing", "member_rejected"]),
        eq(applications.locked, false),
      ),
    );
  for (const some of inPortions(working)) {
    await notifyUsers(
      tx,
      some.map(({ id, userId }) => ({
        userId,
        type: "application",
        severity: "warning",
        title: "任务已被平台下架",
        body: `任务${quoted(task.title)}已被平台下架。${STILL_PAID}`,
        entityType: "application",
        entityId: id,
      })),
    );
  }
}

/** How a takedown ends; without an actor its deadline has passed. */
interface Ruling {
  resolution: string;
  actorId?: Id<"user">;
}

/** Top time and plans do not come back. */
export async function restore(tx: Tx, task: Task, takedown: Case, ruling: Ruling) {
  // The detail column is written whole, so the spread has to carry penalty and canRectify over.
  await decide(tx, takedown, ruling, {
    status: "restored",
    detail: { ...takedown.detail, fundStatus: "in_use" },
  });
  // Orders go on during a takedown, so the old status may no longer fit: a task whose orders were
  // all approved meanwhile comes back as ended. Without a stored status it counts as paused.
  const status = restoredStatus(task.statusBefore ?? "paused", task);
  // An earlier pause keeps its time; a task that becomes paused just now gets the current one.
  const pausedAt = status === "paused" ? (task.pausedAt ?? clock.now()) : null;
  const restored = await changeTask(tx, task, { status, pausedAt, statusBefore: null, platformReason: "" });
  const line = `${task.title} · ${ruling.resolution}`;
  await recordTaskOperation(tx, task.id, "task-violation-restored", line, ruling.actorId);
  const again = status === "ended" ? "" : "\n置顶、推荐和执行计划不会自动恢复，如需继续请重新开启。";
  await tellPublisher(
    tx,
    task,
    "success",
    "违规处置已解除",
    `的违规处置已解除：${ruling.resolution}${again}`,
  );
  // Both calls get the row as changed above, since task still holds the values from before the
  // ruling.
  if (status === "ended") await endTask(tx, restored);
  if (status === "platform_review") await askForReview(tx, restored);
}

/** The task stays down for good. */
export async function uphold(tx: Tx, task: Task, takedown: Case, ruling: Ruling) {
  await decide(tx, takedown, ruling, { status: "upheld" });
  const line = `${task.title} · ${ruling.resolution}`;
  await recordTaskOperation(tx, task.id, "task-violation-upheld", line, ruling.actorId);
  const refund = "未使用的赏金与服务费在订单全部结束后退回悬赏钱包。";
  await tellPublisher(tx, task, "warning", "维持违规下架", `维持违规下架：${ruling.resolution}。${refund}`);
  // With orders still running the money is not back at once: the tests expect the refund after the
  // last one has ended.
  await refundUpheld(tx, await changeTask(tx, task, {}));
}

/** Statements that still wait share the outcome. */
async function decide(tx: Tx, takedown: Case, { resolution, actorId }: Ruling, changes: Partial<Case>) {
  const decidedAt = clock.now();
  // A ruling by the clock has no actor and stores null. A filled decidedAt also takes the case out
  // of lapsedTakedowns.
  await updateCase(tx, takedown, { ...changes, resolution, decidedBy: actorId ?? null, decidedAt });
  await tx
    .update(caseStatements)
    .set({ status: changes.status === "restored" ? "approved" : "rejected", resolution, decidedAt })
    .where(and(eq(caseStatements.caseId, takedown.id), eq(caseStatements.status, "pending")));
}

/** Open takedowns whose time has run out with no statement waiting. */
function lapsedTakedowns(db: Database | Tx, among: SQL | undefined) {
  const waiting = db
    .select({ id: caseStatements.id })
    .from(caseStatements)
    .where(and(eq(caseStatements.caseId, cases.id), eq(caseStatements.status, "pending")));
  // A deadline equal to now has run out. A statement that still waits holds the ruling back
  // however late it is; once it is rejected, the case is due.
  const isDue = and(isNull(cases.decidedAt), lte(cases.deadline, clock.now()));
  return db
    .select()
    .from(cases)
    .where(and(eq(cases.type, "task_violation"), isDue, notExists(waiting), among));
}

/** Says whether it had lapsed: the publisher, or another process, may have been faster. */
export async function upholdIfLapsed(
  tx: Tx,
  taskId: Id<"task">,
  ruling: Ruling = { resolution: "申诉期限已结束" },
) {
  // The lock must come before the query: from then on no statement can arrive and nobody else can
  // rule on the case, so what the query finds still holds when uphold acts.
  const task = await lockAnyTask(tx, taskId);
  const [takedown] = await lapsedTakedowns(tx, eq(cases.taskId, taskId));
  if (takedown) await uphold(tx, task, takedown, ruling);
  return takedown !== undefined;
}

/** Of one publisher, or as a sweep of all. */
export async function upholdLapsedTakedowns(db: Database, userId?: Id<"user">) {
  // Without a userId the extra condition is undefined and the filter drops it, which makes this
  // the sweep of all.
  const lapsed = await lapsedTakedowns(db, userId && eq(cases.userId, userId));
  // A case may have a null taskId; it has no task to lock and is left out.
  const taken = lapsed.flatMap(({ taskId }) => (taskId ? [{ id: taskId }] : []));
  await inChunks(db, taken, (tx, [id]) => id && upholdIfLapsed(tx, id), 1);
}
