import { and, eq, lt, sql } from "drizzle-orm";
import type { FastifyReply, FastifyRequest } from "fastify";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { inTurnIfLong } from "../base/long-texts";
import { Refusal } from "../base/refusal";
import { digestInPieces } from "../base/secrets";
import { type Database, inTransaction, prepared, type Tx } from "../database/connection";
import { idempotency } from "../database/schema";
import { holdAccount } from "./access";
import type { Handler } from "./answer";
import { type AnyAsked, askedOf, type ReplyTo, type SignedInUser } from "./asked";
import { bodyBytes } from "./attempts";
import { checkReplyRoom, countReplyBytes } from "./reply-bytes";

/**
 * The handler of a write: one transaction. A request that repeats the idempotency key of a successful one gets the
 * stored reply and changes nothing.
 */
export function transact<A extends AnyAsked>(run: (tx: Tx, asked: A) => Promise<ReplyTo<A>>): Handler {
  return transactAfter(async () => {}, run);
}

/**
 * A write that needs something slow first, such as a password derived: meanwhile no connection and no lock is
 * held. What `prepare` has read may have changed when `run` begins.
 */
export function transactAfter<A extends AnyAsked, Prepared>(
  prepare: (db: Database, asked: A) => Promise<Prepared>,
  run: (tx: Tx, asked: A, prepared: Prepared) => Promise<ReplyTo<A>>,
): Handler {
  return oneTransaction(prepare, run);
}

/**
 * A write that asks a service outside between two transactions: that may take seconds, which must cost the others no
 * connection. What `begin` has changed stays, whatever fails afterwards. It gives the reply where nobody is to be asked,
 * or else null.
 */
export function transactAround<A extends AnyAsked, Answer>(
  begin: (tx: Tx, asked: A) => Promise<ReplyTo<A> | null>,
  ask: (db: Database, asked: A) => Promise<Answer>,
  finish: (tx: Tx, asked: A, answer: Answer) => Promise<ReplyTo<A>>,
): Handler {
  const [first, second] = [oneTransaction(async () => {}, begin), oneTransaction(ask, finish)];
  return async (request, response) => (await first(request, response)) ?? second(request, response);
}

/** Where `run` gives null, the write goes on in another transaction, and its key stays free for that. */
function oneTransaction<A extends AnyAsked, Prepared>(
  prepare: (db: Database, asked: A) => Promise<Prepared>,
  run: (tx: Tx, asked: A, prepared: Prepared) => Promise<ReplyTo<A> | null>,
): Handler {
  return async (request, response) => {
    const { user, server, routeOptions } = request;
    const { db } = server;
    const asked = askedOf(request) as A;
    const keyed = await keyedWriteOf(request);
    const prepared = await prepare(db, asked);
    const outcome = await inTransaction(db, async (tx) => {
      if (user && routeOptions.config.access !== "anyone") await holdAccount(tx, user);
      const write = () => run(tx, asked, prepared);
      return (keyed && user ? once(tx, keyed, write, response, user) : write()).catch(storedRefusal);
    });
    if (outcome instanceof Refusal) throw outcome;
    return outcome;
  };
}

/** A read, outside any transaction of its own. */
export function read<A extends AnyAsked>(run: (db: Database, asked: A) => Promise<ReplyTo<A>>): Handler {
  return async (request) => {
    return run(request.server.db, askedOf(request) as A);
  };
}

/** A write in several transactions of its own, so that a record which cannot be changed holds up no other. */
export function writeInSteps<A extends AnyAsked>(
  run: (db: Database, asked: A) => Promise<ReplyTo<A>>,
): Handler {
  return async (request) => {
    const { user, server } = request;
    if (user) await inTransaction(server.db, (tx) => holdAccount(tx, user));
    return run(server.db, askedOf(request) as A);
  };
}

/** A refusal with `keepsChanges` is returned instead of thrown, which would roll the transaction back. */
export function storedRefusal(error: unknown): Refusal {
  if (error instanceof Refusal && error.keepsChanges) return error;
  throw error;
}

type KeyedWrite = Pick<typeof idempotency.$inferSelect, "userId" | "endpoint" | "key" | "bodyHash">;

interface BodySchema {
  properties?: object;
  anyOf?: BodySchema[];
}

