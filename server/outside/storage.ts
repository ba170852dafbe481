import { randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Readable } from "node:stream";
import type { Settings } from "../base/settings";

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
  const pathOf = (key: string) => join(dataDir, "files", key.slice(-2), key);
  return {
    async write(key, content) {
      const path = pathOf(key);
      await mkdir(dirname(path), { recursive: true });
      // Written to a temporary file, flushed and renamed: it survives a power cut, and nobody reads half of it.
      const part = `${path}.${randomUUID()}.part`;
      try {
        await writeFile(part, content, { flush: true });
        await rename(part, path);
      } catch (error) {
        await rm(part, { force: true });
        throw error;
      }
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
