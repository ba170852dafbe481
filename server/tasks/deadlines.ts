import { setTimeout as sleep } from "node:timers/promises";
import { and, asc, eq, inArray, isNull, lt, ne, or, type Placeholder, type SQL, sql } from "drizzle-orm";
import type { PgColumn } from "drizzle-orm/pg-core";
import type { FastifyRequest } from "fastify";
import type { Id } from "../../contract/common";
import { APPEAL_TIME_OVER, RESUBMIT_TIME_OVER, standingAfter } from "../../rules/applications";
import { addHours, DEFENSE_HOURS, RESUBMIT_HOURS, SUSPENDED_HOURS } from "../../rules/deadlines";
import { arguingStatuses } from "../../rules/disputes";
import { clock } from "../base/clock";
import { type Database, prepared, type Tx } from "../database/connection";
import { type Application, applications, cases, type Order } from "../database/schema";
import { inChunks, type Sweep } from "../database/sweep";
import { readStanding } from "../growth/friend-facts";
import { recordTaskOperation } from "../records/audit";
import { notifyUser, notifyUsers, quoted } from "../records/notices";
import { lockDispute, passDeadline } from "./dispute-decisions";
import { isAccused } from "./dispute-reply";
import { lockOrder, lockOrders } from "./locks";
import { approveAndPay, closeUnpaid } from "./order-endings";

export const applyDeadlines: Sweep = async (db) => apply(db, await findDue(db, clock.now()));

/**
 * Route option of what shows or changes sign-ups. What has come due for the asker, or gives the task in the address a
 * slot back, is applied in transactions of its own: it stays when the request itself is refused.
 */
export const deadlinesFirst = {
  preHandler: async ({ server: { db }, user, params }: FastifyRequest) => {
    if (!user) return;
    const { unreviewed, own, others } = await dueFor(db, user.id, params);
    const approved = applyOnce(db, unreviewed, "workers", approveTogether);
    await Promise.all([
      unreviewed.length > 0 && Promise.race([approved, sleep(PATIENCE_MS, undefined, { ref: false })]),
      applyOnce(db, own, user.id),
      applyOnce(db, enoughOf(others), "readers"),
    ]);
  },
};

/** One order that somebody keeps locked holds up the turn of all workers. They see theirs paid a little later. */
const PATIENCE_MS = 5000;

/** Closes more of what others have let run out at the task in the address. Tells whether there was any. */
export async function freeSlots({ server: { db }, user, params }: FastifyRequest): Promise<boolean> {
  if (!user) return false;
  const { others } = await dueFor(db, user.id, params);
  await applyOnce(db, enoughOf(others), "readers");
  return others.length > 0;
}

async function dueFor(db: Database, userId: Id<"user">, params: unknown) {
  const { id = "" } = params as { id?: string };
  const due = await dueForUser(db).execute({ now: clock.now(), userId, id });
  const isOwn = ({ memberId, publisherId }: Due) => memberId === userId || publisherId === userId;
  const isUnreviewed = ({ memberId, status }: Due) => memberId === userId && status === "pending";
  return {
    unreviewed: due.filter(isUnreviewed),
    own: due.filter((signUp) => isOwn(signUp) && !isUnreviewed(signUp)),
    others: due.filter((signUp) => !isOwn(signUp)),
  };
}

const dueForUser = prepared((db) => {
  const userId = sql.placeholder("userId");
  const concerning = or(
    eq(applications.memberId, userId),
    eq(applications.publisherId, userId),
    // An approval frees no slot. In the morning everybody who opens a popular task would approve a whole night's proofs.
    and(sql`${applications.taskId}::text = ${sql.placeholder("id")}`, ne(applications.status, "pending")),
  );
  return findDue(db, sql.placeholder("now"), concerning).prepare("due_for_user");
});

const beingApplied = new Map<string, Promise<void>>();

type Askers = Id<"user"> | "workers" | "readers";
const keyOf = ({ applicationId }: Due, askers: Askers) => `${askers} ${applicationId}`;

/**
 * The app sends many reads at once, and a crowd opens one task: what one of them applies, the others wait for. Nobody
 * waits in this way for what a publisher has to apply, which may be thousands.
 */
