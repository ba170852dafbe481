import { desc, eq } from "drizzle-orm";
import { AcceptAgreements, ReadPrivacy } from "../../contract/privacy";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { thirtyAMinute } from "../attempts";
import type { Database, Tx } from "../database/connection";
import { agreements } from "../database/schema";
import { read, transact } from "../transact";
import { checkVersions, recordAgreements } from "./agreements";
import { keptCopies } from "./data-copies";
import { newestDeletion } from "./deletions";

export const privacyRoutes: Routes = async (app) => {
  answer(app, ReadPrivacy, read(readPrivacy));
  answer(app, AcceptAgreements, transact(acceptAgain), thirtyAMinute);
};

async function readPrivacy(db: Database, { user }: Asked<typeof ReadPrivacy>) {
  const accepted = await db
    .select()
    .from(agreements)
    .where(eq(agreements.userId, user.id))
    .orderBy(desc(agreements.createdAt), desc(agreements.type))
    .limit(100);
  const deletion = await newestDeletion(db, user.id);
  return {
    agreements: accepted.map((record) => ({ ...record, acceptedAt: record.createdAt.toISOString() })),
    retentionNotice: "",
    dataExports: await keptCopies(db, user.id),
    ...(deletion && { deletion }),
  };
}

async function acceptAgain(tx: Tx, { user, body }: Asked<typeof AcceptAgreements>) {
  checkVersions(body);
  await recordAgreements(tx, user.id, body, "重新确认");
  return {};
}
