import { setTimeout as sleep } from "node:timers/promises";
import pg from "pg";
import { CannotStart } from "../base/cannot-start";

const TIME_TO_START_MS = 60_000;

/**
 * Starts the database and restarts it whenever a watching connection drops, telling why it cannot. Resolves once it
 * answers, with the function that ends the watch.
 */
export async function keepRunning(url: string, start: () => Promise<void>, tell: (error: unknown) => void) {
  let isWatching = true;
  let held: pg.Client | undefined;
  let restart = Promise.resolve();

  async function hold() {
    await start();
    const client = new pg.Client({ connectionString: url, connectionTimeoutMillis: 10_000 });
    await client.on("error", () => {}).connect();
    held = client.once("end", () => {
      if (isWatching) restart = startAgain();
    });
  }

  async function startAgain() {
    const isHopeless = hopelessFromNow();
    await retry((error) => {
      if (isHopeless(error)) tell(error);
      return false;
    });
    if (isWatching) console.error(`${new Date().toISOString()} the database had ended and is started again`);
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

  await retry(hopelessFromNow());
  return async () => {
    isWatching = false;
    await restart;
    await held?.end();
  };
}

function hopelessFromNow() {
  const deadline = Date.now() + TIME_TO_START_MS;
  return (error: unknown) => isPermanent(error) || Date.now() > deadline;
}

/** Errors of class 57 come from a database that is just starting or shutting down. */
function isPermanent(error: unknown) {
  return error instanceof CannotStart || (error instanceof pg.DatabaseError && !error.code?.startsWith("57"));
}
