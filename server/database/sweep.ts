import type { Database, Tx } from "./connection";
import { inTransaction } from "./connection";
import { tellFault } from "./faults";
import { inPortions } from "./portions";

/** Applies what has come due. Any number of processes may do it at once, and running it again changes nothing. */
export type Sweep = (db: Database) => Promise<void>;

const EVERY_MS = 15_000;

export function startSweeps(db: Database, sweeps: Sweep[]) {
  let stopped = false;
  let timer: NodeJS.Timeout;
  let round = Promise.resolve();
  const next = () => {
    round = runSweeps(db, sweeps).then(() => {
      if (!stopped) timer = setTimeout(next, EVERY_MS);
    });
  };
  next();
  return async () => {
    stopped = true;
    clearTimeout(timer);
    await round;
  };
}

export async function runSweeps(db: Database, sweeps: Sweep[]) {
  for (const sweep of sweeps) {
    // One kind of deadline that fails must not hold up the others; it is tried again in the next round.
    await sweep(db).catch((error) => tellFault(sweep.name, error));
  }
}

/**
 * Works through due records, many in one transaction. Where that fails they are tried one by one, so that a record
 * which cannot be moved holds up no other; the next round tries it again.
 */
export async function inChunks<RecordId extends string>(
  db: Database,
  due: { id: RecordId }[],
  apply: (tx: Tx, ids: RecordId[]) => Promise<unknown> | undefined,
  size = 200,
) {
  for (const chunk of inPortions(due, size)) {
    const ids = chunk.map(({ id }) => id);
    await inTransaction(db, async (tx) => apply(tx, ids)).catch((error) =>
      ids.length > 1 ? inChunks(db, chunk, apply, 1) : tellFault(`deadline of ${ids[0]}`, error),
    );
  }
}
