import { type AnyColumn, eq, or, type SQL } from "drizzle-orm";
import { isId } from "../base/ids";
import { users } from "../database/schema";
import { contains } from "../database/search";

/**
 * A user number or a full phone number exactly, a display name in part; or the id by which the books name him. Six
 * digits are a number alone: others may bear it in their names.
 */
export function userMatches(text: string): SQL | undefined {
  if (isId(text) || /^\d{6}$/.test(text)) return isUser(users, text);
  return or(eq(users.publicId, text), eq(users.phone, text), contains(users.displayName, text));
}

/** Where the console asks for a user's id, the user number does as well. Any other text fits nobody. */
export function isUser({ id, publicId }: Record<"id" | "publicId", AnyColumn>, text: string): SQL {
  return isId(text) ? eq(id, text) : eq(publicId, text);
}
