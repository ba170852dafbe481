import cluster from "node:cluster";

/**
 * What fails everything alike: the network, a disk, and the database's own classes for the same. Of these, 08P01 says
 * that a message to the database is malformed, which is a fault of one request.
 */
const outside =
  /^(ECONN\w+|ETIMEDOUT|E\w+UNREACH|ENOTFOUND|EAI_AGAIN|ENOSPC|EDQUOT|EROFS|EIO|080..|53...|57P..|58...)$/;

/** A service outside that does not answer, or refuses. Its message is logged as it stands, so it names a code alone. */
export class ServiceFault extends Error {
  constructor(
    service: string,
    readonly code: string,
  ) {
    super(`${service}: ${code}`);
  }
}

/** Why the database, the disk or a service is of no use at the moment; null for a fault in one request or record. */
export function outageOf(error: unknown): string | null {
  if (error instanceof ServiceFault) return error.message;
  const cause = error instanceof Error && error.cause ? error.cause : error;
  const { code, message, name } = cause as NodeJS.ErrnoException;
  // The database's driver gives no code to connections that are lost or wait too long.
  const isOutage = code ? outside.test(code) : name === "Error" && /connect|queryable/i.test(message);
  return isOutage ? message || `${code}` : null;
}

const MINUTE_MS = 60_000;
/** How often each has come again since it was last told */
const repeats = new Map<string, number>();

/** Tells it once, and then how often it comes again: under load that can be thousands of times a minute. */
export function tellOutage(outage: string) {
  // The first process counts for all.
  if (cluster.isWorker) return void process.send?.({ outage });
  const count = repeats.get(outage);
  repeats.set(outage, count === undefined ? 0 : count + 1);
  if (count !== undefined) return;
  console.error(`${new Date().toISOString()} outage: ${outage}`);
  setTimeout(tellRepeats, MINUTE_MS, outage).unref();
}

function tellRepeats(outage: string) {
  const count = repeats.get(outage);
  if (!count) return void repeats.delete(outage);
  console.error(`${new Date().toISOString()} ${count} times more within a minute: ${outage}`);
  repeats.set(outage, 0);
  setTimeout(tellRepeats, MINUTE_MS, outage).unref();
}
