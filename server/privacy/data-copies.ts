/*
 * Makes a copy of a user's data as compressed, encrypted JSON and later streams it back to its
 * owner. The text is packed first, outside the transaction that records it. That transaction then
 * ties the stored file to the user in a row with an expiry time. Reading goes the other way: find
 * the row and its storage key, decrypt, decompress and wrap the text in the reply. The expiry
 * decides what can be listed or read, while the daily limit counts rows by the time they were
 * created.
 */
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { createGunzip, createGzip } from "node:zlib";
import { and, desc, eq, gt, gte } from "drizzle-orm";
import type { FastifyReply } from "fastify";
import type { Id } from "../../contract/common";
import { CreateDataCopy, type DataCopy, ReadDataCopy } from "../../contract/privacy";
import { startOfChinaDay } from "../../rules/china-time";
import { addHours, DATA_COPY_HOURS } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { notFound, rateLimited } from "../base/refusal";
import { decryptBytes, encrypt } from "../base/secrets";
import { turns } from "../base/turns";
import { type Database, only, type Tx } from "../database/connection";
import { dataExports, files } from "../database/schema";
import { type Content, keepPictures, transactWithPictures } from "../files/pictures";
import { answer, type RequestFor, type Routes } from "../http/answer";
import { type Asked, askedOf } from "../http/asked";
import { endOfToday, thirtyAMinute } from "../http/attempts";
import { lockUser } from "../records/users";
import { contentOfCopy } from "./copy-content";
import { jsonOf } from "./copy-text";

export const dataCopyRoutes: Routes = async (app) => {
  answer(app, CreateDataCopy, transactWithPictures(anybody, packCopy, recordCopy), thirtyAMinute);
  answer(app, ReadDataCopy, sendCopy, thirtyAMinute);
};

const anybody = async () => {};
const MOST_A_DAY = 3;

const inTurn = turns(2, "生成副本的人较多，请稍后重试");

const copiesOf = (userId: Id<"user">) => and(eq(dataExports.userId, userId), eq(dataExports.type, "account"));
const keptFor = (userId: Id<"user">) => and(copiesOf(userId), gt(dataExports.expiresAt, clock.now()));

/**
 * Asked twice for each copy: before packing, to spare the work, and again under the user's lock,
 * where the answer decides. The day begins at midnight in China, whatever the time zone of the
 * server.
 */
async function hasCopiesLeft(db: Database | Tx, userId: Id<"user">) {
  const isOfToday = gte(dataExports.createdAt, startOfChinaDay(clock.now()));
  return (await db.$count(dataExports, and(copiesOf(userId), isOfToday))) < MOST_A_DAY;
}

/**
 * Only the compressed text is ever in memory as a whole. Beyond the day's limit it makes nothing and leaves the
 * refusal to `recordCopy`, because a repeated request still gets its first reply.
 */
async function packCopy(
  _body: unknown,
  { user, settings }: Asked<typeof CreateDataCopy>,
  db: Database,
): Promise<Content[]> {
  if (!(await hasCopiesLeft(db, user.id))) return [];
  // The lists are read through a database cursor, which lives only as long as its transaction. The
  // text must therefore be consumed to its end in here. An error in any stage of the pipeline
  // rejects it and ends the transaction.
  const pack = async (tx: Tx) =>
    pipeline(jsonOf(tx, await contentOfCopy(tx, user.id, settings)), createGzip(), (packed) =>
      buffer(packed),
    );
  // All lists as they were in one moment, so that the ledger adds up to the wallet. Nothing is locked.
  const packed = await inTurn(() =>
    db.transaction(pack, { isolationLevel: "repeatable read", accessMode: "read only" }),
  );
  // Compression has to come before encryption, because encrypted bytes hardly shrink.
  return [{ purpose: "export", contentType: "application/octet-stream", bytes: encrypt(packed, settings) }];
}

/**
 * Takes the id of the file that `packCopy` supplied. No id means that the limit was reached before
 * packing.
 */
async function recordCopy(tx: Tx, { user }: Asked<typeof CreateDataCopy>, [fileId]: Id<"file">[]) {
  // Without the lock, requests sent at once could each count two copies and all add a third.
  await lockUser(tx, user.id);
  if (!fileId || !(await hasCopiesLeft(tx, user.id))) {
    // Rounded up, so that 0.2 seconds before the end of the day still gives a wait of 1 second and
    // not 0.
    const seconds = Math.ceil((endOfToday().getTime() - clock.now().getTime()) / 1000);
    throw rateLimited("今日生成次数已用完，请明天再试", seconds);
  }
  await keepPictures(tx, [fileId]);
  const id = newId<"export">();
  const expiresAt = addHours(clock.now(), DATA_COPY_HOURS);
  const made = tx
    .insert(dataExports)
    .values({ id, type: "account", userId: user.id, fileId, fileName: `korvel-data-${id}.json`, expiresAt })
    .returning();
  return { export: copyReply(await only(made)) };
}

export async function keptCopies(db: Database, userId: Id<"user">) {
  return (await db.select().from(dataExports).where(keptFor(userId)).orderBy(desc(dataExports.id))).map(
    copyReply,
  );
}

/**
 * The status is fixed because a row is inserted only once its text has been packed.
 */
function copyReply({ id, createdAt, expiresAt }: typeof dataExports.$inferSelect): DataCopy {
  const times = { requestedAt: createdAt.toISOString(), expiresAt: expiresAt.toISOString() };
  return { id, format: "json", status: "ready", ...times };
}

/** Sends the stored text while it is decompressed: parsing it would block all other requests. */
async function sendCopy(request: RequestFor<typeof ReadDataCopy>, reply: FastifyReply) {
  const { db, storage, settings } = request.server;
  // A copy that is unknown, expired or somebody else's gives no row in each case, so the reply
  // does not tell them apart.
  const [found] = await db
    .select({ copy: dataExports, storageKey: files.storageKey })
    .from(dataExports)
    .innerJoin(files, eq(files.id, dataExports.fileId))
    .where(and(eq(dataExports.id, request.params.id), keptFor(askedOf(request).user.id)));
  if (!found) throw notFound("数据副本不存在或已过期");
  const packed = decryptBytes(await buffer(storage.stream(found.storageKey)), settings);
  async function* text(copy: DataCopy) {
    yield `{"export":${JSON.stringify(copy)},"data":`;
    yield* createGunzip().end(packed);
    yield "}";
  }
  // The generator yields strings and buffers in turn. Outside object mode the stream treats both
  // as plain bytes.
  return reply
    .type("application/json; charset=utf-8")
    .header("Cache-Control", "private, no-store")
    .send(Readable.from(text(copyReply(found.copy)), { objectMode: false }));
}
