import { mkdir, open, readFile, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Settings } from "../settings";

/** Where the bytes of files lie. The database knows everything else about them. */
export interface Storage {
  write(key: string, bytes: Buffer): Promise<void>;
  read(key: string): Promise<Buffer>;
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
    read: (key) => readFile(pathOf(key)),
    remove: (key) => rm(pathOf(key), { force: true }),
  };
}
