import { and, eq, ne } from "drizzle-orm";
import { ChangePassword, ResetPassword } from "../../contract/account";
import type { Id } from "../../contract/common";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked, Visitor } from "../asked";
import { only, type Tx } from "../database/connection";
import { users } from "../database/schema";
import { notifyUser } from "../notices";
import { transact } from "../transact";
import { checkPassword, forgetWrongPasswords } from "./password-check";
import { hashPassword } from "./passwords";
import { unusable, useProof } from "./phone-proof";
import { loginSession } from "./session-list";
import { endSessions, openSession } from "./sessions";

export const passwordChangeRoutes: Routes = async (app) => {
  answer(app, ResetPassword, transact(resetPassword), anyone);
  answer(app, ChangePassword, transact(changePassword));
};

async function resetPassword(tx: Tx, asked: Asked<typeof ResetPassword, Visitor>) {
  const { phone, newPassword, smsVerificationToken: token } = asked.body;
  const isFirstUse = await useProof(tx, { token, purpose: "reset_password", phone }, asked.settings);
  const user = await tx.query.users.findFirst({
    columns: { id: true },
    where: and(eq(users.phone, phone), ne(users.status, "deleted")),
  });
  if (!isFirstUse || !user) throw unusable();
  await setPassword(tx, user.id, newPassword, "登录密码已重置，所有设备已退出登录。");
  await forgetWrongPasswords(tx, phone, asked);
  await endSessions(tx, user.id);
  return {};
}

async function changePassword(tx: Tx, asked: Asked<typeof ChangePassword>) {
  const { user, body } = asked;
  const { phone, passwordHash } = await only(tx.select().from(users).where(eq(users.id, user.id)));
  await checkPassword(tx, { phone: phone ?? "", passwordHash }, body.currentPassword, asked);
  await setPassword(tx, user.id, body.newPassword, "登录密码已修改。");
  await endSessions(tx, user.id, body.logoutOtherSessions ? {} : { only: user.sessionId });
  const { token, session } = await openSession(tx, user.id, asked);
  return { token, session: loginSession(session, session.id) };
}

async function setPassword(tx: Tx, id: Id<"user">, password: string, whatHappened: string) {
  await tx
    .update(users)
    .set({ passwordHash: await hashPassword(password) })
    .where(eq(users.id, id));
  await notifyUser(tx, id, {
    type: "security",
    severity: "warning",
    title: "登录密码变更提醒",
    body: `${whatHappened}如非本人操作，请立即重置密码并联系客服。`,
  });
}
