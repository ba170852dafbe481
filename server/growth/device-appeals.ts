import assert from "node:assert";
import { and, desc, eq, gte, sql } from "drizzle-orm";
import { alias } from "drizzle-orm/pg-core";
import type { Appeal, ReviewAppeal } from "../../contract/admin/queues";
import type { Id } from "../../contract/common";
import type { AppealDeviceCase } from "../../contract/invites";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { caseStatements, cases, users } from "../database/schema";
import type { Asked } from "../http/asked";
import { alreadyDecided } from "../records/already-decided";
import { recordDecision } from "../records/audit";
import { type Case, lockCase, updateCase } from "../records/cases";
import { notifyAdministrators, notifyUser } from "../records/notices";
import { whoColumns } from "../records/users";
import { dropEarnings } from "./earnings";
import { updateEligibility } from "./eligibility";
import { decideHolds, heldCents, holdRewards, lostCents } from "./holds";
import { isInvitedBy, lockForBinding, makeRelation } from "./relation";

/** Appeals of users who were registered on a duplicate device, for the administrators' queue. */
export const deviceAppeals = { type: "device" as const, waiting: waitingAppeals, decide: decideAppeal };

const MOST_REFUSALS = 3;

export async function appealDeviceCase(tx: Tx, { user, params, body }: Asked<typeof AppealDeviceCase>) {
  const { device, latest } = await lockDeviceCase(tx, params.riskCaseId);
  if (device.userId !== user.id) throw notFound();
  if (latest?.status === "pending") throw conflict("申诉正在处理，请勿重复提交");
  if (device.status !== "pending") throw conflict("该记录已不能申诉");
  await fileDeviceAppeal(tx, device, {
    publicId: user.publicId,
    turn: (latest?.turn ?? 0) + 1,
    text: body.reason,
  });
  return {};
}

/** Brings a case before the administrators. Until they decide, it holds what rests on its user. */
export async function fileDeviceAppeal(
  tx: Tx,
  device: Case,
  { publicId, ...appeal }: { publicId: string; turn: number; text: string },
) {
  await tx
    .insert(caseStatements)
    .values({ caseId: device.id, type: "appeal", side: "member", status: "pending", ...appeal });
  await updateEligibility(tx, device.userId);
  await holdRewards(tx, device.userId);
  await notifyAdministrators(tx, {
    type: "appeal",
    title: "邀请设备申诉待处理",
    body: `用户 ${publicId} 的注册设备重复，等待核验。`,
    entityType: "device_case",
    entityId: device.id,
  });
}

/** The case with its latest appeal. */
async function lockDeviceCase(tx: Tx, id: Id<"case">) {
  const device = await lockCase(tx, "device", id);
  const latest = await tx.query.caseStatements.findFirst({
    where: and(eq(caseStatements.caseId, id), eq(caseStatements.type, "appeal")),
    orderBy: desc(caseStatements.turn),
  });
  return { device, latest };
}

/** A device farm has hundreds. */
const MOST_OTHERS = 10;

async function waitingAppeals(db: Database): Promise<Appeal[]> {
  const isLast = gte(caseStatements.turn, MOST_REFUSALS);
  const inviters = alias(users, "inviters");
  const rows = await db
    .select({
      id: cases.id,
      text: caseStatements.text,
      createdAt: caseStatements.createdAt,
      member: whoColumns,
      inviter: { publicId: inviters.publicId, displayName: inviters.displayName },
      others: sql<Appeal["member"][]>`(
        SELECT coalesce(json_agg(other), '[]') FROM (
          SELECT public_id AS "publicId", display_name AS "displayName" FROM users o
          WHERE o.id <> ${users.id} AND o.id IN (
            SELECT id FROM users registered WHERE registered.device_id = ${users.deviceId}
            UNION SELECT user_id FROM sessions WHERE user_id = ${inviters.id} AND device_id = ${users.deviceId}
          ) ORDER BY o.id LIMIT ${MOST_OTHERS}
        ) other
      )`,
      heldCents,
      lostCents: lostCents(isLast),
      isLast: sql<boolean>`${isLast}`,
    })
    .from(caseStatements)
    .innerJoin(cases, eq(cases.id, caseStatements.caseId))
    .innerJoin(users, eq(users.id, cases.userId))
    .innerJoin(inviters, eq(inviters.id, sql`${cases.targetId}`))
    .where(
      and(
        eq(cases.type, "device"),
        eq(cases.status, "pending"),
        eq(caseStatements.type, "appeal"),
        eq(caseStatements.status, "pending"),
      ),
    )
    .orderBy(caseStatements.id);
  return rows.map(({ text, createdAt, id, member, ...device }) => ({
    ...{ id, member, device },
    kind: "device",
    reason: `邀请设备申诉 · 用户${member.publicId}：${text}`,
    createdAt: createdAt.toISOString(),
  }));
}

async function decideAppeal(tx: Tx, { user, params, body }: Asked<typeof ReviewAppeal>) {
  const { decision, resolution, createdAt } = body;
  const { device, latest } = await lockDeviceCase(tx, params.id);
  // An old card must not decide the next appeal, which nobody has read.
  const isNext = createdAt !== undefined && createdAt !== latest?.createdAt.toISOString();
  const status = decision === "approve" ? "approved" : "rejected";
  // The console repeats a decision whose reply was lost.
  if (!isNext && latest?.status === status && latest.resolution === resolution) return;
  if (isNext || latest?.status !== "pending") throw await alreadyDecided(tx, "device_case", device.id);

  const now = clock.now();
  await tx
    .update(caseStatements)
    .set({ status, resolution, decidedAt: now })
    .where(eq(caseStatements.id, latest.id));
  const isLast = decision === "approve" || latest.turn >= MOST_REFUSALS;
  const ending = { status: decision === "approve" ? "resolved" : "rejected", resolution } as const;
  await updateCase(tx, device, isLast ? { ...ending, decidedBy: user.id, decidedAt: now } : {});
  if (decision === "approve") await liftRestriction(tx, device);
  await updateEligibility(tx, device.userId);
  if (decision === "reject" && isLast) await dropEarnings(tx, device.userId);
  await decideHolds(tx, device.userId, decision === "approve");

  const consequence = isLast
    ? "核验期间暂缓的邀请人奖励不再补发"
    : "可在“我的—个人信息—我的邀请人”中再次申诉";
  await notifyUser(tx, device.userId, {
    type: "appeal",
    severity: decision === "approve" ? "success" : "warning",
    title: decision === "approve" ? "邀请设备申诉已通过" : "邀请设备申诉未通过",
    body: decision === "approve" ? resolution : `${consequence}。原因：${resolution}`,
    entityType: "device_case",
    entityId: device.id,
  });
  await recordDecision(tx, user.id, {
    entityType: "device_case",
    entityId: device.id,
    decision,
    from: latest.status,
    to: status,
    reason: resolution,
  });
}

/** The user gets the inviter they came with. A relation that existed already only earns again. */
async function liftRestriction(tx: Tx, { userId, targetId }: Case) {
  const inviterId = targetId as Id<"user"> | null;
  assert(inviterId, "a device case without the inviter wanted");
  const { status } = await lockForBinding(tx, userId, inviterId);
  if (status !== "pending_review") return;
  if (await isInvitedBy(tx, inviterId, userId)) throw conflict("原邀请人已是该用户邀请的好友，无法绑定");
  await makeRelation(tx, userId, inviterId, "appeal");
}
