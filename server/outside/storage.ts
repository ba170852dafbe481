import { chmodSync, createReadStream, mkdirSync } from "node:fs";
import { mkdir, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Readable } from "node:stream";
import type { Settings } from "../base/settings";
import { writeWhole } from "../base/write-whole";

export type Piece = [start: number, end: number];

/** Where the bytes of files lie. The database knows everything else about them. */
export interface Storage {
  write(key: string, content: Buffer | Readable): Promise<void>;
  /** In bytes; null when there is no such file. */
  size(key: string): Promise<number | null>;
  /** The whole file, or a byte range of it. */
  stream(key: string, piece?: Piece): Readable;
  remove(key: string): Promise<void>;
}

/** A folder below DATA_DIR. Several servers on several machines need one that all of them reach. */
export function folderStorage({ dataDir }: Pick<Settings, "dataDir">): Storage {
  const folder = join(dataDir, "files");
  const pathOf = (key: string) => join(folder, key.slice(-2), key);
  mkdirSync(folder, { recursive: true });
  try {
    // Also where an earlier release made it: other users of the machine have no business in people's proofs.
    chmodSync(folder, 0o700);
  } catch {
    // A shared disk may belong to somebody else, who decides then.
  }
  return {
    async write(key, content) {
      const path = pathOf(key);
      await mkdir(dirname(path), { recursive: true });
      await writeWhole(path, content);
    },
    size: (key) =>
      stat(pathOf(key)).then(
        ({ size }) => size,
        (error) => (error.code === "ENOENT" ? null : Promise.reject(error)),
      ),
    stream: (key, [start, end] = [0, Number.POSITIVE_INFINITY]) =>
      createReadStream(pathOf(key), { start, end }),
    remove: (key) => rm(pathOf(key), { force: true }),
  };
}
