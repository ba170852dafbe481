import { createHash } from "node:crypto";
import type { FilePurpose } from "../../contract/files";
import type { TestUser } from "./server";

/** One pixel in every type */
export const onePixel = {
  "image/png":
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "image/gif": "R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7",
  "image/jpeg":
    "/9j/4AAQSkZJRgABAQEAYABgAAD/2wBDAAMCAgMCAgMDAwMEAwMEBQgFBQQEBQoHBwYIDAoMDAsKCwsNDhIQDQ4RDgsLEBYQERMUFRUVDA8XGBYUGBIUFRT/wAALCAABAAEBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAACf/EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AVN//2Q==",
  "image/webp": "UklGRhoAAABXRUJQVlA4TA0AAAAvAAAAEAcQERGIiP4HAA==",
} as const;

/** A picture as it travels inside a request. */
export const jpegAddress = `data:image/jpeg;base64,${onePixel["image/jpeg"]}`;

/** The same with another shade of grey */
export const otherJpegAddress = jpegAddress.replace("VN//2Q==", "WN//2Q==");

export const bytesOf = (type: keyof typeof onePixel) => Buffer.from(onePixel[type], "base64");

/** Announces a file and sends its content, as the app does before it asks for the check. */
export async function upload(
  { ask }: TestUser,
  purpose: FilePurpose,
  type: string,
  bytes: Buffer,
  sent = bytes,
) {
  const facts = { sha256: createHash("sha256").update(bytes).digest("hex"), sizeBytes: bytes.length };
  const file = { purpose, originalName: "evidence.jpg", contentType: type, ...facts };
  const { fileId, upload } = (await ask("POST", "/files/sts-credentials", file)).json();
  const dataUrl = `data:${type};base64,${sent.toString("base64")}`;
  const send = () => ask("PUT", `/files/${fileId}/content`, { ...upload, dataUrl });
  return {
    fileId,
    content: await send(),
    sendAgain: send,
    confirm: () => ask("POST", `/files/${fileId}/confirm`, facts),
  };
}

/** The least that a file needs to be taken for an MP4 with a video track, filled up to its size. */
export function videoBytes(sizeBytes: number, track = "vide") {
  const head = Buffer.from(`\0\0\0\x10ftypisom\0\0\0\0\0\0\0\x14hdlr\0\0\0\0\0\0\0\0${track}`);
  return Buffer.concat([head], sizeBytes);
}
