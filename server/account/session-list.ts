import { and, desc, eq, gt, isNull } from "drizzle-orm";
import { EndOtherSessions, EndSession, ListSessions, type LoginSession } from "../../contract/account";
import type { Id } from "../../contract/common";
import { clock } from "../base/clock";
import { notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { sessions } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { endSessions } from "./sessions";

export const sessionListRoutes: Routes = async (app) => {
  answer(app, ListSessions, read(listSessions));
  answer(app, EndSession, transact(endSession));
  answer(app, EndOtherSessions, transact(endOtherSessions));
};

async function listSessions(db: Database, { user }: Asked<typeof ListSessions>) {
  const live = await db
    .select()
    .from(sessions)
    .where(and(eq(sessions.userId, user.id), isNull(sessions.endedAt), gt(sessions.expiresAt, clock.now())))
    .orderBy(desc(eq(sessions.id, user.sessionId)), desc(sessions.lastSeenAt));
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

async function endSession(tx: Tx, { user, params }: Asked<typeof EndSession>) {
  const own = await tx.query.sessions.findFirst({
    columns: { id: true },
    where: and(eq(sessions.id, params.id), eq(sessions.userId, user.id)),
  });
  if (!own) throw notFound("登录设备不存在");
  await endSessions(tx, user.id, { only: own.id });
  return {};
}

async function endOtherSessions(tx: Tx, { user }: Asked<typeof EndOtherSessions>) {
  return { revokedCount: await endSessions(tx, user.id, { except: user.sessionId }) };
}
