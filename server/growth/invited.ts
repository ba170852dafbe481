import { and, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { AppealDeviceCase, BindInviter } from "../../contract/invites";
import { Refusal } from "../base/refusal";
import { only, type Tx } from "../database/connection";
import { cases, type inviteRelations, users } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { countAttempt, endOfToday } from "../http/attempts";
import { checkNotJustReset } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { transact } from "../http/transact";
import { appealDeviceCase } from "./device-appeals";
import { bindInviter, findInviter } from "./inviter";
import { finishNewcomer } from "./missions";
import { isInvitedBy, lockForBinding, lockRelation } from "./relation";

/** What a user does about who invited them. */
export const invitedRoutes: Routes = async (app) => {
  answer(app, BindInviter, transact(bind));
  answer(app, AppealDeviceCase, transact(appealDeviceCase));
};

const TRIES_A_DAY = 10;

async function bind(tx: Tx, { user, body, settings }: Asked<typeof BindInviter>) {
  // The inviter is paid for all that the user will ever do.
  checkRecentSignIn(user, QUARTER_HOUR, `把用户 ${body.inviterPublicId} 绑定为你的邀请人`);
  await checkNotJustReset(tx, user.id, "绑定邀请人");
  const limit = { count: TRIES_A_DAY, until: endOfToday(), refusal: () => "今日绑定次数已用完，请明天再试" };
  await countAttempt(tx, `bind-inviter:${user.id}`, limit, settings);
  const inviter = await findInviter(tx, body.inviterPublicId);
  if (!inviter) throw refusal("该用户号不存在或不可用");
  if (inviter.id === user.id) throw refusal("不能绑定自己为邀请人");

  const relation = await lockForBinding(tx, user.id, inviter.id);
  // The reply to an earlier try with the same number may have been lost.
  if ((await wantedInviter(tx, relation)) === inviter.id) return stateOf(tx, user.id);
  if (relation.status === "bound") throw refusal("邀请关系已建立，不能更改");
  if (relation.status === "pending_review") throw refusal("邀请关系正在核验，请等待处理结果");
  if (await isInvitedBy(tx, inviter.id, user.id)) throw refusal("不能绑定自己邀请的好友为邀请人");

  // What was done without an inviter is stored as done: the button that is left must not earn him anything.
  await finishNewcomer(tx, { user, settings });
  await bindInviter(
    tx,
    await only(tx.select().from(users).where(eq(users.id, user.id))),
    inviter.id,
    "manual",
  );
  return stateOf(tx, user.id);
}

/** Refused attempts count against the limit too: the refusals would tell which user numbers exist. */
const refusal = (message: string) => new Refusal("INVITER_INVALID", message, { keepsChanges: true });

type Relation = typeof inviteRelations.$inferSelect;

async function wantedInviter(tx: Tx, { userId, status, inviterId }: Relation) {
  if (status !== "pending_review") return inviterId;
  const device = await tx.query.cases.findFirst({
    columns: { targetId: true },
    where: and(eq(cases.userId, userId), eq(cases.type, "device")),
  });
  return device?.targetId;
}

async function stateOf(tx: Tx, userId: Id<"user">) {
  const { status } = await lockRelation(tx, userId);
  const isSecondHand = status === "pending_review";
  return {
    relationStatus: status,
    reasonCode: isSecondHand ? ("DUPLICATE_REGISTRATION_DEVICE" as const) : null,
  };
}
