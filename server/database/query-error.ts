import { DrizzleQueryError } from "drizzle-orm";

/** Strips a failed query's parameters before logging: they hold phone numbers, hashes and users' texts. */
export function withoutValues(error: unknown): unknown {
  if (!(error instanceof DrizzleQueryError)) return error;
  const told = new Error(`${error.cause?.message} in: ${error.query}`);
  const places = error.stack?.split(error.message)[1] ?? "";
  told.stack = `${told.name}: ${told.message}${places}`;
  return told;
}
