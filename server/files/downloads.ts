import assert from "node:assert";
import { randomBytes } from "node:crypto";
import { and, eq, gt, inArray, isNull, or, sql } from "drizzle-orm";
import type { FastifyReply, FastifyRequest } from "fastify";
import type { Id } from "../../contract/common";
import { DownloadFile, ReadPicture } from "../../contract/files";
import { addMinutes } from "../../rules/deadlines";
import { anyone, tokenHash } from "../access";
import { answer, type Routes } from "../answer";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { downloadTokens, files } from "../database/schema";
import { notFound, Refusal } from "../refusal";
import { downloadPath } from "./picture-address";
import type { Piece } from "./storage";

/** Picture elements send no headers, so both addresses are the permission themselves. */
export const downloadRoutes: Routes = async (app) => {
  // Without HEAD: only who gets the bytes may use up a download.
  answer(app, DownloadFile, download, { exposeHeadRoute: false, ...anyone });
  // A screen full of pictures must not use up what a network address may ask.
  const config = { ...anyone.config, rateLimit: false as const };
  answer(app, ReadPicture, sendPicture, { config });
};

interface Permission {
  seconds: number;
  /** null: any number until the time is over */
  downloads: number | null;
}

const FOR_AN_HOUR: Permission = { seconds: 3600, downloads: null };

/**
 * Lets whoever knows their addresses read files for a while: all of one reply at once. Gives the way from a file
 * to its path; replies make it absolute.
 */
export async function createDownloadLinks(
  db: Database | Tx,
  fileIds: Id<"file">[],
  { seconds, downloads }: Permission = FOR_AN_HOUR,
): Promise<(fileId: Id<"file">) => string> {
  const tokens = new Map(fileIds.map((fileId) => [fileId, randomBytes(32).toString("base64url")]));
  const limits = { expiresAt: addMinutes(clock.now(), seconds / 60), downloadsLeft: downloads };
  const rows = [...tokens].map(([fileId, token]) => ({ tokenHash: tokenHash(token), fileId, ...limits }));
  if (rows.length > 0) await db.insert(downloadTokens).values(rows);
  return (fileId) => {
    const token = tokens.get(fileId);
    assert(token, "no link was asked for this file");
    return downloadPath(token);
  };
}

export async function createDownloadLink(tx: Tx, fileId: Id<"file">, permission: Permission) {
  return (await createDownloadLinks(tx, [fileId], permission))(fileId);
}

async function download(request: FastifyRequest, reply: FastifyReply) {
  const { db, storage } = request.server;
  const { token } = request.params as { token: string };
  const { file, bytes } = await db.transaction(async (tx) => {
    // Of two requests at once the second waits here, and then finds the download used up.
    const [used] = await tx
      .update(downloadTokens)
      .set({ downloadsLeft: sql`${downloadTokens.downloadsLeft} - 1` })
      .where(
        and(
          eq(downloadTokens.tokenHash, tokenHash(token)),
          gt(downloadTokens.expiresAt, clock.now()),
          or(isNull(downloadTokens.downloadsLeft), gt(downloadTokens.downloadsLeft, 0)),
        ),
      )
      .returning({ fileId: downloadTokens.fileId });
    const [file] = used ? await tx.select().from(files).where(eq(files.id, used.fileId)) : [];
    if (!file) throw new Refusal("GONE", "下载链接已失效，请重新获取");
    return { file, bytes: await storage.read(file.storageKey) };
  });
  return asFile(reply, file.contentType).header("Cache-Control", "private, no-store").send(bytes);
}

async function sendPicture(request: FastifyRequest, reply: FastifyReply) {
  const { db, storage } = request.server;
  const { pictureId } = request.params as { pictureId: Id<"file"> };
  const [file] = await db
    .select()
    .from(files)
    .where(and(eq(files.id, pictureId), inArray(files.purpose, ["picture", "chat_media"])));
  if (!file) throw notFound("图片不存在");
  // Phones play a video only from a server that sends it in pieces.
  const piece = pieceOf(request.headers.range, file.sizeBytes);
  const bytes = await storage.read(file.storageKey, piece);
  asFile(reply, file.contentType)
    .header("Cache-Control", "public, max-age=31536000, immutable")
    .header("Accept-Ranges", "bytes");
  if (piece) reply.status(206).header("Content-Range", `bytes ${piece.join("-")}/${file.sizeBytes}`);
  return reply.send(bytes);
}

/** Users sent these bytes: a browser may show them, but never run or guess anything in them. */
function asFile(reply: FastifyReply, contentType: string) {
  return reply.type(contentType).header("Content-Security-Policy", "default-src 'none'; sandbox");
}

/** "bytes=0-1023" → [0, 1023]; undefined means the whole file, which may always be sent instead. */
function pieceOf(range: string | undefined, length: number): Piece | undefined {
  const [, from = "", to = ""] = /^bytes=(\d*)-(\d*)$/.exec(range ?? "") ?? [];
  if (!from && !to) return undefined;
  const start = from ? Number(from) : Math.max(0, length - Number(to));
  const end = from && to ? Math.min(Number(to), length - 1) : length - 1;
  return start <= end ? [start, end] : undefined;
}
