/*
 * Resets, changes and proves passwords, each in two steps. The first step hashes or compares
 * outside the write's transaction, because that is slow; the second gets its result, locks, and
 * checks again what may have changed in between. A reset rests on a code sent to the phone, the
 * other two on the current password. Both ways to a new password meet in `setPassword`, and end
 * sessions afterwards.
 */
import { and, eq, ne } from "drizzle-orm";
import { ChangePassword, ProvePassword, ResetPassword } from "../../contract/account";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { deletions, sessions, users } from "../database/schema";
import { anyone, networkDigest } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, Visitor } from "../http/asked";
import { countAttempt, endOfToday } from "../http/attempts";
import { PHONE_HELD_HOURS } from "../http/phone-hold";
import { passwordProof } from "../http/recent-sign-in";
import { transactAfter } from "../http/transact";
import { isOpenDeletion, withdrawDeletions } from "../records/deletions";
import { notifyUser } from "../records/notices";
import { findUser } from "../records/users";
import {
  type Checked,
  checkOwnPassword,
  checkPassword,
  forgetWrongPasswords,
  lockChecked,
} from "./password-check";
import { checkNewPassword } from "./password-strength";
import { hashForNumber, hashPassword } from "./passwords";
import { lockProof, unusable, useProof } from "./phone-proof";
import { loginSession } from "./session-list";
import { endSessions, openSession } from "./sessions";

export const passwordChangeRoutes: Routes = async (app) => {
  answer(app, ResetPassword, transactAfter(prepareReset, resetPassword), anyone);
  answer(app, ChangePassword, transactAfter(prepareChange, changePassword));
  answer(app, ProvePassword, transactAfter(prepareProof, provePassword));
};

type Reset = Asked<typeof ResetPassword, Visitor>;

/**
 * Both steps of a reset must look for the same proof, so its purpose and number are put together
 * in one place.
 */
const proofOf = ({ body }: Reset) =>
  ({ token: body.smsVerificationToken, purpose: "reset_password", phone: body.phone }) as const;

/** Only who has proved the number gets the processor's time for a password. Null: it is set already. */
async function prepareReset(db: Database, asked: Reset) {
  // This lock ends with its short transaction, before the slow hashing. `resetPassword` therefore
  // has to claim the token again.
  const { usedAt } = await inTransaction(db, (tx) => lockProof(tx, proofOf(asked), asked.settings));
  const { phone, newPassword: password } = asked.body;
  if (!usedAt) {
    checkNewPassword(password, phone);
    return hashForNumber(phone, password);
  }
  // The reply may have been lost: a spent token sets nothing, but confirms the password that is in force.
  await checkPassword(db, { phone, password }, asked, unusable);
  // Null makes the second step write nothing, so a repeated request neither ends the sessions
  // opened since nor sends another notice.
  return null;
}

async function resetPassword(tx: Tx, asked: Reset, newHash: string | null) {
  if (newHash === null) return {};
  const { phone } = asked.body;
  // False if another request has spent the token since `prepareReset` looked at it. Only one of
  // two simultaneous resets gets through.
  const isFirstUse = await useProof(tx, proofOf(asked), asked);
  const user = await tx.query.users.findFirst({
    columns: { id: true },
    where: and(eq(users.phone, phone), ne(users.status, "deleted")),
  });
  // A spent token and a number without an account get the same refusal, so the reply does not tell
  // which it was.
  if (!isFirstUse || !user) throw unusable();
  await setPassword(tx, user.id, newHash, "登录密码已重置，所有设备已退出登录。");
  const phoneHeldUntil = addHours(clock.now(), PHONE_HELD_HOURS);
  await tx.update(users).set({ phoneHeldUntil }).where(eq(users.id, user.id));
  await forgetWrongPasswords(tx, phone, asked);
  // Ends all sessions, and opens none: after a reset the user signs in with the new password.
  await endSessions(tx, user.id, { by: "password" });
  return {};
}

async function prepareChange(db: Database, asked: Asked<typeof ChangePassword>) {
  const { currentPassword, newPassword } = asked.body;
  const { phone } = await findUser(db, asked.user.id);
  // Comes before the comparison, so that an unfit new password costs no attempt at the current
  // one. An account may be without a number, hence the empty text.
  checkNewPassword(newPassword, phone ?? "");
  const checked = await checkOwnPassword(db, asked, currentPassword);
  return { checked, newHash: await hashPassword(newPassword) };
}

async function changePassword(
  tx: Tx,
  asked: Asked<typeof ChangePassword>,
  { checked, newHash }: { checked: Checked; newHash: string },
) {
  const { user, body } = asked;
  // Has to come before any write. Of two changes at once, the second waits for the lock, finds
  // another hash than the one it compared, and is refused.
  await lockChecked(tx, checked);
  // Each change ends the codes for a reset: a thief who has the password could keep the owner from ever using one.
  const refusal = () => "今日修改密码次数过多，请明天再试，或通过短信重置密码";
  const limit = { count: 5, until: endOfToday(), refusal };
  await countAttempt(tx, `new-password:${user.id}`, limit, asked.settings);
  await setPassword(tx, user.id, newHash, "登录密码已修改。");
  // The present session ends in either case; `only` spares the others unless the user wants them
  // ended too.
  await endSessions(tx, user.id, {
    by: "password",
    ...(!body.logoutOtherSessions && { only: user.sessionId }),
  });
  // Must follow `endSessions`, which could otherwise end the new session as well. The caller goes
  // on with this token, as his old one is no longer good.
  const { token, passwordProof, session } = await openSession(tx, user.id, asked, body);
  return { token, passwordProof, session: loginSession(session, session.id) };
}

function prepareProof(db: Database, asked: Asked<typeof ProvePassword>) {
  return checkOwnPassword(db, asked, asked.body.password);
}

async function provePassword(tx: Tx, asked: Asked<typeof ProvePassword>, checked: Checked) {
  const { user, body, networkAddress, settings } = asked;
  await lockChecked(tx, checked);
  const provedAt = clock.now();
  // Here the proof is handed to the caller, made out for this session and time, and nothing is
  // stored. Otherwise it is kept on the session's row, together with the network it was given
  // from.
  if (body.keepsProof) return { passwordProof: passwordProof(user.sessionId, provedAt, settings) };
  const ipDigest = networkDigest(networkAddress, settings);
  await tx.update(sessions).set({ provedAt, ipDigest }).where(eq(sessions.id, user.sessionId));
  return {};
}

/** Whoever knew the old password may have asked for the account's deletion with it. */
async function setPassword(tx: Tx, id: Id<"user">, passwordHash: string, whatHappened: string) {
  // Replacing the hash is also what makes `lockChecked` refuse requests that have compared the old
  // password but not yet written.
  await tx.update(users).set({ passwordHash, passwordChangedAt: clock.now() }).where(eq(users.id, id));
  const withdrawn = await withdrawDeletions(tx, and(eq(deletions.userId, id), isOpenDeletion));
  const also = withdrawn.length > 0 ? "账号注销申请已撤销，仍要注销请重新申请。" : "";
  await notifyUser(tx, id, {
    type: "security",
    severity: "warning",
    title: "登录密码变更提醒",
    body: `${whatHappened}${also}如非本人操作，请立即重置密码并联系客服。`,
    alsoBySms: also ? "登录密码已更改，注销申请已撤销" : "登录密码已更改",
  });
}
