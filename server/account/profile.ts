/*
 * Shows users their own profile and lets them change the name and the picture. A change passes
 * through `checkName` and `avatarIn`, and then `changeProfile` gets the ids of the pictures and
 * writes inside a transaction. Both routes answer through `readProfile`, which masks the phone
 * number and the real name.
 */
import { eq } from "drizzle-orm";
import { UNREADABLE_PICTURE } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { ChangeProfile, ReadProfile } from "../../contract/profile";
import { maskAccount, maskName } from "../../rules/masks";
import { nicknameFault } from "../../rules/nicknames";
import { Refusal } from "../base/refusal";
import { decrypt } from "../base/secrets";
import { type Database, only, type Tx } from "../database/connection";
import { users } from "../database/schema";
import { keepPictures, picturesIn, releaseReplacedAvatars, transactWithPictures } from "../files/pictures";
import { answer, type Routes } from "../http/answer";
import type { AnyAsked, Asked } from "../http/asked";
import { avatarAddress } from "../http/picture-address";
import { read } from "../http/transact";
import { realNameReason } from "./real-name";

export const profileRoutes: Routes = async (app) => {
  answer(
    app,
    ReadProfile,
    read((db, asked: Asked<typeof ReadProfile>) => readProfile(db, asked)),
  );
  answer(app, ChangeProfile, transactWithPictures(checkName, avatarIn, changeProfile));
};

type Reader = Pick<AnyAsked, "user" | "origin" | "settings">;

async function readProfile(db: Database | Tx, { user, origin, settings }: Reader) {
  const account = await only(db.select().from(users).where(eq(users.id, user.id)));
  return {
    profile: {
      displayName: account.displayName,
      avatarUrl: avatarAddress(origin, account.avatarId),
      publicId: account.publicId,
      phoneMasked: maskAccount(account.phone ?? ""),
      realNameStatus: account.identityStatus,
      realNameMasked: account.realNameEnc ? maskName(decrypt(account.realNameEnc, settings)) : "",
      realNameReason: await realNameReason(db, account),
      createdAt: account.createdAt.toISOString(),
    },
  };
}

/**
 * An absent or empty name passes here and is skipped again in `changeProfile`, so it leaves the
 * stored name alone.
 */
async function checkName(_db: Database, { body: { displayName } }: Asked<typeof ChangeProfile>) {
  const fault = displayName && nicknameFault(displayName);
  if (fault) throw new Refusal("NICKNAME_INVALID", fault, { status: 400 });
}

function avatarIn({ avatarUrl }: { avatarUrl?: string }) {
  const refusal = () => new Refusal("AVATAR_INVALID", UNREADABLE_PICTURE, { status: 400 });
  // Without an address the list is empty, and `changeProfile` then finds `avatarId` undefined.
  return picturesIn(avatarUrl ? [avatarUrl] : [], refusal);
}

async function changeProfile(tx: Tx, asked: Asked<typeof ChangeProfile>, [avatarId]: Id<"file">[]) {
  const { displayName } = asked.body;
  const changes: Partial<typeof users.$inferInsert> = {};
  if (displayName) changes.displayName = displayName;
  if (avatarId) {
    await keepPictures(tx, [avatarId], asked.user.id);
    changes.avatarId = avatarId;
  }
  // Skipped when there is nothing to change, because Drizzle throws on an update without values.
  if (displayName || avatarId) await tx.update(users).set(changes).where(eq(users.id, asked.user.id));
  // Comes after the update, when the user's row already names the new picture and no longer the
  // old one.
  if (avatarId) await releaseReplacedAvatars(tx, asked.user.id);
  // Reads through the same transaction, so the reply shows the values just written, before they
  // are committed.
  return readProfile(tx, asked);
}
