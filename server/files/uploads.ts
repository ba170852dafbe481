import { createHash, randomBytes } from "node:crypto";
import { and, eq, inArray, isNull, lt, ne, or } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { AnnounceUpload, ConfirmUpload, UploadContent } from "../../contract/files";
import { addHours, addMinutes } from "../../rules/deadlines";
import { tokenHash } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { clock } from "../clock";
import type { Database, Tx } from "../database/connection";
import { downloadTokens, files } from "../database/schema";
import { newId } from "../ids";
import { conflict, invalid, notFound } from "../refusal";
import { transact } from "../transact";
import { pictureType } from "./picture-check";
import { decodeDataUrl } from "./pictures";
import type { Storage } from "./storage";

/** Pictures that the server keeps as files: announced, sent, then checked. Records name them by their id. */
export const uploadRoutes: Routes = async (app) => {
  answer(app, AnnounceUpload, transact(announceUpload));
  answer(app, UploadContent, transact(receiveContent), { bodyLimit: CONTENT_BODY_BYTES });
  answer(app, ConfirmUpload, transact(confirmUpload));
};

/** The greatest picture in base64, with its line breaks */
const CONTENT_BODY_BYTES = 12_000_000;
const UPLOAD_TOKEN_MINUTES = 15;
const UNCONFIRMED_HOURS = 24;
const UNUSED_HOURS = 7 * 24;

async function announceUpload(tx: Tx, { user, body }: Asked<typeof AnnounceUpload>) {
  const id = newId<"file">();
  const uploadToken = randomBytes(32).toString("base64url");
  await tx.insert(files).values({
    id,
    ownerId: user.id,
    purpose: body.purpose,
    contentType: body.contentType,
    sizeBytes: body.sizeBytes,
    sha256: Buffer.from(body.sha256, "hex"),
    storageKey: id,
    uploadTokenHash: tokenHash(uploadToken),
  });
  return { fileId: id, upload: { uploadToken } };
}

async function receiveContent(tx: Tx, { user, params, body, storage }: Asked<typeof UploadContent>) {
  const file = await lockOwnFile(tx, user.id, params.fileId);
  const isAllowed =
    file.uploadTokenHash?.equals(tokenHash(body.uploadToken)) &&
    clock.now() < addMinutes(file.createdAt, UPLOAD_TOKEN_MINUTES);
  if (!isAllowed) throw conflict("上传凭证已失效，请重新选择图片");

  const bytes = decodeDataUrl(body.dataUrl);
  const isAnnounced =
    body.dataUrl.startsWith(`data:${file.contentType};`) &&
    bytes.length === file.sizeBytes &&
    createHash("sha256").update(bytes).digest().equals(file.sha256);
  if (!isAnnounced) throw invalid("图片内容不完整，请重新上传");

  await storage.write(file.storageKey, bytes);
  await tx.update(files).set({ uploadStatus: "uploaded" }).where(eq(files.id, file.id));
  return {};
}

async function confirmUpload(tx: Tx, { user, params, body, storage }: Asked<typeof ConfirmUpload>) {
  const file = await lockOwnFile(tx, user.id, params.fileId);
  if (file.uploadStatus !== "uploaded") throw conflict("图片尚未上传完成");
  if (body.sizeBytes !== file.sizeBytes || body.sha256 !== file.sha256.toString("hex")) {
    throw invalid("图片内容不完整，请重新上传");
  }
  let { scanStatus } = file;
  if (scanStatus === "pending") {
    const isClean = pictureType(await storage.read(file.storageKey)) === file.contentType;
    scanStatus = isClean ? "clean" : "rejected";
    await tx.update(files).set({ scanStatus }).where(eq(files.id, file.id));
  }
  return { file: { id: file.id, uploadStatus: file.uploadStatus, scanStatus } };
}

async function lockOwnFile(tx: Tx, ownerId: Id<"user">, id: Id<"file">) {
  const [file] = await tx
    .select()
    .from(files)
    .where(and(eq(files.id, id), eq(files.ownerId, ownerId)))
    .for("update");
  if (!file) throw notFound("图片不存在，请重新上传");
  return file;
}

/**
 * Lets a record hold the pictures that its user has uploaded for it, and refuses others: each proves one thing only.
 * What the record holds already may be named again.
 */
export async function takeFiles(
  tx: Tx,
  ids: Id<"file">[],
  {
    ownerId,
    purpose,
    usedBy,
  }: Pick<typeof files.$inferInsert, "ownerId" | "purpose"> & { usedBy: Id<string> },
  refusal: string,
) {
  const taken = await tx
    .update(files)
    .set({ usedBy })
    .where(
      and(
        inArray(files.id, ids),
        eq(files.ownerId, ownerId),
        eq(files.purpose, purpose),
        eq(files.scanStatus, "clean"),
        or(isNull(files.usedBy), eq(files.usedBy, usedBy)),
      ),
    );
  if (taken.rowCount !== ids.length) throw invalid(refusal);
}

/** Deletes what was uploaded for nothing, and download permissions that have ended. */
export function deleteUnusedFiles(storage: Storage) {
  return async function unusedFiles(db: Database) {
    const now = clock.now();
    await db.delete(downloadTokens).where(lt(downloadTokens.expiresAt, now));
    await db.transaction(async (tx) => {
      const unused = await tx
        .select({ id: files.id, storageKey: files.storageKey })
        .from(files)
        .where(
          and(
            isNull(files.usedBy),
            or(
              and(ne(files.scanStatus, "clean"), lt(files.createdAt, addHours(now, -UNCONFIRMED_HOURS))),
              lt(files.createdAt, addHours(now, -UNUSED_HOURS)),
            ),
          ),
        )
        .limit(200)
        .for("update", { skipLocked: true });
      if (unused.length === 0) return;
      const ids = unused.map(({ id }) => id);
      await tx.delete(downloadTokens).where(inArray(downloadTokens.fileId, ids));
      await tx.delete(files).where(inArray(files.id, ids));
      // Before the rows are gone for good: a file that outlives its row would never be found again.
      await Promise.all(unused.map(({ storageKey }) => storage.remove(storageKey)));
    });
  };
}
