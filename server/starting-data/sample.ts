/*
 * Puts one publisher, one member and one displayed task into a database without users, in a single
 * transaction. The sign-in text is returned in either case.
 */
import { hashPassword } from "../account/passwords";
import { createUser } from "../account/users";
import type { Database } from "../database/connection";
import { displayTask } from "./task";

const PASSWORD = "rongfan2026";

/** People and tasks to look around with. Never on a production server. */
export async function fillSample(db: Database): Promise<string> {
  // Hashing is slow by design, so it is done before the transaction opens.
  const passwordHash = await hashPassword(PASSWORD);
  await db.transaction(async (tx) => {
    if (await tx.query.users.findFirst()) return;
    const publisher = await createUser(tx, { phone: "13800000002", passwordHash });
    await createUser(tx, { phone: "13800000001", passwordHash });
    await displayTask(tx, { publisherId: publisher.id });
  });
  return `登录密码 ${PASSWORD}\n  会员 13800000001\n  悬赏主 13800000002`;
}
