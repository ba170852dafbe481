import { createHash } from "node:crypto";
import { and, eq, gt, isNull, type SQL, sql } from "drizzle-orm";
import type { FastifyInstance, FastifyRequest } from "fastify";
import { addHours, addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { networkOf } from "../base/network-address";
import { Refusal } from "../base/refusal";
import { digest, type Keys } from "../base/secrets";
import { type Database, prepared, type Tx } from "../database/connection";
import { sessions, users } from "../database/schema";
import type { SignedInUser, Visitor } from "./asked";
import { checkRecentSignIn, HALF_DAY, timeOfProof } from "./recent-sign-in";

/**
 * Route option of what anyone may ask. All other routes want a live token. A stranger's body is read before a
 * route's own limits count, so it may only be as large as what he has to say.
 */
export const anyone = { config: { access: "anyone" }, bodyLimit: 20_000 } as const;
/** Route option of `/admin/*`. Its writes ask for the password twice a day. */
export const administrator = { config: { access: "administrator" } } as const;

declare module "fastify" {
  interface FastifyContextConfig {
    access?: "anyone" | "administrator";
  }
  interface FastifyRequest {
    user: Visitor;
  }
}

const whySignedOut = {
  disabled: "账号已停用，已退出登录。重新登录可查看原因",
  deleted: "账号已注销，已退出登录",
  password: "登录密码已更改，请用新密码重新登录",
  phone: "登录手机号已更换，请用新手机号重新登录",
};

/** Whoever comes with a session that was ended from elsewhere is told what happened. */
async function signedOut(db: Database | Tx, session: SQL) {
  const [ended] = await db
    .select({ by: sessions.endedBy, status: users.status })
    .from(sessions)
    .innerJoin(users, eq(users.id, sessions.userId))
    .where(session);
  const why = ended?.status === "active" ? ended.by : ended?.status;
  return new Refusal("UNAUTHORIZED", why ? whySignedOut[why] : "登录已失效，请重新登录");
}

const SESSION_DAYS = 30;
const MARK_USE_EVERY_MS = 60_000;

export function sessionExpiry(lastUsed: Date): Date {
  return addHours(lastUsed, 24 * SESSION_DAYS);
}

export function tokenHash(token: string): Buffer {
  return createHash("sha256").update(token).digest();
}

/**
 * Finds the user, applies the rate limit, then checks the right: the limit counts by user, and counts refused
 * requests too.
 */
export function checkAccess(app: FastifyInstance) {
  app.decorateRequest("user", null);
  app.addHook("onRequest", async (request) => {
    request.user = await userOf(app.db, request);
  });
  app.addHook("preParsing", async (request) => {
    const { access } = request.routeOptions.config;
    if (access === "anyone") return;
    if (!request.user) throw await signedOut(app.db, eq(sessions.tokenHash, tokenHash(tokenOf(request))));
    if (access !== "administrator") return;
    if (request.user.role !== "admin") throw new Refusal("FORBIDDEN", "没有权限进行此操作");
    if (request.method !== "GET") checkRecentSignIn(request.user, HALF_DAY, "管理后台的操作");
  });
}

const liveSession = prepared((db) =>
  db
    .select({
      id: users.id,
      publicId: users.publicId,
      role: users.role,
      sessionId: sessions.id,
      lastSeenAt: sessions.lastSeenAt,
      provedAt: sessions.provedAt,
      passwordChangedAt: users.passwordChangedAt,
      ipDigest: sessions.ipDigest,
    })
    .from(sessions)
    .innerJoin(users, eq(users.id, sessions.userId))
    .where(
      and(
        eq(sessions.tokenHash, sql.placeholder("tokenHash")),
        isNull(sessions.endedAt),
        gt(sessions.expiresAt, sql.placeholder("now")),
        eq(users.status, "active"),
      ),
    )
    .prepare("live_session"),
);

const heldAccount = prepared((db) =>
  db
    .select({ id: users.id })
    .from(sessions)
    .innerJoin(users, eq(users.id, sessions.userId))
    .where(
      and(
        eq(sessions.id, sql.placeholder("sessionId")),
        isNull(sessions.endedAt),
        eq(users.status, "active"),
      ),
    )
    .for("key share", { of: users })
    .prepare("held_account"),
);

/**
 * The token was checked before the body arrived, which its sender can delay for minutes. A write asks again, and
 * keeps the account from being erased until it ends.
 */
export async function holdAccount(tx: Tx, { sessionId }: SignedInUser) {
  const held = await heldAccount(tx).execute({ sessionId });
  if (held.length === 0) throw await signedOut(tx, eq(sessions.id, sessionId));
}

const tokenOf = ({ headers }: FastifyRequest) => /^Bearer (.+)$/.exec(headers.authorization ?? "")?.[1] ?? "";

async function userOf(db: Database, request: FastifyRequest): Promise<Visitor> {
  const token = tokenOf(request);
  if (!token) return null;
  const now = clock.now();
  const [found] = await liveSession(db).execute({ tokenHash: tokenHash(token), now });
  if (!found) return null;
  const { lastSeenAt, provedAt, passwordChangedAt, ipDigest, ...user } = found;
  if (now.getTime() - lastSeenAt.getTime() > MARK_USE_EVERY_MS) {
    // The app sends many reads at once: only the first one writes.
    await db
      .update(sessions)
      .set({ lastSeenAt: now, expiresAt: sessionExpiry(now) })
      .where(and(eq(sessions.id, user.sessionId), eq(sessions.lastSeenAt, lastSeenAt)));
  }
  const { headers, ip, server } = request;
  const proof = headers["x-password-proof"];
  // Whoever keeps no proof is believed for half a day, in the network where the password was typed.
  const isRecent = provedAt && provedAt > addMinutes(now, -HALF_DAY);
  const isThere = isRecent && ipDigest === networkDigest(networkOf(ip), server.settings);
  const typedAt =
    typeof proof === "string"
      ? timeOfProof(proof, user.sessionId, server.settings)
      : isThere
        ? provedAt
        : null;
  const isOfOldPassword = typedAt && passwordChangedAt && typedAt < passwordChangedAt;
  const isOnlyNear = typeof proof !== "string";
  return { ...user, typedPasswordAt: isOfOldPassword ? null : typedAt, isOnlyNear };
}

/** The database never learns from which address somebody came. */
export const networkDigest = (networkAddress: string, keys: Keys) =>
  digest(networkAddress, keys).toString("hex", 0, 8);
