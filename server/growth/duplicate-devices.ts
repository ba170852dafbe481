import { and, eq, lt, ne, notExists } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { only, type Tx } from "../database/connection";
import { cases, inviteRelations, sessions, users } from "../database/schema";
import { notifyUser } from "../records/notices";
import { fileDeviceAppeal } from "./device-appeals";
import { lockRelations } from "./relation";
import { tellOfReward } from "./rewards";

type User = Pick<typeof users.$inferSelect, "id" | "deviceId">;

/** Whether an earlier account was registered on the user's device, or the inviter has ever signed in on it. */
export async function isDuplicateDevice(tx: Tx, { id, deviceId }: User, inviterId: Id<"user">) {
  if (!deviceId) return false;
  const columns = { id: true } as const;
  // Ids follow the time of registration: only the later account is affected.
  const isEarlier = and(eq(users.deviceId, deviceId), lt(users.id, id));
  if (await tx.query.users.findFirst({ columns, where: isEarlier })) return true;
  const isInviters = and(eq(sessions.userId, inviterId), eq(sessions.deviceId, deviceId));
  return (await tx.query.sessions.findFirst({ columns, where: isInviters })) !== undefined;
}

export function openDeviceCase(tx: Tx, userId: Id<"user">, inviterId: Id<"user">) {
  const about = { userId, targetId: inviterId, category: "DUPLICATE_REGISTRATION_DEVICE" };
  return only(
    tx
      .insert(cases)
      .values({ type: "device", status: "pending", ...about })
      .returning(),
  );
}

/**
 * An inviter signs in on a device for the first time: friends who were registered on it come under review. The
 * server appeals for them, because it is the inviter whose rewards wait, and he cannot act.
 */
export async function reviewFriendsOn(tx: Tx, deviceId: string, inviterId: Id<"user">) {
  const standingCase = tx
    .select()
    .from(cases)
    .where(and(eq(cases.userId, users.id), eq(cases.type, "device"), ne(cases.status, "resolved")));
  const friends = await tx
    .select({ id: users.id, publicId: users.publicId })
    .from(users)
    .innerJoin(inviteRelations, eq(inviteRelations.userId, users.id))
    .where(
      and(eq(users.deviceId, deviceId), eq(inviteRelations.inviterId, inviterId), notExists(standingCase)),
    );
  await lockRelations(
    tx,
    friends.map(({ id }) => id),
  );
  for (const friend of friends) {
    const device = await openDeviceCase(tx, friend.id, inviterId);
    await fileDeviceAppeal(tx, device, {
      publicId: friend.publicId,
      turn: 1,
      text: "邀请人曾在好友的注册设备上登录",
    });
    await notifyUser(tx, friend.id, {
      type: "appeal",
      severity: "warning",
      title: "邀请设备正在核验",
      body: "邀请人在你的注册设备上登录过，已自动提交平台核验。你自己的任务收入不受影响。",
      entityType: "device_case",
      entityId: device.id,
    });
  }
  const [first] = friends;
  if (!first) return;
  const who = `好友${first.publicId}${friends.length > 1 ? `等${friends.length}人` : ""}`;
  await tellOfReward(
    tx,
    { userId: inviterId, type: "invite" },
    {
      title: "好友奖励暂停，等待平台核验",
      body: `你登录的设备是${who}的注册设备，平台正在核验。核验期间的任务和刷新包分佣不计入，之后也不补发；其他奖励待核验通过后发放。`,
    },
  );
}
