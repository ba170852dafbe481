import assert from "node:assert";
import { and, inArray, isNotNull, isNull, lt, ne, or, type SQL } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { addHours } from "../../rules/deadlines";
import { clock } from "../base/clock";
import type { Database, Tx } from "../database/connection";
import { tellFault } from "../database/faults";
import { dataExports, downloadTokens, files } from "../database/schema";
import type { Storage } from "../outside/storage";
import { removeContent } from "./picture-content";

const UNCONFIRMED_HOURS = 24;
const UNUSED_HOURS = 7 * 24;
const PORTION = 200;

/** Deletes uploads that were never used, and expired exports and download links. */
export function deleteUnusedFiles(storage: Storage) {
  return async function unusedFiles(db: Database) {
    const now = clock.now();
    await db.delete(downloadTokens).where(lt(downloadTokens.expiresAt, now));
    await releaseExpiredExports(db, now);
    const isOld = or(
      and(ne(files.scanStatus, "clean"), lt(files.createdAt, addHours(now, -UNCONFIRMED_HOURS))),
      lt(files.createdAt, addHours(now, -UNUSED_HOURS)),
    );
    const old = db
      .select({ id: files.id })
      .from(files)
      .where(and(isNull(files.usedBy), isOld))
      .limit(PORTION);
    while ((await deleteUnused(db, storage, inArray(files.id, old))) > 0);
  };
}

/** The record of an export stays. Its file is full of what members wrote, and goes. */
function releaseExpiredExports(db: Database, now: Date) {
  const isExpired = and(isNotNull(dataExports.fileId), lt(dataExports.expiresAt, now));
  return db.transaction(async (tx) => {
    const expired = tx.select({ id: dataExports.fileId }).from(dataExports).where(isExpired);
    await releaseFiles(tx, inArray(files.id, expired));
    await tx.update(dataExports).set({ fileId: null }).where(isExpired);
  });
}

/** No record holds these files any more, and none can take them: the sweep deletes them once they are a day old. */
export function releaseFiles(tx: Tx, which: SQL | undefined) {
  assert(which, "all files would be released");
  return tx
    .update(files)
    .set({ usedBy: null, scanStatus: "rejected" })
    .where(which)
    .returning({ id: files.id });
}

/**
 * Deletes the matching files that no record uses, and says how many. If it is interrupted, the sweep finishes it. A
 * file that the disk does not give up keeps its row, and its turn comes again.
 */
export async function deleteUnused(db: Database, storage: Storage, which: SQL) {
  // No record takes a rejected file, so nothing has to stay locked while the disk works.
  const unused = await db
    .update(files)
    .set({ scanStatus: "rejected" })
    .where(and(isNull(files.usedBy), which))
    .returning({ id: files.id, storageKey: files.storageKey });
  const ids: Id<"file">[] = [];
  const faults: unknown[] = [];
  for (const { id, storageKey } of unused) {
    await removeContent(storage, storageKey).then(
      () => ids.push(id),
      (error) => faults.push(error),
    );
  }
  if (faults.length > 0) tellFault(`removing ${faults.length} files`, faults[0]);
  if (ids.length === 0) return 0;
  await db.delete(downloadTokens).where(inArray(downloadTokens.fileId, ids));
  await db.delete(files).where(inArray(files.id, ids));
  return ids.length;
}
