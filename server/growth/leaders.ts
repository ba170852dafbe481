/*
 * Takes a leader application from its assessment to activation. An assessment that is under way
 * ends as qualified or expired, and only a qualified one can be activated. Rows are locked before
 * a status that depends on them is changed. Reading does not wait for the stored status: it
 * reports an assessment as expired as soon as its time is over.
 */
import { and, desc, eq, inArray, lte } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { ActivateLeader, ApplyAsLeader, type LeaderApplication } from "../../contract/invites";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { leaderApplications } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact } from "../http/transact";
import { countFriends } from "./friend-facts";
import { leaderTerms, runningProgramme } from "./programme";
import { tellOfReward } from "./rewards";

/** Whoever brings enough qualified friends within an assessment may become a leader, and stays one. */
export const leaderRoutes: Routes = async (app) => {
  answer(app, ApplyAsLeader, transact(applyAsLeader));
  answer(app, ActivateLeader, transact(activateLeader));
};

type Assessment = typeof leaderApplications.$inferSelect;

export async function applyAsLeader(tx: Tx, { user }: Asked<typeof ApplyAsLeader>) {
  // An assessment that ran out may still be stored as assessing, and has to be ended before the
  // insert below can be judged.
  await endAssessments(tx, user.id);
  const now = clock.now();
  const { leaderAssessmentDays } = await runningProgramme(tx);
  const { targetCount: target } = await leaderTerms(tx);
  // The target and the end are copied into the row, so later changes to the terms leave this
  // assessment alone. With 7 days, it ends 168 hours from now. On a conflict no row comes back,
  // and `made` is undefined.
  const [made] = await tx
    .insert(leaderApplications)
    .values({ userId: user.id, target, createdAt: now, endsAt: addHours(now, leaderAssessmentDays * 24) })
    .onConflictDoNothing()
    .returning();
  if (!made) throw conflict("已申请掌门人，无需重复申请");
  return { leaderApplication: await readLeaderApplication(tx, user.id) };
}

export async function activateLeader(tx: Tx, { user, params }: Asked<typeof ActivateLeader>) {
  // The owner is part of the condition: the id of somebody else's application is answered as not
  // found.
  const isMeant = and(eq(leaderApplications.id, params.id), eq(leaderApplications.userId, user.id));
  // The lock makes a second activation wait, so two cannot both pass the checks below and set
  // `activatedAt` twice.
  const [found] = await tx.select().from(leaderApplications).where(isMeant).for("no key update");
  if (!found) throw notFound("掌门人申请不存在");
  if (found.status === "active") throw conflict("掌门人已开通");
  if (found.status !== "qualified") throw conflict("尚未通过掌门人考核");
  await tx.update(leaderApplications).set({ status: "active", activatedAt: clock.now() }).where(isMeant);
  return { leaderApplication: await readLeaderApplication(tx, user.id) };
}

/**
 * The update goes by id alone, whatever the status, so the caller must pass an application that is
 * still being assessed.
 */
export async function passAssessment(tx: Tx, { id, userId }: Assessment) {
  await tx
    .update(leaderApplications)
    .set({ status: "qualified", qualifiedAt: clock.now() })
    .where(eq(leaderApplications.id, id));
  const news = { title: "掌门人考核已达标", body: "开通掌门人后，新邀请的好友开始计算掌门人补贴。" };
  await tellOfReward(tx, { userId, type: "leader_subsidy" }, news);
}

/** Those whose time is over, of one user or of all. */
export async function endAssessments(db: Database | Tx, userId?: Id<"user">) {
  // An end that is exactly now counts as over, as it does in `readLeaderApplication`.
  const isOver = and(eq(leaderApplications.status, "assessing"), lte(leaderApplications.endsAt, clock.now()));
  // Not awaited: the query becomes a subquery of the update, so finding, locking and expiring are
  // one statement. Without a `userId`, `and` drops the empty condition and the query covers all
  // users.
  const over = db
    .select({ id: leaderApplications.id })
    .from(leaderApplications)
    .where(and(isOver, userId && eq(leaderApplications.userId, userId)))
    // A user who applies anew waits until his old assessment is ended. The sweep skips locked rows, as it comes back.
    .for("no key update", userId ? {} : { skipLocked: true });
  await db.update(leaderApplications).set({ status: "expired" }).where(inArray(leaderApplications.id, over));
}

export async function readLeaderApplication(
  db: Database | Tx,
  userId: Id<"user">,
): Promise<LeaderApplication> {
  // The highest id is taken as the latest application; earlier ones are not shown.
  const latest = await db.query.leaderApplications.findFirst({
    where: eq(leaderApplications.userId, userId),
    orderBy: desc(leaderApplications.id),
  });
  const iso = (date?: Date | null) => date?.toISOString() ?? null;
  const isOver = latest?.status === "assessing" && latest.endsAt <= clock.now();
  // Who never applied gets no id, null dates, a count of 0 and the target of the present terms.
  // Otherwise the target is the one stored with the application.
  return {
    ...(latest && { id: latest.id }),
    status: isOver ? "expired" : (latest?.status ?? "not_applied"),
    appliedAt: iso(latest?.createdAt),
    assessmentStartsAt: iso(latest?.createdAt),
    assessmentEndsAt: iso(latest?.endsAt),
    qualifiedAt: iso(latest?.qualifiedAt),
    activatedAt: iso(latest?.activatedAt),
    targetLevel1Count: latest?.target ?? (await leaderTerms(db)).targetCount,
    rewardQualifiedLevel1Count: latest ? (await countFriends(db, userId, latest.id)).qualifiedCount : 0,
  };
}
