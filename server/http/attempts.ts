import { and, eq, gt, gte, lt, sql } from "drizzle-orm";
import type { FastifyRequest } from "fastify";
import { startOfChinaDay } from "../../rules/china-time";
import { addHours, addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { rateLimited } from "../base/refusal";
import { digest } from "../base/secrets";
import type { Settings } from "../base/settings";
import { noLongerAwaited } from "../base/turns";
import type { Database, Tx } from "../database/connection";
import { inTransaction, only } from "../database/connection";
import { attempts } from "../database/schema";
import { counted } from "./own-line";

interface Limit {
  count: number;
  /** What this attempt adds to the count, where that is not 1 */
  weight?: number;
  /** When the count starts again. The last allowed attempt sets it anew, so that a full wait follows. */
  until: Date;
  refusal: (secondsToWait: number) => string;
}

export const endOfToday = () => addHours(startOfChinaDay(clock.now()), 24);

/**
 * Counts an attempt where all server processes see it, and refuses one too many. Gives how many there were. Attempts
 * at the same thing wait for each other until the transaction ends.
 */
export async function countAttempt(
  tx: Tx,
  what: string,
  { count, weight = 1, until, refusal }: Limit,
  settings: Settings,
): Promise<number> {
  const now = clock.now();
  const isOver = sql`${attempts.until} <= ${now}`;
  const next = sql`${attempts.count} + ${weight}`;
  const counted = tx
    .insert(attempts)
    .values({ key: digest(what, settings), count: weight, until })
    .onConflictDoUpdate({
      target: attempts.key,
      set: {
        count: sql`case when ${isOver} then ${weight} else ${next} end`,
        until: sql`case when ${isOver} or ${next} = ${count} then excluded.until else ${attempts.until} end`,
      },
    })
    .returning();
  const row = await only(counted);
  if (row.count > count) throw tooMany(row.until, refusal);
  return row.count;
}

/** Takes one back that has turned out to be no abuse. */
export async function forgetOneAttempt(tx: Tx, what: string, settings: Settings) {
  const count = sql`greatest(${attempts.count} - 1, 0)`;
  await tx
    .update(attempts)
    .set({ count })
    .where(eq(attempts.key, digest(what, settings)));
}

export const tooOften = (seconds: number) => `操作过于频繁，请${seconds}秒后再试`;

/** For limits of a network address: carriers put thousands of phones behind one, and another network helps. */
export const crowdedNetwork = (doing: string) => (seconds: number) =>
  `当前网络${doing}的人较多，请切换到其他网络，或${Math.ceil(seconds / 60)}分钟后再试`;

/** Checks the limit without counting, where only failures are counted afterwards. */
export async function checkAttempts(
  tx: Tx,
  what: string,
  { count, refusal }: Omit<Limit, "until">,
  settings: Settings,
) {
  const isMeant = eq(attempts.key, digest(what, settings));
  const [row] = await tx
    .select()
    .from(attempts)
    .where(and(isMeant, gt(attempts.until, clock.now()), gte(attempts.count, count)));
  if (row) throw tooMany(row.until, refusal);
}

function tooMany(until: Date, refusal: Limit["refusal"]) {
  const seconds = Math.ceil((until.getTime() - clock.now().getTime()) / 1000);
  return rateLimited(refusal(seconds), seconds);
}

/** A body that does not announce its size may be as large as its route allows. */
export function bodyBytes({ headers, routeOptions: { bodyLimit } }: FastifyRequest) {
  return Math.min(Number(headers["content-length"] ?? bodyLimit), bodyLimit);
}

/** A larger body counts as several requests: thirty of the largest would keep a process busy for half the minute. */
const BYTES_A_REQUEST = 8_000_000;

export async function countRequest(request: FastifyRequest) {
  const { server, user, method, routeOptions, raw } = request;
  const weight = Math.max(1, Math.floor(bodyBytes(request) / BYTES_A_REQUEST));
  const limit = { count: 30, weight, until: addMinutes(clock.now(), 1), refusal: tooOften };
  const what = `${method} ${routeOptions.url} ${user && counted(user)}`;
  await inTransaction(server.db, (tx) => countAttempt(tx, what, limit, server.settings));
  // Its client may have hung up meanwhile. Only a refusal then gives back the place in his line.
  if (raw.destroyed) throw noLongerAwaited();
}

/** Route option of what people write to others: 30 a minute from each user, counted before the body is read. */
export const thirtyAMinute = { preParsing: countRequest };

export async function forgetAttempts(tx: Tx, what: string, settings: Settings) {
  await tx.delete(attempts).where(eq(attempts.key, digest(what, settings)));
}

export async function deleteOldAttempts(db: Database) {
  await db.delete(attempts).where(lt(attempts.until, clock.now()));
}