function hasMember({ properties = {}, anyOf = [] }: BodySchema, name: string): boolean {
  return name in properties || anyOf.some((form) => hasMember(form, name));
}

/** A key counts only where the contract asks for one: other replies may hold tokens, which are never stored. */
async function keyedWriteOf(request: FastifyRequest): Promise<KeyedWrite | null> {
  const { user, method, url, body, server, routeOptions } = request;
  const schema: BodySchema = routeOptions.schema?.body ?? {};
  const keyName = ["idempotencyKey", "clientRequestId"].find((name) => hasMember(schema, name));
  if (!user || !keyName) return null;
  const { [keyName]: key, ...rest } = body as Record<string, unknown>;
  if (typeof key !== "string") return null;
  const endpoint = `${method} ${url.split("?", 1)[0]}`;
  // A keyed hash, because a plain one of a password or identity number could be brute-forced.
  return {
    userId: user.id,
    endpoint,
    key,
    bodyHash: await inTurnIfLong({ length: bodyBytes(request) }, () =>
      digestInPieces(JSON.stringify(rest), server.settings),
    ),
  };
}

async function once<Reply>(
  tx: Tx,
  write: KeyedWrite,
  run: () => Promise<Reply>,
  response: FastifyReply,
  user: SignedInUser,
) {
  // A second request with the key waits here until the first has committed or failed.
  const inserted = await claimKey(tx).execute({ ...write, now: clock.now() });
  if (inserted.length === 0) {
    const [first] = await tx.select().from(idempotency).where(withKey(write));
    if (!first?.bodyHash.equals(write.bodyHash)) {
      throw new Refusal("IDEMPOTENCY_KEY_REUSED", "操作内容已变化，请重新提交");
    }
    return repeated(first.reply as Reply);
  }
  checkReplyRoom(user);
  const freeKey = () => tx.delete(idempotency).where(withKey(write));
  const reply = await run().catch(async (error) => {
    if (error instanceof Refusal && error.keepsChanges) await freeKey();
    throw error;
  });
  if (reply === null) {
    await freeKey();
    return null;
  }
  // As it is sent, without the members that its schema leaves out: `GET /writes/:key` hands it on unchecked.
  const text = String(response.serialize(reply));
  countReplyBytes(user, Buffer.byteLength(text));
  await storeReply(tx).execute({ ...write, reply: text, names: namesIn(text) });
  return reply;
}

/** A dispute shows both sides by name alone, so it is known by its order. */
function namesIn(reply: string) {
  const found = reply.matchAll(/"(?:\w*[pP]ublicId|applicationId)":"([^"]+)"/g);
  return [...new Set(Array.from(found, ([, name = ""]) => name))];
}

function withKey({ userId, endpoint, key }: KeyedWrite | typeof blanks) {
  return and(eq(idempotency.userId, userId), eq(idempotency.endpoint, endpoint), eq(idempotency.key, key));
}

const blanks = {
  userId: sql.placeholder("userId"),
  endpoint: sql.placeholder("endpoint"),
  key: sql.placeholder("key"),
};

const claimKey = prepared((db) =>
  db
    .insert(idempotency)
    .values({
      ...blanks,
      bodyHash: sql.placeholder("bodyHash"),
      names: [],
      createdAt: sql.placeholder("now"),
    })
    .onConflictDoNothing()
    .returning({ key: idempotency.key })
    .prepare("claim_key"),
);

const storeReply = prepared((db) =>
  db
    .update(idempotency)
    .set({ reply: sql`${sql.placeholder("reply")}`, names: sql`${sql.placeholder("names")}` })
    .where(withKey(blanks))
    .prepare("store_reply"),
);

const REMEMBERED_DAYS = 7;

export async function deleteOldReplies(db: Database) {
  const oldest = addHours(clock.now(), -24 * REMEMBERED_DAYS);
  await db.delete(idempotency).where(lt(idempotency.createdAt, oldest));
}

/** Sets the flag by which some replies say that they are a replay. */
function repeated<Reply>(reply: Reply): Reply {
  const mark = ["replayed", "duplicated"].find((name) => reply instanceof Object && name in reply);
  return mark ? { ...reply, [mark]: true } : reply;
}