async function applyOnce(db: Database, due: Due[], askers: Askers, applyAll = apply) {
  const untouched = due.filter((signUp) => !beingApplied.has(keyOf(signUp, askers)));
  if (untouched.length > 0) {
    const applied = applyAll(db, untouched).finally(() => {
      for (const signUp of untouched) beingApplied.delete(keyOf(signUp, askers));
    });
    for (const signUp of untouched) beingApplied.set(keyOf(signUp, askers), applied);
  }
  await Promise.all(due.map((signUp) => beingApplied.get(keyOf(signUp, askers))));
}

const together: Due[] = [];
let lastTurn = Promise.resolve();

/**
 * A night's reviews run out in the second in which quick review opens, and every worker's app asks for its own. Each
 * approval would wait for the one task with a connection in hand, so one turn approves all that have asked meanwhile.
 */
function approveTogether(db: Database, due: Due[]) {
  if (together.length === 0) {
    const approveAll = () => apply(db, together.splice(0));
    lastTurn = lastTurn.then(approveAll, approveAll);
  }
  together.push(...due);
  return lastTurn;
}

/**
 * Of a thousand sign-ups that have run out together, a reader waits for the first few. The sweep closes the rest, and so
 * does whoever finds no slot. While some are being closed he begins no more: each would wait for the same task.
 */
function enoughOf(others: Due[]) {
  const begun = others.filter((signUp) => beingApplied.has(keyOf(signUp, "readers")));
  return begun.length > 0 ? begun : others.slice(0, MOST_AT_ONCE);
}

/** A sign-up whose own deadline has passed, or that of its dispute. */
type Due = Awaited<ReturnType<typeof findDue>>[number];

/**
 * Few rows are due at any time, and an index holds them: the other conditions cost nothing. Put as a range whose end
 * the planner cannot see, the time lets PostgreSQL keep the plan of the prepared query, as making it takes longer than
 * the query.
 */
function findDue(db: Database | Tx, now: Date | Placeholder, concerning?: SQL) {
  const isPast = (deadline: PgColumn) =>
    sql`${deadline} BETWEEN '-infinity' AND (SELECT ${now}::timestamptz)`;
  const dueApplications = db
    .select({
      applicationId: applications.id,
      disputeId: sql<Id<"case"> | null>`NULL::uuid`,
      status: applications.status,
      memberId: applications.memberId,
      publisherId: applications.publisherId,
      dueAt: sql`${applications.dueAt}`.as("due"),
    })
    .from(applications)
    .where(and(isPast(applications.dueAt), concerning));
  const dueDisputes = db
    .select({
      applicationId: applications.id,
      disputeId: sql<Id<"case"> | null>`${cases.id}`,
      status: applications.status,
      memberId: applications.memberId,
      publisherId: applications.publisherId,
      dueAt: sql`${cases.deadline}`.as("due"),
    })
    .from(cases)
    .innerJoin(applications, eq(applications.id, cases.applicationId))
    .where(
      and(
        isPast(cases.deadline),
        isNull(cases.decidedAt),
        eq(cases.type, "order_dispute"),
        inArray(sql`${cases.status}`, [...arguingStatuses]),
        concerning,
      ),
    );
  return dueApplications.unionAll(dueDisputes).orderBy(sql`due`);
}

const MOST_AT_ONCE = 50;

async function apply(db: Database, due: Due[]) {
  // Thousands of reviews run out together when quick review opens in the morning.
  const reviews = due.filter(({ status }) => status === "pending");
  const unreviewed = reviews.map(({ applicationId }) => ({ id: applicationId }));
  await inChunks(db, unreviewed, approveUnreviewed, MOST_AT_ONCE);
  for (const { applicationId: id, disputeId, status } of due) {
    if (status === "pending") continue;
    await inChunks(db, [{ id }], async (tx) => {
      if (disputeId) await passDeadline(tx, await lockDispute(tx, disputeId));
      else await runOut(tx, id);
    });
  }
}

