import assert from "node:assert";
import { createHash } from "node:crypto";
import { posix } from "node:path";
import { and, eq, inArray, notExists, sql } from "drizzle-orm";
import { UNREADABLE_PICTURE } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { newSecretId } from "../base/ids";
import { PIECE, restIfLong } from "../base/long-texts";
import { invalid } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { files, payoutBindings, users } from "../database/schema";
import type { Handler } from "../http/answer";
import type { AnyAsked, ReplyTo } from "../http/asked";
import { picturePath } from "../http/picture-address";
import { transactAfter } from "../http/transact";
import type { Storage } from "../outside/storage";
import { countStoredBytes } from "./daily-bytes";
import { cleanPicture, inOwnersTurn } from "./picture-content";
import { deleteUnused, releaseFiles } from "./unused-files";

/** Checked and ready to be stored: a picture or video that came inside a request, or a file made for its user. */
export interface Content {
  purpose: "picture" | "chat_media" | "export";
  contentType: string;
  bytes: Buffer;
}

export async function decodeDataUrl(dataUrl: string): Promise<Buffer> {
  const letters = dataUrl.slice(dataUrl.indexOf(",") + 1);
  // Only without line breaks does each piece hold whole groups of four.
  if (letters.length <= PIECE || /\s/.test(letters)) return Buffer.from(letters, "base64");
  const bytes = Buffer.allocUnsafe(Math.ceil(letters.length * 0.75));
  let size = 0;
  for (let at = 0; at < letters.length; at += PIECE) {
    await restIfLong(letters);
    size += bytes.write(letters.slice(at, at + PIECE), size, "base64");
  }
  return bytes.subarray(0, size);
}

/** The pictures of one request, which arrive as data addresses. */
export async function picturesIn(dataUrls: string[], refusal = () => invalid(UNREADABLE_PICTURE)) {
  const contents: Content[] = [];
  for (const dataUrl of dataUrls) {
    const picture = await cleanPicture(await decodeDataUrl(dataUrl));
    if (!picture) throw refusal();
    contents.push({ purpose: "picture", ...picture });
  }
  return contents;
}

/**
 * A write that carries pictures or a video. `mayAsk` refuses whoever may not do it at all, because decoding can take
 * seconds. Then they are checked and stored before the transaction, which is given their ids and calls
 * `keepPictures`. What it has not kept, being refused or a repetition, is deleted again.
 */
export function transactWithPictures<A extends AnyAsked>(
  mayAsk: (db: Database, asked: NoInfer<A>) => Promise<unknown>,
  contentsOf: (body: NoInfer<A>["body"], asked: NoInfer<A>, db: Database) => Promise<Content[]>,
  run: (tx: Tx, asked: A, pictures: Id<"file">[]) => Promise<ReplyTo<A>>,
): Handler {
  return async (request, reply) => {
    const { db, storage } = request.server;
    const ids: Id<"file">[] = [];
    async function receive(_db: Database, asked: A) {
      await mayAsk(db, asked);
      const unpack = () => contentsOf(asked.body, asked, db);
      const contents = await inOwnersTurn(asked.user.id, unpack, asked.isAwaited);
      // A copy of the user's own data is not sent by the user, and has its own daily limit.
      const sizes = contents.filter(({ purpose }) => purpose !== "export").map(({ bytes }) => bytes.length);
      await countStoredBytes(db, asked, sizes);
      for (const content of contents) ids.push(await storeContent(db, storage, asked.user.id, content));
      return ids;
    }
    try {
      return await transactAfter(receive, run)(request, reply);
    } finally {
      // A failure here does not change the outcome: the sweep deletes what is left.
      if (ids.length > 0)
        await deleteUnused(db, storage, inArray(files.id, ids)).catch((error) => request.log.warn(error));
    }
  };
}

/** Stores bytes under an id that is itself the permission to see them. Until they are kept, they count as unused. */
export async function storeContent(
  db: Database | Tx,
  storage: Storage,
  ownerId: Id<"user">,
  content: Content,
) {
  const { bytes, ...kind } = content;
  const id = newSecretId<"file">();
  // The row first: bytes without one would never be found again.
  await db.insert(files).values({
    ...kind,
    id,
    ownerId,
    sizeBytes: bytes.length,
    sha256: createHash("sha256").update(bytes).digest(),
    storageKey: id,
    uploadStatus: "uploaded",
  });
  await storage.write(id, bytes);
  return id;
}

/** Whether pictures that have just arrived show what a record holds already. */
export async function areSamePictures(tx: Tx, keptPaths: string[], arrived: Id<"file">[]): Promise<boolean> {
  const digestsOf = async (ids: string[]) => {
    const rows = await tx.select({ sha256: files.sha256 }).from(files).where(sql`${files.id} IN ${ids}`);
    return rows
      .map(({ sha256 }) => sha256.toString("hex"))
      .sort()
      .join();
  };
  return (await digestsOf(keptPaths.map((path) => posix.basename(path)))) === (await digestsOf(arrived));
}

/** Marks stored pictures as used, and gives the paths by which records name them. */
export async function keepPictures(tx: Tx, ids: Id<"file">[], holder?: Id<"user">): Promise<string[]> {
  if (ids.length === 0) return [];
  const kept = await tx
    .update(files)
    .set({ scanStatus: "clean", usedBy: holder ?? files.id })
    .where(and(inArray(files.id, ids), eq(files.scanStatus, "pending")));
  assert(kept.rowCount === ids.length, "a picture was deleted or kept before");
  return ids.map(picturePath);
}

/** Call it with the user locked, after the profile or a payout account has got another picture. */
export async function releaseReplacedAvatars(tx: Tx, userId: Id<"user">) {
  const showing = (table: typeof users | typeof payoutBindings) =>
    tx.select({ id: table.id }).from(table).where(eq(table.avatarId, files.id));
  const isAvatar = and(eq(files.ownerId, userId), eq(files.usedBy, userId));
  await releaseFiles(tx, and(isAvatar, notExists(showing(users)), notExists(showing(payoutBindings))));
}
