import assert from "node:assert";
import { findMismatches } from "../../server/ledger/invariants";
import { checkOwnersShare } from "../../server/testing/owners-share";
import { openJourneyDatabase } from "./database";

/** Runs after the last journey: whatever they did, the server's books add up. */
export default async function checkBooks() {
  const { db, close } = await openJourneyDatabase();
  const mismatches = await findMismatches(db);
  await checkOwnersShare(db);
  await close();
  assert.deepEqual(mismatches, []);
}
