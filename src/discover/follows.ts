import type { UserRef } from "../../contract/common";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { refresh, remote } from "../client/remote";
import { writeOrCheck } from "../client/unkeyed-writes";

/** Whom the user follows. It is read with the screens that have a button for it. */
export const followed = remote(
  async () => (await api("GET /users/:id/following", { id: ownUserId() })).items,
  [],
);

export const isFollowed = (userId: string) => followed.value.some(({ id }) => id === userId);

/** Tells whether the person is followed now. */
export async function toggleFollow(person: UserRef): Promise<boolean> {
  const follows = !isFollowed(person.id);
  await writeOrCheck(
    api(follows ? "POST /users/:id/follow" : "DELETE /users/:id/follow", { id: person.id }),
    followed,
    () => isFollowed(person.id) === follows,
  );
  const others = followed.value.filter(({ id }) => id !== person.id);
  followed.set(follows ? [person, ...others] : others);
  void refresh(followed);
  return follows;
}
