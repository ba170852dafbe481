/*
 * Shows a user what is on record about their privacy, and records a renewed acceptance of the
 * agreements. Reading joins three sources in one reply: accepted agreements, kept data copies and
 * the newest deletion. Accepting runs in one transaction, behind a limit on attempts.
 */
import { desc, eq } from "drizzle-orm";
import { AcceptAgreements, ReadPrivacy } from "../../contract/privacy";
import { checkVersions, recordAgreements } from "../account/agreements";
import type { Database, Tx } from "../database/connection";
import { agreements } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { read, transact } from "../http/transact";
import { keptCopies } from "./data-copies";
import { newestDeletion } from "./deletions";

export const privacyRoutes: Routes = async (app) => {
  answer(app, ReadPrivacy, read(readPrivacy));
  answer(app, AcceptAgreements, transact(acceptAgain), thirtyAMinute);
};

async function readPrivacy(db: Database, { user }: Asked<typeof ReadPrivacy>) {
  // Newest first, with the type to settle equal times; whatever lies beyond the newest hundred is
  // left out.
  const accepted = await db
    .select()
    .from(agreements)
    .where(eq(agreements.userId, user.id))
    .orderBy(desc(agreements.createdAt), desc(agreements.type))
    .limit(100);
  // Without a deletion, the reply has no `deletion` key at all, rather than a null.
  const deletion = await newestDeletion(db, user.id);
  return {
    agreements: accepted.map((record) => ({ ...record, acceptedAt: record.createdAt.toISOString() })),
    retentionNotice: "",
    dataExports: await keptCopies(db, user.id),
    ...(deletion && { deletion }),
  };
}

async function acceptAgain(tx: Tx, { user, body }: Asked<typeof AcceptAgreements>) {
  // Its result is not used, so only a throw here keeps wrong versions from being recorded.
  checkVersions(body);
  await recordAgreements(tx, user.id, body, "重新确认");
  return {};
}
