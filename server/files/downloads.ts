import { randomBytes } from "node:crypto";
import { and, eq, getTableColumns, gt, inArray, isNull, ne, notLike, or, sql } from "drizzle-orm";
import type { FastifyReply } from "fastify";
import type { Id } from "../../contract/common";
import { DownloadFile, ReadPicture, type SmallSize } from "../../contract/files";
import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { isId } from "../base/ids";
import { notFound, Refusal } from "../base/refusal";
import { digest, type Keys } from "../base/secrets";
import type { Database, Tx } from "../database/connection";
import { downloadTokens, files, users } from "../database/schema";
import { anyone, tokenHash } from "../http/access";
import { answer, type RequestFor, type Routes } from "../http/answer";
import { downloadPath } from "../http/picture-address";
import type { Piece } from "../outside/storage";
import { smallPicture } from "./picture-content";

/** An <img> sends no token, so both addresses are unguessable and are themselves the permission. */
export const downloadRoutes: Routes = async (app) => {
  // Not rate-limited: one screen of pictures would use up a network address's limit.
  const config = { ...anyone.config, rateLimit: false as const };
  // Without HEAD: only who gets the bytes may use up a download.
  answer(app, DownloadFile, download, { exposeHeadRoute: false, config });
  answer(app, ReadPicture, sendPicture, { config });
};

const HOUR_MS = 3_600_000;

/** Of what somebody reads and decides on, on a page that may stand open all day. */
export const WORKDAY_HOURS = 12;

/**
 * Download links for all files of one reply, good for so many hours and until the clock hour after them ends. Gives a
 * function from a file to its path, which replies make absolute. Within a clock hour they are the same again, so that
 * asking once more stores nothing, and the app need not load a picture anew.
 */
export async function createDownloadLinks(
  db: Database | Tx,
  fileIds: Id<"file">[],
  keys: Keys,
  hours = 1,
): Promise<(fileId: Id<"file">) => string> {
  const end = Math.floor(clock.now().getTime() / HOUR_MS) + hours + 1;
  const tokenOf = (fileId: Id<"file">) => digest(`download ${fileId} ${end}`, keys).toString("base64url");
  // In one order, because two replies that name the same files wait for each other's rows.
  const rows = [...new Set(fileIds)].sort().map((fileId) => ({
    tokenHash: tokenHash(tokenOf(fileId)),
    fileId,
    expiresAt: new Date(end * HOUR_MS),
  }));
  if (rows.length > 0) await db.insert(downloadTokens).values(rows).onConflictDoNothing();
  return (fileId) => downloadPath(tokenOf(fileId));
}

/** A link of its own to one file, which goes with its last download, or when its time is over. */
export async function createLimitedLink(
  db: Database | Tx,
  fileId: Id<"file">,
  { seconds, downloads }: { seconds: number; downloads: number },
) {
  const token = randomBytes(32).toString("base64url");
  const limits = { expiresAt: addMinutes(clock.now(), seconds / 60), downloadsLeft: downloads };
  await db.insert(downloadTokens).values({ tokenHash: tokenHash(token), fileId, ...limits });
  return downloadPath(token);
}

async function download(request: RequestFor<typeof DownloadFile>, reply: FastifyReply) {
  // Of two requests at once the second waits here, and then finds the download used up.
  const [file] = await request.server.db
    .update(downloadTokens)
    .set({ downloadsLeft: sql`${downloadTokens.downloadsLeft} - 1` })
    .from(files)
    .where(
      and(
        eq(files.id, downloadTokens.fileId),
        eq(downloadTokens.tokenHash, tokenHash(request.params.token)),
        gt(downloadTokens.expiresAt, clock.now()),
        or(isNull(downloadTokens.downloadsLeft), gt(downloadTokens.downloadsLeft, 0)),
      ),
    )
    .returning({ storageKey: files.storageKey, contentType: files.contentType, ownerId: files.ownerId });
  if (!file) throw new Refusal("GONE", "下载链接已失效，请重新获取");
  return sendFile(reply, file, { ...request.query, caching: "private, no-store" });
}

async function sendPicture(
  { server, params, query, headers }: RequestFor<typeof ReadPicture>,
  reply: FastifyReply,
) {
  if (!isId(params.pictureId)) throw notFound("图片不存在");
  const [file] = await server.db
    .select(getTableColumns(files))
    .from(files)
    .innerJoin(users, eq(users.id, files.ownerId))
    .where(
      and(
        eq(files.id, params.pictureId),
        inArray(files.purpose, ["picture", "chat_media"]),
        // Else a banned user's films would go on being shown to whoever has their address.
        or(ne(users.status, "disabled"), notLike(files.contentType, "video/%")),
      ),
    );
  if (!file) throw notFound("图片不存在");
  // Phones play a video only from a server that supports range requests.
  reply.header("Accept-Ranges", "bytes");
  return sendFile(reply, file, {
    ...query,
    range: headers.range,
    // For the reader alone: among them are evidence, chats, and codes that only members may scan.
    caching: "private, max-age=31536000, immutable",
  });
}

/** Streams a file: a slow reader holds no more of it in memory than is on its way. */
export async function sendFile(
  reply: FastifyReply,
  file: Pick<typeof files.$inferSelect, "storageKey" | "contentType" | "ownerId">,
  { size, range, caching }: { size?: SmallSize; range?: string | undefined; caching: string },
) {
  const { storage } = reply.server;
  const { storageKey, contentType } = file;
  const key = size && contentType.startsWith("image/") ? await smallPicture(storage, file, size) : storageKey;
  const length = await storage.size(key);
  if (length === null) throw notFound("文件不存在");
  const piece = pieceOf(range, length);
  if (piece) reply.status(206).header("Content-Range", `bytes ${piece.join("-")}/${length}`);
  return reply
    .type(contentType)
    .headers({
      "Content-Length": piece ? piece[1] - piece[0] + 1 : length,
      "Cache-Control": caching,
      // Users sent these bytes: a browser may show them, but never run or guess anything in them.
      "Content-Security-Policy": "default-src 'none'; sandbox",
    })
    .send(storage.stream(key, piece));
}

/** "bytes=0-1023" → [0, 1023]; undefined means the whole file, which may always be sent instead. */
function pieceOf(range: string | undefined, length: number): Piece | undefined {
  const [, from = "", to = ""] = /^bytes=(\d*)-(\d*)$/.exec(range ?? "") ?? [];
  if (!from && !to) return undefined;
  const start = from ? Number(from) : Math.max(0, length - Number(to));
  const end = from && to ? Math.min(Number(to), length - 1) : length - 1;
  return start <= end ? [start, end] : undefined;
}
