/*
 * Describes the upload of a picture in three calls, and two ways to read one. Announcing states
 * type, size and hash and yields a file id and an upload token. The content is then sent under
 * that id with the token, and confirming repeats hash and size and answers with the file's states.
 */
import { type Static, Type } from "typebox";
import { PICTURE_BYTES, PICTURE_TOO_LARGE } from "./choices";
import { idOf } from "./common";
import type { Endpoint } from "./endpoint";

/**
 * `UploadContent` spells out the same four formats in its `dataUrl` pattern, so a format added
 * here must be added there too.
 */
export const PictureType = Type.Enum(["image/jpeg", "image/png", "image/webp", "image/gif"], {
  message: "请选择 JPG、PNG、WebP 或 GIF 图片",
  code: "FILE_TYPE_INVALID",
});
export type PictureType = Static<typeof PictureType>;

export const FilePurpose = Type.Enum(["task_proof", "report_evidence", "support_attachment"]);
export type FilePurpose = Static<typeof FilePurpose>;

const ManagedFile = Type.Object({
  id: idOf<"file">(),
  uploadStatus: Type.Enum(["waiting", "uploaded"]),
  scanStatus: Type.Enum(["pending", "clean", "rejected"]),
});

/**
 * Shared by announcing and confirming, so that both accept the same range, 1 to `PICTURE_BYTES`.
 */
const SizeBytes = Type.Integer({
  minimum: 1,
  maximum: PICTURE_BYTES,
  message: PICTURE_TOO_LARGE,
  code: "FILE_TOO_LARGE",
});
/**
 * 32 bytes at two hex digits each make 64. Capital letters do not match, so write the digest in
 * small ones.
 */
const Sha256 = Type.String({ pattern: "^[0-9a-f]{64}$" });
/**
 * The member must be named like the `:fileId` in the routes, which is why `pathId`, whose member
 * is `id`, does not fit.
 */
const fileId = Type.Object({ fileId: idOf<"file">() });

export const AnnounceUpload = {
  route: "POST /files/sts-credentials",
  body: Type.Object({
    purpose: FilePurpose,
    originalName: Type.String({ maxLength: 300 }),
    contentType: PictureType,
    sizeBytes: SizeBytes,
    sha256: Sha256,
  }),
  reply: Type.Object({
    fileId: idOf<"file">(),
    upload: Type.Object({ uploadToken: Type.String() }),
  }),
} satisfies Endpoint;

export const UploadContent = {
  route: "PUT /files/:fileId/content",
  params: fileId,
  body: Type.Object({
    uploadToken: Type.String({ maxLength: 2000 }),
    dataUrl: Type.String({
      pattern: "^data:image/(jpeg|png|webp|gif);base64,",
    }),
  }),
} satisfies Endpoint;

export const ConfirmUpload = {
  route: "POST /files/:fileId/confirm",
  params: fileId,
  body: Type.Object({ sha256: Sha256, sizeBytes: SizeBytes }),
  reply: Type.Object({ file: ManagedFile }),
} satisfies Endpoint;

/** Asks for a picture as small as a list shows it. */
const SmallSize = Type.Enum(["avatar", "tile"]);
export type SmallSize = Static<typeof SmallSize>;
const inSize = Type.Object({ size: Type.Optional(SmallSize) });

/** Answers with the file's bytes, as `ReadPicture` does. */
export const DownloadFile = {
  route: "GET /files/downloads/:token",
  params: Type.Object({ token: Type.String() }),
  querystring: inSize,
} satisfies Endpoint;

/**
 * Goes by the file's id, where `DownloadFile` goes by a token.
 */
export const ReadPicture = {
  route: "GET /files/pictures/:pictureId",
  params: Type.Object({ pictureId: idOf<"file">() }),
  querystring: inSize,
} satisfies Endpoint;
