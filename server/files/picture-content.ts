import { buffer } from "node:stream/consumers";
import sharp from "sharp";
import type { Id } from "../../contract/common";
import type { PictureType, SmallSize } from "../../contract/files";
import { ownTurns, turns } from "../base/turns";
import { tellFault } from "../database/faults";
import type { Storage } from "../outside/storage";

// No picture is read twice.
sharp.cache(false);

const TOO_BUSY = "当前上传图片的人较多，请稍后再试";
const inTurn = turns(2, TOO_BUSY);
const inSlowTurn = turns(1, TOO_BUSY);

/** Decodes one user's pictures one at a time: a crafted file of a few kilobytes can take a second. */
export const inOwnersTurn = ownTurns("正在处理的图片较多，请稍后再试");

/** Magic bytes of the allowed formats. The library decodes many more, SVG among them, which uploads must not reach. */
const beginnings: [PictureType, RegExp][] = [
  ["image/jpeg", /^ffd8ff/],
  ["image/png", /^89504e470d0a1a0a/],
  ["image/gif", /^47494638/],
  ["image/webp", /^52494646.{8}57454250/],
];

/** Against decompression bombs: a few kilobytes can unpack to more pixels than a phone can show. */
const MOST_PIXELS = 50_000_000;

// Cameras write small faults that every phone forgives: a mere warning refuses nothing.
const open = (bytes: Buffer) =>
  sharp(bytes, { limitInputPixels: MOST_PIXELS, failOn: "error", autoOrient: true });

/** The app sends at most 2400 pixels each way. */
const USUAL_PIXELS = 6_000_000;

/**
 * Some pictures of a few hundred bytes take seconds to decode and pack again. They wait for each other, apart from
 * what the app sends. Null when it does not decode.
 */
async function turnFor(bytes: Buffer) {
  // Texts in a PNG can unpack to a thousand times their size, even when only its width is read.
  if (bytes.includes("zTXt") || bytes.includes("iTXt")) return inSlowTurn;
  const picture = await open(bytes)
    .metadata()
    .catch(() => null);
  return picture && (picture.width * picture.height > USUAL_PIXELS ? inSlowTurn : inTurn);
}

/**
 * Decodes a picture and gives it with its real type; null when it does not decode. Metadata such as the location are
 * stripped; a picture without any keeps its bytes.
 */
export async function cleanPicture(
  bytes: Buffer,
): Promise<{ contentType: PictureType; bytes: Buffer } | null> {
  const [contentType] =
    beginnings.find(([, beginning]) => beginning.test(bytes.toString("hex", 0, 12))) ?? [];
  const takeTurn = contentType && (await turnFor(bytes));
  if (!takeTurn) return null;
  return takeTurn(async () => {
    try {
      const { format, exif, xmp, iptc, comments } = await open(bytes).metadata();
      // The library overlooks a GIF's giant canvas around a small frame; a browser does not.
      if (format === "gif" && bytes.readUInt16LE(6) * bytes.readUInt16LE(8) > MOST_PIXELS) return null;
      if (exif || xmp || iptc || comments) {
        const quality = format === "png" ? {} : { quality: 90 };
        return { contentType, bytes: await open(bytes).toFormat(format, quality).toBuffer() };
      }
      await open(bytes).resize(8, 8, { fit: "fill" }).raw().toBuffer();
      return { contentType, bytes };
    } catch {
      return null;
    }
  });
}

/** In pixels: lists fill a frame with a picture, so its short edge counts. */
const shortEdges: Record<SmallSize, number> = { avatar: 192, tile: 360 };

const smallKey = (storageKey: string, size: string) => `${size}-${storageKey}`;

/** Where a stored picture lies in a small size, in its own format. It is made when it is first asked for. */
export async function smallPicture(
  storage: Storage,
  { storageKey, ownerId }: { storageKey: string; ownerId: Id<"user"> },
  size: SmallSize,
): Promise<string> {
  const key = smallKey(storageKey, size);
  if (await storage.size(key)) return key;
  const read = () => buffer(storage.stream(storageKey));
  const make = async () => {
    const edge = shortEdges[size];
    const original = await read();
    const small = await open(original)
      .resize(edge, edge, { fit: "outside", withoutEnlargement: true })
      .toBuffer()
      // The first release took pictures without decoding them: a browser may still make something of one.
      .catch(() => null);
    if (!small) return storageKey;
    try {
      // A long, patterned picture can grow a hundredfold when it is scaled, and no daily sum counts that.
      await storage.write(key, small.length < original.length ? small : original);
      return key;
    } catch (error) {
      // On a full disk the original can still be shown.
      tellFault("storing a small picture", error);
      return storageKey;
    }
  };
  return inOwnersTurn(ownerId, async () => {
    if (await storage.size(key)) return key;
    // Read twice, because those that wait would fill the memory.
    const takeTurn = await inTurn(async () => turnFor(await read()));
    return takeTurn ? takeTurn(make) : storageKey;
  });
}

/** Removes the bytes of a file, with the small pictures made of it. */
export async function removeContent(storage: Storage, storageKey: string) {
  for (const size of Object.keys(shortEdges)) await storage.remove(smallKey(storageKey, size));
  await storage.remove(storageKey);
}
