import { crc32 } from "node:zlib";
import type { PictureType } from "../../contract/files";

/** The first bytes tell what a picture really is, whatever it was announced as. */
const signatures: [type: PictureType, offset: number, bytes: string][] = [
  ["image/jpeg", 0, "ffd8ff"],
  ["image/png", 0, "89504e470d0a1a0a"],
  ["image/gif", 0, "47494638"],
  ["image/webp", 8, "57454250"],
];

/**
 * The type of a whole picture that a phone can show, else null. Its structure is walked from the first
 * byte to the end mark, so that a renamed file, a cut off one or one with broken parts is refused.
 */
export function pictureType(bytes: Buffer): PictureType | null {
  const [type] =
    signatures.find(
      ([, offset, signature]) => bytes.toString("hex", offset, offset + signature.length / 2) === signature,
    ) ?? [];
  try {
    return type && structures[type](bytes) ? type : null;
  } catch (error) {
    // A length that points behind the last byte.
    if (error instanceof RangeError) return null;
    throw error;
  }
}

/** What a good camera takes. Some thousand bytes can unfold to so many more that the phone which shows them gives up. */
const MOST_PIXELS = 50_000_000;

const isShowable = (width: number, height: number) => width * height > 0 && width * height <= MOST_PIXELS;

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
      if (isFrame) {
        hasFrame = isShowable(bytes.readUInt16BE(at + 5), bytes.readUInt16BE(at + 7));
        if (!hasFrame) return false;
      }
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
    if (type === "IHDR" && !isShowable(bytes.readUInt32BE(at + 8), bytes.readUInt32BE(at + 12))) return false;
    seen.add(type);
    at = end + 4;
  }
}

function isWholeGif(bytes: Buffer): boolean {
  const colourTable = (flags: number) => (flags & 0x80 ? 3 << ((flags & 7) + 1) : 0);
  if (!isShowable(bytes.readUInt16LE(6), bytes.readUInt16LE(8))) return false;
  let hasImage = false;
  for (let at = 13 + colourTable(bytes.readUInt8(10)); ; ) {
    const block = bytes.readUInt8(at);
    if (block === 0x3b) return hasImage;
    if (block === 0x21) at += 2;
    else if (block === 0x2c) {
      hasImage = isShowable(bytes.readUInt16LE(at + 5), bytes.readUInt16LE(at + 7));
      if (!hasImage) return false;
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
    const part = bytes.toString("latin1", at, at + 4);
    if (!isShowable(...webpSize(bytes, part, at + 8))) return false;
    hasImage ||= ["VP8 ", "VP8L", "ANMF"].includes(part);
    at += 8 + length + (length % 2);
    if (at > end) return false;
  }
  return hasImage;
}

/** Three parts tell a size, each in its own way. */
function webpSize(bytes: Buffer, part: string, at: number): [width: number, height: number] {
  if (part === "VP8X") return [bytes.readUIntLE(at + 4, 3) + 1, bytes.readUIntLE(at + 7, 3) + 1];
  if (part === "VP8 ") return [bytes.readUInt16LE(at + 6) & 0x3fff, bytes.readUInt16LE(at + 8) & 0x3fff];
  if (part !== "VP8L") return [1, 1];
  const sizes = bytes.readUInt32LE(at + 1);
  return [(sizes & 0x3fff) + 1, ((sizes >>> 14) & 0x3fff) + 1];
}
