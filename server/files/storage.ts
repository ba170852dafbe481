import { createReadStream } from "node:fs";
import { mkdir, open, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { buffer } from "node:stream/consumers";
import type { Settings } from "../settings";

export type Piece = [start: number, end: number];

/** Where the bytes of files lie. The database knows everything else about them. */
export interface Storage {
  write(key: string, bytes: Buffer): Promise<void>;
  /** The whole file, or only from one byte to another. */
  read(key: string, piece?: Piece): Promise<Buffer>;
  remove(key: string): Promise<void>;
}

/** A folder below DATA_DIR. Several servers on several machines need one that all of them reach. */
export function folderStorage({ dataDir }: Pick<Settings, "dataDir">): Storage {
  const pathOf = (key: string) => join(dataDir, "files", key.slice(-2), key);
  return {
    async write(key, bytes) {
      const path = pathOf(key);
      await mkdir(dirname(path), { recursive: true });
      // What a reply has promised must survive a power cut, and nobody may read half a file.
      const file = await open(`${path}.part`, "w");
      await file.writeFile(bytes);
      await file.sync();
      await file.close();
      await rename(`${path}.part`, path);
    },
    read: (key, [start, end] = [0, Number.POSITIVE_INFINITY]) =>
      buffer(createReadStream(pathOf(key), { start, end })),
    remove: (key) => rm(pathOf(key), { force: true }),
  };
}
