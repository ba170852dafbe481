/*
 * Supplies the sample's pictures from PNG files and generated QR codes. keepDrawing only writes
 * bytes to the storage and returns what a file row needs, while picturesOf stores files that
 * belong to an owner and remembers their addresses for the length of one story.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import QRCode from "qrcode";
import type { Id } from "../../../contract/common";
import type { Tx } from "../../database/connection";
import type { files } from "../../database/schema";
import { keepPictures, storeContent } from "../../files/pictures";
import { picturePath } from "../../http/picture-address";
import type { Storage } from "../../outside/storage";
import type { DraftStep } from "./steps";

/** Bytes in the storage, to be named by any number of files. */
export type Drawing = Pick<typeof files.$inferInsert, "contentType" | "sizeBytes" | "sha256" | "storageKey">;

const read = (name: string) => readFileSync(new URL(`../pictures/${name}.png`, import.meta.url));

export async function keepDrawing(storage: Storage, name: string): Promise<Drawing> {
  const bytes = read(name);
  // Made from the name alone, so a repeated call writes to the same key.
  const storageKey = `sample-${name}`;
  await storage.write(storageKey, bytes);
  return {
    contentType: "image/png",
    sizeBytes: bytes.length,
    sha256: createHash("sha256").update(bytes).digest(),
    storageKey,
  };
}

/** Stores pictures for their owners, each only once. */
export function picturesOf(tx: Tx, storage: Storage) {
  // Keeps promises, not finished paths, so a second request that comes while the first is still
  // storing shares its result.
  const stored = new Map<string, Promise<string>>();
  const store = (ownerId: Id<"user">, bytes: Buffer) =>
    storeContent(tx, storage, ownerId, { purpose: "picture", contentType: "image/png", bytes });
  const once = (ownerId: Id<"user">, key: string, bytes: () => Buffer | Promise<Buffer>) => {
    // The owner is part of the key: two owners of one drawing get a file each.
    const known = stored.get(ownerId + key);
    if (known) return known;
    const path = Promise.resolve(bytes()).then(async (picture) => {
      const id = await store(ownerId, picture);
      // Only pictures stored through once() are kept this way; received() leaves that step out and
      // stores a new file at each call.
      await keepPictures(tx, [id]);
      return picturePath(id);
    });
    stored.set(ownerId + key, path);
    return path;
  };
  const drawing = (ownerId: Id<"user">, name: string) => once(ownerId, name, () => read(name));
  return {
    drawing,
    /** As if it had just come inside a request */
    received: (ownerId: Id<"user">, name: string) => store(ownerId, read(name)),
    /** The steps with the addresses of their pictures. */
    steps: async (ownerId: Id<"user">, steps: DraftStep[]) => {
      const drawn: DraftStep[] = [];
      for (const step of steps) {
        const { type, asset } = step;
        if (type === "qr") {
          // The asset of a qr step is the text to encode. It also serves as the key, so equal
          // texts of one owner share a picture.
          const code = () => QRCode.toBuffer(asset, { width: 360 });
          drawn.push({ ...step, asset: await once(ownerId, asset, code) });
        } else if (type === "image" || type === "screenshot") {
          drawn.push({ ...step, asset: await drawing(ownerId, asset) });
        } else drawn.push(step);
      }
      return drawn;
    },
  };
}
