import { setTimeout as sleep } from "node:timers/promises";
import pg from "pg";

const FIRST_START_MS = 60_000;

/**
 * Returns when the database at `url` answers, and holds a connection whose end tells that it has to be started
 * again. Gives the function that ends the watch.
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
      restart = insist(Number.POSITIVE_INFINITY);
    });
  }

  // For a moment after its end a database still seems to run, and its last processes keep a new one from starting.
  async function insist(until: number) {
    for (let waitMs = 100; isWatching; waitMs = Math.min(2 * waitMs, 2_000)) {
      try {
        return await hold();
      } catch (error) {
        if (Date.now() > until) throw error;
        await sleep(waitMs);
      }
    }
  }

  await insist(Date.now() + FIRST_START_MS);
  return async () => {
    isWatching = false;
    await restart;
    await held?.end();
  };
}
