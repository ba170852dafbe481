import { type AnyColumn, eq, or, type SQL } from "drizzle-orm";
import { isId } from "../base/ids";
import { digest, type Keys } from "../base/secrets";
import { users } from "../database/schema";
import { contains } from "../database/search";

/**
 * A user number, or a full phone or identity number, exactly, also as they are copied: "+86 139 0000 0001", "ID：601576".
 * A display name in part; or the id by which the books name him. Six digits are a number alone: others may bear it in
 * their names.
 */
export function userMatches(text: string, settings: Keys): SQL | undefined {
  const number = text.replace(/^(\+86|(用户|会员|账号)?\s*(ID|号)?[:：]?)|[\s-]/gi, "").toUpperCase();
  if (isId(text) || /^\d{6}$/.test(number)) return isUser(users, isId(text) ? text : number);
  if (/^\d{17}[\dX]$/.test(number)) return eq(users.identityDigest, digest(number, settings));
  return or(eq(users.phone, number), contains(users.displayName, text));
}

/** Where the console asks for a user's id, the user number does as well. Any other text fits nobody. */
export function isUser({ id, publicId }: Record<"id" | "publicId", AnyColumn>, text: string): SQL {
  return isId(text) ? eq(id, text) : eq(publicId, text);
}
