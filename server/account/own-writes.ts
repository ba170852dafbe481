import { and, eq } from "drizzle-orm";
import { ReadWrite } from "../../contract/writes";
import type { Database } from "../database/connection";
import { idempotency } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read } from "../http/transact";

export const ownWriteRoutes: Routes = async (app) => {
  answer(app, ReadWrite, read(readWrite));
};

/** A key is stored in its write's own transaction: it is there exactly when the effect is. */
async function readWrite(db: Database, { user, params }: Asked<typeof ReadWrite>) {
  const [stored] = await db
    .select({ reply: idempotency.reply })
    .from(idempotency)
    .where(and(eq(idempotency.userId, user.id), eq(idempotency.key, params.key)));
  return { carriedOut: stored !== undefined, ...stored };
}
