import { and, eq } from "drizzle-orm";
import type { FastifyRequest, RouteHandlerMethod } from "fastify";
import { type AnyAsked, askedOf, type ReplyTo } from "./asked";
import type { Database, Tx } from "./database/connection";
import { idempotency } from "./database/schema";
import { Refusal } from "./refusal";
import { digest } from "./secrets";
import type { Settings } from "./settings";

/**
 * A write: one transaction, in which a request that comes again with the key of one that succeeded
 * gets the first reply and changes nothing.
 */
export function transact<A extends AnyAsked>(
  run: (tx: Tx, asked: A) => Promise<ReplyTo<A>>,
): RouteHandlerMethod {
  return async (request) => {
    const { db } = request.server;
    const asked = askedOf(request) as A;
    const outcome = await inTransaction(db, async (tx) => {
      const key = keyOf(request);
      const reply = key ? once(tx, request, key, () => run(tx, asked)) : run(tx, asked);
      return reply.catch(storedRefusal);
    });
    if (outcome instanceof Refusal) throw outcome;
    return outcome;
  };
}

/** A read, outside any transaction of its own. */
export function read<A extends AnyAsked>(
  run: (db: Database, asked: A) => Promise<ReplyTo<A>>,
): RouteHandlerMethod {
  return async (request) => {
    return run(request.server.db, askedOf(request) as A);
  };
}

/** Thrown inside the transaction, a refusal would undo what it wants to keep. */
function storedRefusal(error: unknown): Refusal {
  if (error instanceof Refusal && error.keepsChanges) return error;
  throw error;
}

async function once<Reply>(tx: Tx, request: FastifyRequest, key: string, run: () => Promise<Reply>) {
  if (!request.user) throw new Refusal("UNAUTHORIZED", "登录已失效，请重新登录");
  const row = {
    userId: request.user.id,
    endpoint: `${request.method} ${request.url.split("?", 1)[0]}`,
    key,
    bodyHash: digestOf(request.body, request.server.settings),
  };
  // A second request with the key waits here until the first has committed or failed.
  const inserted = await tx
    .insert(idempotency)
    .values(row)
    .onConflictDoNothing()
    .returning({ key: idempotency.key });
  const same = and(
    eq(idempotency.userId, row.userId),
    eq(idempotency.endpoint, row.endpoint),
    eq(idempotency.key, key),
  );
  if (inserted.length === 0) {
    const [first] = await tx.select().from(idempotency).where(same);
    if (!first?.bodyHash.equals(row.bodyHash)) {
      throw new Refusal("IDEMPOTENCY_KEY_REUSED", "操作内容已变化，请重新提交");
    }
    return repeated(first.reply as Reply);
  }
  const reply = await run().catch(async (error) => {
    if (error instanceof Refusal && error.keepsChanges) await tx.delete(idempotency).where(same);
    throw error;
  });
  await tx.update(idempotency).set({ reply }).where(same);
  return reply;
}

function keyOf({ body }: FastifyRequest): string | null {
  if (typeof body !== "object" || body === null) return null;
  const { idempotencyKey, clientRequestId } = body as Record<string, unknown>;
  const key = idempotencyKey ?? clientRequestId;
  return typeof key === "string" ? key : null;
}

/** Some replies tell whether they are the first one or its repetition. */
function repeated<Reply>(reply: Reply): Reply {
  const tells = typeof reply === "object" && reply !== null && "replayed" in reply;
  return tells ? { ...reply, replayed: true } : reply;
}

/** With the server's key, because a body may hold what must not be found by trying: passwords, identity numbers. */
function digestOf(body: unknown, settings: Settings): Buffer {
  const { idempotencyKey, clientRequestId, ...rest } = body as Record<string, unknown>;
  return digest(JSON.stringify(rest), settings);
}

/** A transaction that no request opened, such as a deadline's, is tried again like any other. */
export function inTransaction<Result>(db: Database, run: (tx: Tx) => Promise<Result>): Promise<Result> {
  return repeatOnConflict(() => db.transaction(run));
}

/**
 * Two transactions crossed (40001, 40P01), or both inserted what may exist once (23505): nothing was stored,
 * and another try sees what the other one did.
 */
const crossed = new Set<unknown>(["40001", "40P01", "23505"]);

async function repeatOnConflict<Result>(run: () => Promise<Result>, triesLeft = 3): Promise<Result> {
  try {
    return await run();
  } catch (error) {
    const cause = error instanceof Error && error.cause ? error.cause : error;
    const code = (cause as { code?: unknown }).code;
    if (triesLeft > 1 && crossed.has(code)) return repeatOnConflict(run, triesLeft - 1);
    throw error;
  }
}
