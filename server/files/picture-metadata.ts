import type { PictureType } from "../../contract/files";

/** A piece of a picture's file. All that does not show the picture is "other": places, names, texts, previews. */
interface Part {
  start: number;
  end: number;
  use: "picture" | "exif" | "other";
}

/** Cameras and editors write some hundreds. */
const MOST_PARTS = 20_000;

/**
 * Cuts out of a picture what only tells about it, and what follows its end. Its pixels and colours stay as they are.
 * The camera's notes may stay for now: they say which side is up.
 */
export function withoutMetadata(type: PictureType, bytes: Buffer, { keepExif = false } = {}): Buffer {
  const kept: Buffer[] = [];
  let count = 0;
  for (const { start, end, use } of partsOf[type](bytes)) {
    if (++count > MOST_PARTS) throw new Error("a picture of too many parts");
    if (use === "picture" || (use === "exif" && keepExif)) kept.push(bytes.subarray(start, end));
  }
  const picture = Buffer.concat(kept);
  if (type === "image/webp") correctWebpHead(picture, { keepExif });
  return picture;
}

const partsOf: Record<PictureType, (bytes: Buffer) => Iterable<Part>> = {
  "image/jpeg": jpegParts,
  "image/png": pngParts,
  "image/webp": webpParts,
  // No camera writes one.
  "image/gif": ({ length }) => [{ start: 0, end: length, use: "picture" }],
};

function* jpegParts(bytes: Buffer): Iterable<Part> {
  for (let start = 0; start < bytes.length; ) {
    const marker = bytes[start + 1];
    if (marker === 0xd9) return yield { start, end: start + 2, use: "picture" };
    const length = marker === 0xd8 || start + 4 > bytes.length ? 0 : bytes.readUInt16BE(start + 2);
    // The pixels follow the marker that announces them.
    const end = nextMarker(bytes, start + 2 + length);
    yield { start, end, use: jpegUse(marker, bytes.toString("latin1", start + 4, start + 15)) };
    start = end;
  }
}

function nextMarker(bytes: Buffer, from: number): number {
  for (let at = from; at < bytes.length; at++) {
    if (bytes[at] !== 0xff) continue;
    const marker = bytes[at + 1] ?? 0;
    const isPartOfPixels = marker === 0 || (marker >= 0xd0 && marker <= 0xd7);
    if (!isPartOfPixels && marker !== 0xff) return at;
  }
  return bytes.length;
}

function jpegUse(marker: number | undefined, name: string): Part["use"] {
  if (marker === 0xe1 && name.startsWith("Exif\0")) return "exif";
  const isAboutColours = marker === 0xee || (marker === 0xe2 && name === "ICC_PROFILE");
  const isNote = marker === 0xfe || (marker !== undefined && marker > 0xe0 && marker <= 0xef);
  return isNote && !isAboutColours ? "other" : "picture";
}

/** All that begin with a capital letter, and those for colours, transparency and movement */
const PNG_PICTURE = /^([A-Z]|tRNS|gAMA|cHRM|sRGB|iCCP|cICP|sBIT|bKGD|pHYs|acTL|fcTL|fdAT)/;

function* pngParts(bytes: Buffer): Iterable<Part> {
  yield { start: 0, end: 8, use: "picture" };
  let profiles = 0;
  for (let start = 8; start + 8 <= bytes.length; ) {
    const name = bytes.toString("latin1", start + 4, start + 8);
    const end = start + 12 + bytes.readUInt32BE(start);
    // Each profile is unpacked before it turns out to be one too many.
    const isShown = PNG_PICTURE.test(name) && (name !== "iCCP" || ++profiles === 1);
    yield { start, end, use: isShown ? "picture" : name === "eXIf" ? "exif" : "other" };
    if (name === "IEND") return;
    start = end;
  }
}

const WEBP_PICTURE = /^(VP8[ LX]|ALPH|ANIM|ANMF|ICCP)$/;

function* webpParts(bytes: Buffer): Iterable<Part> {
  yield { start: 0, end: 12, use: "picture" };
  const fileEnd = Math.min(bytes.length, 8 + bytes.readUInt32LE(4));
  for (let start = 12; start + 8 <= fileEnd; ) {
    const name = bytes.toString("latin1", start, start + 4);
    const length = bytes.readUInt32LE(start + 4);
    const end = start + 8 + length + (length % 2);
    yield { start, end, use: WEBP_PICTURE.test(name) ? "picture" : name === "EXIF" ? "exif" : "other" };
    start = end;
  }
}

/** A WebP says at its beginning how long it is, and that notes follow. */
function correctWebpHead(picture: Buffer, { keepExif }: { keepExif: boolean }) {
  picture.writeUInt32LE(picture.length - 8, 4);
  const EXIF_AND_XMP = 0b1100;
  if (!keepExif && picture.toString("latin1", 12, 16) === "VP8X") {
    picture.writeUInt8(picture.readUInt8(20) & ~EXIF_AND_XMP, 20);
  }
}
