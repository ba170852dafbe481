/*
 * Shows a user where his account is signed in and lets him end those sessions. Listing reads
 * without a lock, while both ways of ending go through endSessions, which locks the user first.
 * Ending any session but the current one also asks for a recent sign-in.
 */
import { and, desc, eq } from "drizzle-orm";
import { EndOtherSessions, EndSession, ListSessions, type LoginSession } from "../../contract/account";
import type { Id } from "../../contract/common";
import { notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { sessions } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked, SignedInUser } from "../http/asked";
import { checkRecentSignIn, HALF_DAY } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { endSessions, isLive } from "./sessions";

export const sessionListRoutes: Routes = async (app) => {
  answer(app, ListSessions, read(listSessions));
  answer(app, EndSession, transact(endSession));
  answer(app, EndOtherSessions, transact(endOtherSessions));
};

async function listSessions(db: Database, { user }: Asked<typeof ListSessions>) {
  // Descending order puts true before false, so the current session comes first and is not cut off
  // by the limit, though openSession allows up to 1000 live ones.
  const live = await db
    .select()
    .from(sessions)
    .where(isLive(user.id))
    .orderBy(desc(eq(sessions.id, user.sessionId)), desc(sessions.lastSeenAt))
    .limit(100);
  return { items: live.map((session) => loginSession(session, user.sessionId)) };
}

export function loginSession(session: typeof sessions.$inferSelect, current: Id<"session">): LoginSession {
  return {
    id: session.id,
    deviceName: session.deviceName,
    ipHashPrefix: session.ipDigest.slice(0, 8),
    lastSeenAt: session.lastSeenAt.toISOString(),
    expiresAt: session.expiresAt.toISOString(),
    current: session.id === current,
  };
}

/** With a copied token somebody could end each new session of its owner's before that one ends his. */
const checkMayEndOthers = (user: SignedInUser) => checkRecentSignIn(user, HALF_DAY, "让其他设备退出登录");

async function endSession(tx: Tx, { user, params }: Asked<typeof EndSession>) {
  // Somebody else's session gets the same answer as an unknown one. One of his own that has ended
  // is still found, and ending it again succeeds without changing it.
  const own = await tx.query.sessions.findFirst({
    columns: { id: true },
    where: and(eq(sessions.id, params.id), eq(sessions.userId, user.id)),
  });
  if (!own) throw notFound("登录设备不存在");
  // Ending the current session is no more than signing out, so it needs no fresh proof.
  if (own.id !== user.sessionId) checkMayEndOthers(user);
  await endSessions(tx, user.id, { only: own.id });
  return {};
}

async function endOtherSessions(tx: Tx, { user }: Asked<typeof EndOtherSessions>) {
  checkMayEndOthers(user);
  return { revokedCount: await endSessions(tx, user.id, { except: user.sessionId }) };
}
