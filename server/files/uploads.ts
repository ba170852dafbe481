/*
 * Takes a picture in three requests whose shared state is one row of files. Announcing stores the
 * promised type, size and hash; sending compares the bytes with them, cleans the picture and
 * writes it to storage; confirming turns "pending" into "clean" or reports the rejection. The slow
 * work of sending is done in receiveContent, and noteArrival then records its result in a
 * transaction. Only a clean file can afterwards be bound to a record by takeFiles.
 */
import { createHash, randomBytes } from "node:crypto";
import { and, eq, inArray, isNull, or } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { AnnounceUpload, ConfirmUpload, UploadContent } from "../../contract/files";
import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { conflict, invalid, notFound } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { files } from "../database/schema";
import { tokenHash } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { largeBodies } from "../http/large-bodies";
import { transact, transactAfter } from "../http/transact";
import { countStoredBytes } from "./daily-bytes";
import { cleanPicture, inOwnersTurn, pictureType } from "./picture-content";
import { decodeDataUrl } from "./pictures";

/** Pictures that the server keeps as files: announced, sent, then checked. Records name them by their id. */
export const uploadRoutes: Routes = async (app) => {
  answer(app, AnnounceUpload, transact(announceUpload));
  answer(
    app,
    UploadContent,
    transactAfter(receiveContent, noteArrival),
    largeBodies(CONTENT_BODY_BYTES, isOwn),
  );
  answer(app, ConfirmUpload, transact(confirmUpload));
};

/** The greatest picture in base64, with its line breaks */
const CONTENT_BODY_BYTES = 12_000_000;
/**
 * Counted from the creation of the row. Sending again does not extend it.
 */
const UPLOAD_TOKEN_MINUTES = 15;

/**
 * Refuses by throwing: findOwnFile either returns the row or raises "not found".
 */
const isOwn = (db: Database, { user, params }: Asked<typeof UploadContent>) =>
  findOwnFile(db, user.id, params.fileId);

/**
 * The row keeps only a hash of the token, so this reply is the one place where the token itself
 * can be had. Size and hash are claims of the sender until receiveContent has compared them.
 */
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

/** Only what has been cleaned reaches the disk. The verdict is told when the upload is confirmed. */
async function receiveContent(db: Database, asked: Asked<typeof UploadContent>) {
  const { user, params, body, storage } = asked;
  const file = await findOwnFile(db, user.id, params.fileId);
  // A row without a token hash yields undefined here, which refuses just as a wrong token does.
  const isAllowed =
    file.uploadTokenHash?.equals(tokenHash(body.uploadToken)) &&
    clock.now() < addMinutes(file.createdAt, UPLOAD_TOKEN_MINUTES);
  if (!isAllowed) throw conflict("上传凭证已失效，请重新选择图片");

  const bytes = await decodeDataUrl(body.dataUrl);
  // This compares the bytes as they were sent. Cleaning may change length and hash, but the row
  // keeps the announced values, and confirmUpload compares with those.
  const isAnnounced =
    body.dataUrl.startsWith(`data:${file.contentType};`) &&
    bytes.length === file.sizeBytes &&
    createHash("sha256").update(bytes).digest().equals(file.sha256);
  if (!isAnnounced) throw invalid("图片内容不完整，请重新上传");

  // Returned, not thrown: a refusal would keep noteArrival from running, and the rejection would
  // not be recorded.
  if (pictureType(bytes) !== file.contentType) return { isPicture: false };
  const picture = await inOwnersTurn(user.id, () => cleanPicture(bytes), asked.isAwaited);
  if (!picture) return { isPicture: false };
  // Counted after cleaning, with the size that is really stored, and before writing, so a refusal
  // leaves no new bytes on the disk.
  await countStoredBytes(db, asked, [picture.bytes.length]);
  await storage.write(file.storageKey, picture.bytes);
  return { isPicture: true };
}

async function noteArrival(
  tx: Tx,
  { params }: Asked<typeof UploadContent>,
  { isPicture }: { isPicture: boolean },
) {
  // For a picture, spreading false adds no field, and scanStatus stays as it was.
  await tx
    .update(files)
    .set({ uploadStatus: "uploaded", ...(!isPicture && { scanStatus: "rejected" }) })
    .where(eq(files.id, params.fileId));
  return {};
}

async function confirmUpload(tx: Tx, { user, params, body }: Asked<typeof ConfirmUpload>) {
  const file = await findOwnFile(tx, user.id, params.fileId);
  if (file.uploadStatus !== "uploaded") throw conflict("图片尚未上传完成");
  if (body.sizeBytes !== file.sizeBytes || body.sha256 !== file.sha256.toString("hex")) {
    throw invalid("图片内容不完整，请重新上传");
  }
  // The condition on "pending" keeps a rejected file rejected and makes a repeated confirmation
  // harmless.
  await tx
    .update(files)
    .set({ scanStatus: "clean" })
    .where(and(eq(files.id, file.id), eq(files.scanStatus, "pending")));
  const scanStatus = file.scanStatus === "pending" ? "clean" : file.scanStatus;
  return { file: { id: file.id, uploadStatus: file.uploadStatus, scanStatus } };
}

async function findOwnFile(db: Database | Tx, ownerId: Id<"user">, id: Id<"file">) {
  // A file of somebody else gets the same answer as one that does not exist.
  const [file] = await db
    .select()
    .from(files)
    .where(and(eq(files.id, id), eq(files.ownerId, ownerId)));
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
  // Checking and taking are one statement, so no other record can take a file in between.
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
  // One unfit file refuses them all: of three ids with one rejected, two rows change, and the
  // error has to undo those in the caller's transaction. An id named twice matches one row and is
  // refused too.
  if (taken.rowCount !== ids.length) throw invalid(refusal);
}
