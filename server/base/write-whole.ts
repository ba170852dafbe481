import { randomUUID } from "node:crypto";
import { rename, rm, writeFile } from "node:fs/promises";
import type { Readable } from "node:stream";

/**
 * Written to a temporary file, flushed and renamed: what was there before survives a full disk and a power cut, and
 * nobody reads half a file.
 */
export async function writeWhole(path: string, content: string | Buffer | Readable, mode?: number) {
  const part = `${path}.${randomUUID()}.part`;
  try {
    await writeFile(part, content, { mode, flush: true });
    await rename(part, path);
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
}
