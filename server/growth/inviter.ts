import { and, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { Tx } from "../database/connection";
import { inviteRelations, users } from "../database/schema";
import { notifyUser } from "../records/notices";
import { isDuplicateDevice, openDeviceCase } from "./duplicate-devices";
import { updateEligibility } from "./eligibility";
import { makeRelation } from "./relation";

type User = Pick<typeof users.$inferSelect, "id" | "deviceId">;

export async function findInviter(tx: Tx, publicId: string): Promise<User | undefined> {
  const [inviter] = await tx
    .select()
    .from(users)
    .where(and(eq(users.publicId, publicId), eq(users.status, "active")));
  return inviter;
}

/** An invitation that fails never stops a registration: a notice leads to where it can be put right. */
export async function bindNewcomer(tx: Tx, user: User, inviterPublicId: string) {
  const inviter = await findInviter(tx, inviterPublicId);
  if (inviter && (await bindInviter(tx, user, inviter.id, "registration")) === "bound") return;
  const [why, remedy] = inviter
    ? ["本设备注册过其他账号，或邀请人曾在本设备登录", "提交申诉"]
    : [`邀请码 ${inviterPublicId} 不存在或不可用`, "重新绑定"];
  await notifyUser(tx, user.id, {
    type: "system",
    severity: "warning",
    title: "邀请关系未建立",
    body: `${why}。可在“我的—个人信息—我的邀请人”中${remedy}，你自己的任务收入不受影响。`,
    entityType: "device_case",
    entityId: user.id,
  });
}

/**
 * Binds a user to who invited them. On a duplicate device the relation waits for a review: the inviter wanted is
 * kept in its case.
 */
export async function bindInviter(
  tx: Tx,
  user: User,
  inviterId: Id<"user">,
  askedBy: "registration" | "manual",
) {
  const isDuplicate = await isDuplicateDevice(tx, user, inviterId);
  await tx
    .update(inviteRelations)
    .set({ askedBy, ...(isDuplicate && { status: "pending_review" }) })
    .where(eq(inviteRelations.userId, user.id));
  await (isDuplicate
    ? openDeviceCase(tx, user.id, inviterId)
    : makeRelation(tx, user.id, inviterId, askedBy));
  await updateEligibility(tx, user.id);
  return isDuplicate ? "pending_review" : "bound";
}