async function approveUnreviewed(tx: Tx, ids: Id<"application">[]) {
  // While it waited for one task, all who sign up at the others would wait too. `inChunks` then tries each alone.
  if (ids.length > 1) await tx.execute("SET LOCAL lock_timeout = '300ms'");
  const orders = await lockOrders(tx, ids);
  const now = clock.now();
  // The publisher, or another process, may have been faster.
  const unreviewed = orders.filter(
    ({ application }) => standingAfter("run_out", application, now)?.status === "approved",
  );
  await approveAndPay(tx, unreviewed);
  await tellPublishers(tx, unreviewed, now);
}

/** One notice an hour for each task: what was handed in together runs out together, or within minutes. */
function tellPublishers(tx: Tx, orders: Order[], now: Date) {
  const tasks = new Map(orders.map(({ task }) => [task.id, task]));
  const notices = [...tasks.values()].map(({ id, publisherId, title }) => ({
    userId: publisherId,
    type: "task_status" as const,
    severity: "warning" as const,
    title: "超时未审核，已自动通过",
    body: `任务${quoted(title)}有提交超过审核时限，已自动审核通过并付款。`,
    entityType: "task" as const,
    entityId: id,
    key: `unreviewed:${id}:${now.toISOString().slice(0, 13)}`,
  }));
  return notifyUsers(tx, notices);
}

/** Closes what nobody handed in, corrected or appealed in time, unless the member was faster at the last moment. */
async function runOut(tx: Tx, id: Id<"application">) {
  const order = await lockOrder(tx, id);
  const { task, application } = order;
  const next = standingAfter("run_out", application, clock.now());
  if (!next || next.status === "approved" || (await waitForMember(tx, application))) return;
  await closeUnpaid(tx, order, next.status);
  if (next.status === "resubmit_expired") {
    await recordTaskOperation(tx, task.id, "submission-resubmit-expired", `${task.title} · 补交期限已过`);
  }
  await notifyUser(tx, application.memberId, {
    type: "application",
    severity: "warning",
    title: "任务单已关闭",
    body: `任务${quoted(task.title)}${whatRanOut(application)}，本次任务单已关闭并释放名额。`,
    entityType: "application",
    entityId: id,
  });
}

/** Who is suspended can neither correct nor appeal. His order waits, but holds a slot, and so not for ever. */
async function waitForMember(tx: Tx, { id, memberId, status, reviewedAt }: Application): Promise<boolean> {
  const now = clock.now();
  const end = addHours(reviewedAt ?? now, SUSPENDED_HOURS);
  if (status !== "member_rejected" || end <= now) return false;
  if ((await readStanding(tx, memberId)) !== "suspended") return false;
  const dueAt = new Date(Math.min(addHours(now, RESUBMIT_HOURS).getTime(), end.getTime()));
  await tx.update(applications).set({ dueAt }).where(eq(applications.id, id));
  return true;
}

/**
 * For whoever is no longer suspended: what was rejected can be answered for a day at least, and so can an appeal, which
 * a publisher's silence would lose.
 */
export async function leaveTimeToAnswer(tx: Tx, userId: Id<"user">) {
  if ((await readStanding(tx, userId)) !== "suspended") return;
  const dueAt = addHours(clock.now(), RESUBMIT_HOURS);
  const isShort = and(eq(applications.status, "member_rejected"), lt(applications.dueAt, dueAt));
  const short = await tx
    .select({ id: applications.id })
    .from(applications)
    .where(and(eq(applications.memberId, userId), isShort))
    .orderBy(asc(applications.id))
    .for("no key update");
  const ids = short.map(({ id }) => id);
  await tx.update(applications).set({ dueAt }).where(inArray(applications.id, ids));

  const deadline = addHours(clock.now(), DEFENSE_HOURS);
  const isUnanswered = and(eq(cases.type, "order_dispute"), eq(cases.status, "awaiting_defense"));
  const unanswered = tx
    .select({ id: cases.id })
    .from(cases)
    .where(and(isAccused(userId), isUnanswered, lt(cases.deadline, deadline)))
    .orderBy(asc(cases.id))
    .for("no key update");
  await tx.update(cases).set({ deadline }).where(inArray(cases.id, unanswered));
}

function whatRanOut({ status, locked }: Application) {
  if (status === "doing") return "未在时限内提交";
  return locked ? APPEAL_TIME_OVER : RESUBMIT_TIME_OVER;
}
