import type { Settings } from "../base/settings";
import { type Database, inTransaction } from "../database/connection";
import { countAttempt, endOfToday } from "../http/attempts";
import { type Counted, counted } from "../http/own-line";

/** Room for a hundred proofs of five photos each, or for twenty tasks of the greatest size */
export const BYTES_A_DAY = 500_000_000;

/** However small a file is, it takes a block of the disk, two for its thumbnails, and a row. */
const LEAST_BYTES = 16_000;

/** Adds files to what a user has stored today, before they are written. Refused ones add nothing. */
export async function countStoredBytes(
  db: Database,
  { user, settings }: { user: Counted; settings: Settings },
  sizesBytes: number[],
) {
  if (sizesBytes.length === 0) return;
  const limit = {
    count: BYTES_A_DAY,
    weight: sizesBytes.reduce((sum, size) => sum + Math.max(size, LEAST_BYTES), 0),
    until: endOfToday(),
    refusal: () => `今日上传和导出的文件已达${BYTES_A_DAY / 1_000_000}MB上限，请明天再试`,
  };
  await inTransaction(db, (tx) => countAttempt(tx, `stored-bytes:${counted(user)}`, limit, settings));
}
