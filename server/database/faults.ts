import { DrizzleQueryError } from "drizzle-orm";
import { outageOf, tellOutage } from "../base/outages";

/** Logs what must not hold up anything else. `what` has failed. */
export function tellFault(what: string, error: unknown) {
  const outage = outageOf(error);
  if (outage) tellOutage(outage);
  else console.error(`${what} failed:`, withoutValues(error));
}

/** Strips a failed query's parameters before logging: they hold phone numbers, hashes and users' texts. */
export function withoutValues(error: unknown): unknown {
  if (!(error instanceof DrizzleQueryError)) return error;
  const told = new Error(`${error.cause?.message} in: ${error.query}`);
  const places = error.stack?.split(error.message)[1] ?? "";
  told.stack = `${told.name}: ${told.message}${places}`;
  return told;
}
