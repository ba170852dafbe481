import { eq } from "drizzle-orm";
import { ChangePhone } from "../../contract/account";
import { maskAccount } from "../../rules/masks";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { textMessages, users } from "../database/schema";
import { holdAccount } from "../http/access";
import { answer, type Routes } from "../http/answer";
import { type Asked, askedOf } from "../http/asked";
import { checkMayChangePhone } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { record } from "../records/audit";
import { systemSettings } from "../records/configuration";
import { notifyUser } from "../records/notices";
import { newPhoneNews } from "../records/sms-news";
import { lockUser } from "../records/users";
import { withPhone } from "./one-person";
import { unusable, useProof } from "./phone-proof";
import { endSessions } from "./sessions";
import { hasAccount } from "./users";

export const phoneChangeRoutes: Routes = async (app) => {
  answer(app, ChangePhone, (request) => inTransaction(app.db, (tx) => changePhone(tx, askedOf(request))));
};

async function changePhone(tx: Tx, asked: Asked<typeof ChangePhone>) {
  const { user, body, settings } = asked;
  const { phone, smsVerificationToken: token } = body;
  const proof = { token, purpose: "change_phone", phone, userId: user.id } as const;
  const isFirstUse = await useProof(tx, proof, asked);
  // Other tables may refer to a unique column, so changing the number needs this lock, and needs it from the start.
  const account = await lockUser(tx, user.id, "update");
  // The reply to this very change may have been lost.
  if (!isFirstUse && account.phone === phone) return {};
  if (!isFirstUse) throw unusable();
  await holdAccount(tx, user);
  checkRecentSignIn(user, QUARTER_HOUR, `把登录手机号换成 ${phone}`);
  await checkMayChangePhone(tx, user);
  if (account.phone === phone) throw new Refusal("PHONE_UNCHANGED", "新手机号不能与当前手机号相同");
  if (await hasAccount(tx, phone)) throw new Refusal("PHONE_REGISTERED", "该手机号已被其他账号使用");

  await tx
    .update(users)
    .set(await withPhone(tx, account, phone, settings))
    .where(eq(users.id, user.id));
  await endSessions(tx, user.id, { except: user.sessionId, by: "phone" });
  await record(tx, {
    source: "account_change",
    action: "phone-change",
    entityType: "user",
    entityId: user.id,
    actorId: user.id,
    detail: { sessionId: user.sessionId },
  });
  const { supportLabel } = await systemSettings(tx);
  const news = `登录手机号已更换为 ${maskAccount(phone)}，其他设备已退出登录。如非本人操作，请立即联系${supportLabel}。`;
  // Support finds the account by its user number: by the old phone number it no longer does.
  const sms = newPhoneNews(user.publicId, phone);
  await notifyUser(tx, user.id, {
    type: "security",
    severity: "warning",
    title: "登录手机号变更提醒",
    body: news,
    alsoBySms: sms,
  });
  // The old number always hears of it, whatever its owner has switched off.
  if (account.phone) {
    const warning = { phone: account.phone, subject: "security", text: sms, sendAt: clock.now() } as const;
    await tx.insert(textMessages).values({ userId: user.id, ...warning });
  }
  return {};
}
