import { createHash } from "node:crypto";
import type { Id } from "../../contract/common";
import type { Tx } from "../database/connection";
import { files } from "../database/schema";
import { newSecretId } from "../ids";
import { invalid } from "../refusal";
import { picturePath } from "./picture-address";
import { pictureType } from "./picture-check";
import type { Storage } from "./storage";

export function decodeDataUrl(dataUrl: string): Buffer {
  return Buffer.from(dataUrl.slice(dataUrl.indexOf(",") + 1), "base64");
}

/** Keeps a picture that came inside a request, and gives the path by which records name it. */
export async function storePicture(
  tx: Tx,
  storage: Storage,
  ownerId: Id<"user">,
  bytes: Buffer,
): Promise<string> {
  const contentType = pictureType(bytes);
  if (!contentType) throw invalid("图片无法识别，请重新选择");
  return picturePath(await storeFile(tx, storage, { ownerId, purpose: "picture", contentType, bytes }));
}

interface NewFile {
  ownerId: Id<"user">;
  purpose: "picture" | "chat_media";
  contentType: string;
  bytes: Buffer;
}

/** Keeps bytes that came inside a request, under an id that is itself the permission to see them. */
export async function storeFile(tx: Tx, storage: Storage, { bytes, ...values }: NewFile) {
  const id = newSecretId<"file">();
  await storage.write(id, bytes);
  await tx.insert(files).values({
    ...values,
    id,
    sizeBytes: bytes.length,
    sha256: createHash("sha256").update(bytes).digest(),
    storageKey: id,
    uploadStatus: "uploaded",
    scanStatus: "clean",
    usedBy: id,
  });
  return id;
}

/** The pictures of one request, which arrive as data addresses. */
export async function storePictures(tx: Tx, storage: Storage, ownerId: Id<"user">, dataUrls: string[]) {
  const paths: string[] = [];
  for (const dataUrl of dataUrls)
    paths.push(await storePicture(tx, storage, ownerId, decodeDataUrl(dataUrl)));
  return paths;
}
