import { setTimeout as sleep } from "node:timers/promises";
import pg from "pg";
import { CannotStart } from "../base/cannot-start";

const FIRST_START_MS = 60_000;

/**
 * Starts the database and restarts it whenever a watching connection drops. Resolves once it answers, with the
 * function that ends the watch.
 */
export async function keepRunning(url: string, start: () => Promise<void>) {
  let isWatching = true;
  let held: pg.Client | undefined;
  let restart = Promise.resolve();

  async function hold() {
    await start();
    const client = new pg.Client({ connectionString: url, connectionTimeoutMillis: 10_000 });
    await client.on("error", () => {}).connect();
    held = client.once("end", () => {
      if (!isWatching) return;
      console.error("the database has ended and is started again");
      restart = retry(() => false);
    });
  }

  // Retries: just after a crash the old processes still keep a new database from starting.
  async function retry(givesUp: (error: unknown) => boolean) {
    for (let waitMs = 100; isWatching; waitMs = Math.min(2 * waitMs, 2_000)) {
      try {
        return await hold();
      } catch (error) {
        if (givesUp(error)) throw error;
        await sleep(waitMs);
      }
    }
  }

  const deadline = Date.now() + FIRST_START_MS;
  await retry((error) => isPermanent(error) || Date.now() > deadline);
  return async () => {
    isWatching = false;
    await restart;
    await held?.end();
  };
}

/** Errors of class 57 come from a database that is just starting or shutting down. */
function isPermanent(error: unknown) {
  return error instanceof CannotStart || (error instanceof pg.DatabaseError && !error.code?.startsWith("57"));
}
