/** An hour has some hundred thousand. Millions of empty ones would halt the process for seconds. */
const MOST_PARTS = 500_000;

/**
 * Empties in a film whatever may tell where and with what it was taken. What was there becomes a gap of the same
 * length, because a film names its pictures by their distance from its beginning. False when it is no real film.
 */
export function emptyNotes(film: Buffer, contentType: string): boolean {
  return contentType === "video/webm" ? emptyTags(film) : emptyBoxes(film);
}

const boxes = (...names: string[]) => new Set(names.map((name) => Buffer.from(name).readUInt32BE()));
const HOLDS_BOXES = boxes("moov", "trak", "mdia", "minf", "moof", "traf");
/** Old gaps too: some cameras hide the place there. */
const HOLDS_NOTES = boxes("udta", "meta", "uuid", "free", "skip");

/** An MP4 and its kin are boxes, some with boxes inside: size, name, content. */
function emptyBoxes(film: Buffer): boolean {
  let parts = 0;
  for (let at = 0; at + 8 <= film.length; ) {
    if (++parts > MOST_PARTS) return false;
    const name = film.readUInt32BE(at + 4);
    let size = film.readUInt32BE(at);
    const isLong = size === 1 && at + 16 <= film.length;
    const head = isLong ? 16 : 8;
    if (isLong) size = Number(film.readBigUInt64BE(at + 8));
    // The last box may leave it open how long it is.
    if (size === 0) size = film.length - at;
    if (size < head) break;
    if (HOLDS_NOTES.has(name)) {
      // The last box of a film that was cut off claims more than there is.
      film.subarray(at + head, at + size).fill(0);
      film.write("free", at + 4);
    }
    at += HOLDS_BOXES.has(name) ? head : size;
  }
  return true;
}

const SEGMENT = 0x18538067;
const CLUSTER = 0x1f43b675;
const TAGS = 0x1254c367;
const ATTACHMENTS = 0x1941a469;

/** A WebM has elements: name, size, content. The first byte of a name or size tells how long that is. */
function emptyTags(film: Buffer): boolean {
  const lengthAt = (at: number) => Math.clz32(film[at] ?? 0) - 23;
  let parts = 0;
  for (let at = 0; at < film.length; ) {
    if (++parts > MOST_PARTS) return false;
    const sizeAt = at + lengthAt(at);
    const sizeLength = lengthAt(sizeAt);
    const contentAt = sizeAt + sizeLength;
    if (sizeAt - at > 4 || sizeLength > 8 || contentAt > film.length) break;
    const name = film.readUIntBE(at, sizeAt - at);
    let size = (film[sizeAt] ?? 0) - (256 >> sizeLength);
    for (let next = sizeAt + 1; next < contentAt; next++) size = size * 256 + (film[next] ?? 0);
    // A recording that was sent while it was made does not know how long its parts became.
    const isOpen = size === 2 ** (7 * sizeLength) - 1;
    if (name === TAGS || name === ATTACHMENTS) leaveGap(film.subarray(at, contentAt + size));
    at = name === SEGMENT || (name === CLUSTER && isOpen) ? contentAt : contentAt + size;
  }
  return true;
}

function leaveGap(element: Buffer) {
  const GAP = 0xec;
  const isShort = element.length < 9;
  element.fill(0).writeUInt8(GAP);
  if (isShort) element.writeUInt8(0x80 + element.length - 2, 1);
  else {
    element.writeUInt8(1, 1);
    element.writeUInt32BE(element.length - 9, 5);
  }
}
