import { crc32 } from "node:zlib";
import type { PictureType } from "../../contract/files";
import { pictureType } from "./pictures";

/**
 * Whether the bytes are a whole picture of the announced type. Its structure is walked from the first
 * byte to the end mark, so that a renamed file, a cut off one or one with broken parts is refused.
 */
export function isWholePicture(bytes: Buffer, announced: string): boolean {
  const type = pictureType(bytes) as PictureType | null;
  if (type === null || type !== announced) return false;
  try {
    return structures[type](bytes);
  } catch (error) {
    // A length that points behind the last byte.
    if (error instanceof RangeError) return false;
    throw error;
  }
}

const structures: Record<PictureType, (bytes: Buffer) => boolean> = {
  "image/jpeg": isWholeJpeg,
  "image/png": isWholePng,
  "image/gif": isWholeGif,
  "image/webp": isWholeWebp,
};

function isWholeJpeg(bytes: Buffer): boolean {
  let hasFrame = false;
  let hasScan = false;
  for (let at = 2; ; ) {
    if (bytes.readUInt8(at) !== 0xff) return false;
    const marker = bytes.readUInt8(at + 1);
    if (marker === 0xff) {
      at += 1;
    } else if (marker === 0xd9) {
      return hasFrame && hasScan;
    } else {
      const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
      if (isFrame) hasFrame = bytes.readUInt16BE(at + 5) > 0 && bytes.readUInt16BE(at + 7) > 0;
      at += 2 + bytes.readUInt16BE(at + 2);
      if (marker !== 0xda) continue;
      hasScan = true;
      at = endOfScan(bytes, at);
    }
  }
}

/** Inside a scan, FF is followed by 00 or by a restart mark. */
function endOfScan(bytes: Buffer, start: number): number {
  let at = bytes.indexOf(0xff, start);
  while (at >= 0) {
    const next = bytes.readUInt8(at + 1);
    if (next !== 0 && !(next >= 0xd0 && next <= 0xd7)) return at;
    at = bytes.indexOf(0xff, at + 2);
  }
  throw new RangeError("no end of the scan");
}

function isWholePng(bytes: Buffer): boolean {
  const seen = new Set<string>();
  for (let at = 8; ; ) {
    const end = at + 8 + bytes.readUInt32BE(at);
    const type = bytes.toString("latin1", at + 4, at + 8);
    if (bytes.readUInt32BE(end) !== crc32(bytes.subarray(at + 4, end))) return false;
    if (type === "IEND") return seen.has("IHDR") && seen.has("IDAT");
    seen.add(type);
    at = end + 4;
  }
}

function isWholeGif(bytes: Buffer): boolean {
  const colourTable = (flags: number) => (flags & 0x80 ? 3 << ((flags & 7) + 1) : 0);
  let hasImage = false;
  for (let at = 13 + colourTable(bytes.readUInt8(10)); ; ) {
    const block = bytes.readUInt8(at);
    if (block === 0x3b) return hasImage;
    if (block === 0x21) at += 2;
    else if (block === 0x2c) {
      hasImage = true;
      at += 11 + colourTable(bytes.readUInt8(at + 9));
    } else return false;
    for (let length = bytes.readUInt8(at); length > 0; length = bytes.readUInt8(at)) at += 1 + length;
    at += 1;
  }
}

function isWholeWebp(bytes: Buffer): boolean {
  const end = 8 + bytes.readUInt32LE(4);
  if (bytes.toString("latin1", 0, 4) !== "RIFF" || end > bytes.length) return false;
  let hasImage = false;
  for (let at = 12; at < end; ) {
    const length = bytes.readUInt32LE(at + 4);
    hasImage ||= ["VP8 ", "VP8L", "ANMF"].includes(bytes.toString("latin1", at, at + 4));
    at += 8 + length + (length % 2);
    if (at > end) return false;
  }
  return hasImage;
}
