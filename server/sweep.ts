import type { Database } from "./database/connection";
import { withoutValues } from "./database/query-error";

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
    await sweep(db).catch((error) => console.error(`${sweep.name} failed:`, withoutValues(error)));
  }
}
