import { randomInt } from "node:crypto";
import { only, type Tx } from "../database/connection";
import { inviteRelations, memberships, notices, users, wallets } from "../database/schema";
import { officialMessages } from "../starting-data/official-messages";

export type NewUser = Pick<typeof users.$inferInsert, "phone" | "passwordHash"> &
  Partial<typeof users.$inferInsert>;

/** A user with everything that belongs to one: wallet, membership and the place in the invitation programme. */
export async function createUser(tx: Tx, values: NewUser) {
  const digits = () => String(randomInt(10_000)).padStart(4, "0");
  const identity = { publicId: await freePublicId(tx), displayName: `榕帆用户_${digits()}`, ...values };
  const user = await only(tx.insert(users).values(identity).returning());
  const { id } = user;
  await tx.insert(wallets).values({ userId: id });
  await tx.insert(memberships).values({ userId: id });
  await tx.insert(inviteRelations).values({ userId: id });
  await tx.insert(notices).values(officialMessages.map((message) => ({ userId: id, ...message })));
  return user;
}

/** Six digits, drawn at random so that nobody can count the users. */
async function freePublicId(tx: Tx): Promise<string> {
  for (;;) {
    const publicId = String(randomInt(100_000, 1_000_000));
    const taken = await tx.query.users.findFirst({ where: (user, { eq }) => eq(user.publicId, publicId) });
    if (!taken) return publicId;
  }
}
