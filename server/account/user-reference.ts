import type { UserRef } from "../../contract/common";
import { users } from "../database/schema";
import { avatarAddress } from "../files/picture-address";

/** The least that names a user. */
export const whoColumns = { publicId: users.publicId, displayName: users.displayName };

/** What a user is to others. Select these columns, then pass the row to `userReference`. */
export const userReferenceColumns = { id: users.id, ...whoColumns, avatarId: users.avatarId };

type Row = Omit<UserRef, "avatarUrl"> & { avatarId: string | null };

export function userReference({ id, publicId, displayName, avatarId }: Row, origin: string): UserRef {
  return { id, publicId, displayName, avatarUrl: avatarAddress(origin, avatarId) };
}
