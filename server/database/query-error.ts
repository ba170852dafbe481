import { DrizzleQueryError } from "drizzle-orm";

/** For the log. A failed query names its values, among them phone numbers, hashes and what users wrote. */
export function withoutValues(error: unknown): unknown {
  if (!(error instanceof DrizzleQueryError)) return error;
  const told = new Error(`${error.cause?.message} in: ${error.query}`);
  const places = error.stack?.split(error.message)[1] ?? "";
  told.stack = `${told.name}: ${told.message}${places}`;
  return told;
}
