/*
 * Signs visitors in and out and tells the app who is signed in. A sign-in checks the password
 * first; then, in a transaction, it locks the account, turns away one that is not active, warns
 * the owner of a new device and opens a session. Registration ends in the same newAuthSession, so
 * the app gets the same answer from both.
 */
import { and, desc, eq, inArray, type SQL } from "drizzle-orm";
import { type AuthUser, LogIn, LogOut, ReadOwnUser, type Register } from "../../contract/account";
import type { Id } from "../../contract/common";
import { maskAccount } from "../../rules/masks";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { audit, memberships, sessions, users } from "../database/schema";
import { reviewFriendsOn } from "../growth/duplicate-devices";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { AnyAsked, Asked, Visitor } from "../http/asked";
import { read, transact, transactAfter } from "../http/transact";
import { systemSettings } from "../records/configuration";
import { notifyUser } from "../records/notices";
import { type Checked, checkPassword, lockChecked } from "./password-check";
import { deviceNameOf, endSessions, openSession } from "./sessions";

export const signInRoutes: Routes = async (app) => {
  answer(app, LogIn, transactAfter(checkLogIn, logIn), anyone);
  answer(app, LogOut, transact(logOut), anyone);
  answer(app, ReadOwnUser, read(readOwnUser));
};

/**
 * Both steps of a sign-in are given this refusal, and its words leave open whether the number or
 * the password was wrong.
 */
const loginInvalid = () => new Refusal("LOGIN_INVALID", "手机号或密码不正确", { status: 400 });

function checkLogIn(db: Database, asked: Asked<typeof LogIn, Visitor>) {
  return checkPassword(db, asked.body, asked, loginInvalid);
}

async function logIn(tx: Tx, asked: Asked<typeof LogIn, Visitor>, checked: Checked) {
  const user = await lockChecked(tx, checked, loginInvalid);
  // Comes after the password check, so the reason for a suspension is told only to somebody who
  // knows the password.
  if (user.status !== "active") throw await disabled(tx, user.id);

  // Must run before the session is opened: openSession stores this device's id, and after that no
  // device would look new.
  await noticeNewDevice(tx, user.id, asked);
  return newAuthSession(tx, user.id, asked);
}

/** What becomes of the money and the tasks of who is shut out */
export const WHILE_DISABLED =
  "余额保留。你报名的任务：已提交的照常审核结算，未提交或被驳回的到期关闭。你发布的任务：暂停展示，会员已有的报名照常结算。";

/** He cannot get at his notices, nor at the app's support, and an SMS is short. */
async function disabled(tx: Tx, userId: Id<"user">) {
  const last = await tx.query.audit.findFirst({
    columns: { reason: true },
    where: and(
      eq(audit.entityId, userId),
      eq(audit.source, "user_violation"),
      inArray(audit.action, ["suspend", "ban"]),
    ),
    orderBy: desc(audit.id),
  });
  const { supportLabel } = await systemSettings(tx);
  // Without such an entry in the audit the brackets are left out as well, and the message goes
  // straight on to what happens to money and tasks.
  const reason = last && `（原因：${last.reason}）`;
  return new Refusal(
    "ACCOUNT_DISABLED",
    `账号已停用${reason ?? ""}。${WHILE_DISABLED}如有疑问请联系${supportLabel}`,
  );
}

export async function newAuthSession(
  tx: Tx,
  userId: Id<"user">,
  asked: Asked<typeof LogIn | typeof Register, Visitor>,
) {
  // The body is passed for its keepsProof: when that is set, openSession leaves provedAt null
  // instead of setting it to now.
  const { token, passwordProof } = await openSession(tx, userId, asked, asked.body);
  return { token, passwordProof, user: await authUser(tx, userId) };
}

/** The first device of an account is no news. */
async function noticeNewDevice(tx: Tx, userId: Id<"user">, { deviceId, userAgent }: AnyAsked) {
  const isOwn = eq(sessions.userId, userId);
  const find = (where?: SQL) => tx.query.sessions.findFirst({ columns: { id: true }, where });
  // Ended sessions count too. When openSession clears away old ones it keeps the first of each
  // device, so a phone that comes back after a long time is still known.
  if (await find(and(isOwn, eq(sessions.deviceId, deviceId ?? "")))) return;
  if (!(await find(isOwn))) return;
  if (deviceId) await reviewFriendsOn(tx, deviceId, userId);
  await notifyUser(tx, userId, {
    type: "security",
    severity: "warning",
    title: "新设备登录提醒",
    body: `你的账号在新设备上登录：${deviceNameOf(userAgent) || "未知设备"}。如非本人操作，请立即修改密码并退出其他设备。`,
    alsoBySms: "账号在新设备上登录",
  });
}

/** A token that has ended already is as good as signed out. */
async function logOut(tx: Tx, { user }: Asked<typeof LogOut, Visitor>) {
  // The route is open to anyone, so there may be no user. Other devices stay signed in.
  if (user) await endSessions(tx, user.id, { only: user.sessionId });
  return {};
}

async function readOwnUser(db: Database, { user }: Asked<typeof ReadOwnUser>) {
  return { user: await authUser(db, user.id) };
}

async function authUser(db: Database | Tx, userId: Id<"user">): Promise<AuthUser> {
  // The join gives no row for a user without a membership, which is why createUser writes one
  // along with each user.
  const { user, planId, expiresAt } = await only(
    db
      .select({ user: users, planId: memberships.planId, expiresAt: memberships.expiresAt })
      .from(users)
      .innerJoin(memberships, eq(memberships.userId, users.id))
      .where(eq(users.id, userId)),
  );
  // A membership that ends exactly now is over already, and one without an end date counts as not
  // active.
  const active = expiresAt !== null && expiresAt > clock.now();
  // A lapsed membership shows the plan "free" but keeps its date: one that ended yesterday gives
  // active false, planId "free" and yesterday's expiresAt.
  return {
    id: user.id,
    publicId: user.publicId,
    displayName: user.displayName,
    phone: maskAccount(user.phone ?? ""),
    role: user.role,
    membership: {
      active,
      planId: active ? planId : "free",
      expiresAt: expiresAt?.toISOString() ?? null,
    },
  };
}
