import { randomBytes } from "node:crypto";
import { and, desc, eq, gt, inArray, isNull, lt, min, ne, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { type Database, only, type Tx } from "../database/connection";
import { sessions, users } from "../database/schema";
import { networkDigest, sessionExpiry, tokenHash } from "../http/access";
import type { AnyAsked } from "../http/asked";
import { PHONE_HELD_HOURS } from "../http/phone-hold";
import { passwordProof } from "../http/recent-sign-in";
import { lockUser } from "../records/users";
import { endWechatRequests } from "./challenges";

type From = Pick<AnyAsked, "deviceId" | "networkAddress" | "userAgent" | "settings">;

/** Whoever knows a password could open more than anybody can end within a request. */
const MOST_LIVE = 1000;

export const isLive = (userId: Id<"user">) =>
  and(eq(sessions.userId, userId), isNull(sessions.endedAt), gt(sessions.expiresAt, clock.now()));

/**
 * Opens a session for whoever has just typed the password, and whose account is locked. Gives its token, which only the
 * app keeps: the database holds its hash.
 */
export async function openSession(
  tx: Tx,
  userId: Id<"user">,
  from: From,
  { keepsProof }: { keepsProof?: boolean } = {},
) {
  const token = randomBytes(32).toString("base64url");
  const now = clock.now();
  const deviceId = from.deviceId ?? "";
  // The first of each device is kept for good: it tells who owns the device, and which devices are no strangers.
  const isReplaced = and(eq(sessions.userId, userId), eq(sessions.deviceId, deviceId));
  const first = tx
    .select({ createdAt: min(sessions.createdAt) })
    .from(sessions)
    .where(isReplaced);
  const isOld = lt(sessions.expiresAt, addHours(now, -24 * 90));
  await tx.delete(sessions).where(and(isReplaced, isOld, gt(sessions.createdAt, first)));
  // Those in use the longest stay, by whole hours, and of the others the newest: the owner's are among them. By the
  // minute, a phone that has just signed in would lose to whatever signs in anew all the time.
  const surplus = tx
    .select({ id: sessions.id })
    .from(sessions)
    .where(isLive(userId))
    .orderBy(desc(sql`date_trunc('hour', ${sessions.lastSeenAt} - ${sessions.createdAt})`), desc(sessions.id))
    .offset(MOST_LIVE - 1);
  await tx.update(sessions).set({ endedAt: now }).where(inArray(sessions.id, surplus));
  const inserted = tx
    .insert(sessions)
    .values({
      userId,
      tokenHash: tokenHash(token),
      deviceId,
      deviceName: deviceNameOf(from.userAgent),
      ipDigest: networkDigest(from.networkAddress, from.settings),
      provedAt: keepsProof ? null : now,
      createdAt: now,
      lastSeenAt: now,
      expiresAt: sessionExpiry(now),
    })
    .returning();
  const session = await only(inserted);
  return { token, passwordProof: passwordProof(session.id, now, from.settings), session };
}

/**
 * Whether the device has signed in to the account of this number with the password that it has now: "home" from this
 * very network, or else "away", where a copied id may be used. Or only "before": after a change of the password the
 * owner may be on either side, and a thief on the other. While the number is held after a reset by SMS, that means
 * before the reset: whoever changes the password again cannot get there. For that time the owner's network is told apart
 * too ("home before"), as the thief may have signed in with a copy of the device's id.
 */
export async function howDeviceIsKnown(
  db: Database | Tx,
  phone: string,
  { deviceId, networkAddress, settings }: Omit<From, "userAgent">,
): Promise<"home" | "home before" | "away" | "before" | null> {
  if (!deviceId) return null;
  const isNow = sql`${sessions.createdAt} >= coalesce(${users.passwordChangedAt}, '-infinity')`;
  const resetAt = sql`${users.phoneHeldUntil} - ${PHONE_HELD_HOURS} * interval '1 hour'`;
  const isHeld = sql`coalesce(${users.phoneHeldUntil} > ${clock.now()}, false)`;
  const isBeforeReset = lt(sessions.createdAt, resetAt);
  const isHere = eq(sessions.ipDigest, networkDigest(networkAddress, settings));
  const known = await only(
    db
      .select({
        home: sql<boolean | null>`bool_or(${isNow} AND ${isHere})`,
        away: sql<boolean | null>`bool_or(${isNow})`,
        "home before": sql<boolean | null>`bool_or(${isHeld} AND ${isBeforeReset} AND ${isHere})`,
        before: sql<boolean | null>`bool_or(NOT ${isHeld} OR ${isBeforeReset})`,
      })
      .from(sessions)
      .innerJoin(users, eq(users.id, sessions.userId))
      .where(and(eq(users.phone, phone), eq(sessions.deviceId, deviceId))),
  );
  return (["home", "home before", "away", "before"] as const).find((how) => known[how]) ?? null;
}

interface Ending {
  only?: Id<"session">;
  except?: Id<"session">;
  by?: typeof sessions.$inferSelect.endedBy;
}

/** Ends the live sessions of a user, or all but one, or only one, and gives their number. */
export async function endSessions(tx: Tx, userId: Id<"user">, { only, except, by }: Ending = {}) {
  // The user's lock comes first: a session that is being ended may be opening a link to bind a payee's WeChat.
  await lockUser(tx, userId);
  await endWechatRequests(tx, userId);
  const ended = await tx
    .update(sessions)
    .set({ endedAt: clock.now(), endedBy: by })
    .where(and(isLive(userId), only && eq(sessions.id, only), except && ne(sessions.id, except)))
    .returning({ id: sessions.id });
  return ended.length;
}

/** "Android 手机 · Chrome" */
export function deviceNameOf(userAgent: string): string {
  const systems: [RegExp, string][] = [
    [/Android/i, "Android 手机"],
    [/OpenHarmony/i, "鸿蒙设备"],
    [/iPhone|iPad/i, "苹果设备"],
    [/Windows/i, "Windows 电脑"],
    [/Macintosh/i, "Mac 电脑"],
    [/Linux/i, "Linux 电脑"],
  ];
  const browsers: [RegExp, string][] = [
    [/MicroMessenger/i, "微信"],
    [/Edg\//i, "Edge"],
    [/Firefox/i, "Firefox"],
    [/Chrome/i, "Chrome"],
    [/Safari/i, "Safari"],
  ];
  const nameIn = (names: [RegExp, string][]) => names.find(([pattern]) => pattern.test(userAgent))?.[1];
  return [nameIn(systems), nameIn(browsers)].filter(Boolean).join(" · ");
}
