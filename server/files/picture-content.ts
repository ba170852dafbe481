import { buffer } from "node:stream/consumers";
import sharp from "sharp";
import { PICTURE_PIXELS } from "../../contract/choices";
import type { Id } from "../../contract/common";
import type { PictureType, SmallSize } from "../../contract/files";
import { ownTurns, turns } from "../base/turns";
import { tellFault } from "../database/faults";
import type { Storage } from "../outside/storage";
import { withoutMetadata } from "./picture-metadata";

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

/** What a file is by its first bytes, whatever its sender calls it. */
export function pictureType(bytes: Buffer): PictureType | undefined {
  return beginnings.find(([, beginning]) => beginning.test(bytes.toString("hex", 0, 12)))?.[0];
}

/** A few kilobytes can unfold to seconds of work. What the app sends takes a tenth of one. */
const MOST_SECONDS = 2;

// Cameras write small faults that every phone forgives: a mere warning refuses nothing.
const open = (bytes: Buffer) =>
  sharp(bytes, { limitInputPixels: PICTURE_PIXELS, failOn: "error", autoOrient: true }).timeout({
    seconds: MOST_SECONDS,
  });

/** The app sends at most 2400 pixels each way, but for long screenshots. */
const USUAL_PIXELS = 6_000_000;

interface Picture {
  contentType: PictureType;
  /** Without metadata, but for what says which side is up */
  bytes: Buffer;
  isTurned: boolean;
  /** Large pictures, and those to be packed anew, wait for each other, apart from what the app sends. */
  takeTurn: typeof inTurn;
}

/** Reads a picture's head. Null when it is none, or unfolds to more than a phone can show. */
async function recognise(bytes: Buffer): Promise<Picture | null> {
  const contentType = pictureType(bytes);
  if (!contentType) return null;
  try {
    // The library overlooks a GIF's giant canvas around a small frame; a browser does not.
    if (contentType === "image/gif" && bytes.readUInt16LE(6) * bytes.readUInt16LE(8) > PICTURE_PIXELS)
      return null;
    const oriented = withoutMetadata(contentType, bytes, { keepExif: true });
    const { width, height, orientation = 1 } = await open(oriented).metadata();
    const isTurned = orientation > 1;
    const takeTurn = isTurned || width * height > USUAL_PIXELS ? inSlowTurn : inTurn;
    return { contentType, bytes: oriented, isTurned, takeTurn };
  } catch {
    return null;
  }
}

/**
 * Decodes a picture and gives it with its real type; null when it does not decode. Metadata such as the location are
 * cut out. Only a picture that lies on its side is packed anew: not every browser would turn it.
 */
export async function cleanPicture(
  sent: Buffer,
): Promise<{ contentType: PictureType; bytes: Buffer } | null> {
  const picture = await recognise(sent);
  if (!picture) return null;
  const { contentType, isTurned, takeTurn } = picture;
  return takeTurn(async () => {
    try {
      if (isTurned) return { contentType, bytes: await packAnew(picture.bytes) };
      const bytes = withoutMetadata(contentType, picture.bytes);
      await open(bytes).resize(8, 8, { fit: "fill" }).raw().toBuffer();
      return { contentType, bytes };
    } catch {
      return null;
    }
  });
}

function packAnew(bytes: Buffer): Promise<Buffer> {
  const kindly = { quality: 90, force: false };
  return open(bytes).jpeg(kindly).webp(kindly).toBuffer();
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
      // One that takes too long would take as long for the next viewer.
      .catch(() => original);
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
    const takeTurn = await inTurn(async () => (await recognise(await read()))?.takeTurn);
    // The first release took pictures without decoding them: a browser may still make something of one.
    return takeTurn ? takeTurn(make) : storageKey;
  });
}

/** Removes the bytes of a file, with the small pictures made of it. */
export async function removeContent(storage: Storage, storageKey: string) {
  for (const size of Object.keys(shortEdges)) await storage.remove(smallKey(storageKey, size));
  await storage.remove(storageKey);
}
