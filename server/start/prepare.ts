import { eq } from "drizzle-orm";
import type { Pool } from "pg";
import { addPhoneDigests } from "../account/one-person";
import { CannotStart } from "../base/cannot-start";
import type { Settings } from "../base/settings";
import { settleExpiredPayments } from "../commerce/payments";
import { type Database, migrateDatabase, openDatabase } from "../database/connection";
import { keyFingerprints, users } from "../database/schema";
import { startSweeps } from "../database/sweep";
import { deleteUnusedFiles } from "../files/unused-files";
import { sendTextMessages } from "../messages/text-messages";
import { folderStorage } from "../outside/storage";
import { carryOutDeletions } from "../privacy/deletions";
import { fillStartingData } from "../starting-data";
import { createFirstAdministrator } from "../starting-data/administrator";
import { fillSample, refuseSample } from "../starting-data/sample";
import { sweeps } from "../sweeps";
import { checkKeys } from "./key-check";
import { SWEEP_CONNECTIONS } from "./processes";

/** Makes the database ready for the processes that answer requests, and afterwards watches its deadlines. */
export async function prepareDatabase(settings: Settings & { databaseUrl: string }) {
  const { db, pool } = openDatabase(settings.databaseUrl, SWEEP_CONNECTIONS);
  await checkConnection(pool);
  const howToSignIn = await fill(db, settings);
  const stopSweeps = startSweeps(db, [
    ...sweeps,
    deleteUnusedFiles(folderStorage(settings)),
    settleExpiredPayments(settings),
    carryOutDeletions(folderStorage(settings)),
    sendTextMessages(settings),
  ]);
  return { howToSignIn, close: () => stopSweeps().then(() => pool.end()) };
}

async function checkConnection(pool: Pool) {
  const client = await pool.connect().catch(({ message, code }) => {
    const reason = message || code;
    throw new CannotStart(
      `No connection to the database (${reason}): correct DATABASE_URL, or start that database.`,
    );
  });
  client.release();
}

/** Returns how to sign in to the sample, where there is one, or what is missing. */
async function fill(db: Database, settings: Settings) {
  await bringUpToDate(db, settings);
  if (settings.production) {
    await refuseSample(db);
    await db.update(keyFingerprints).set({ production: true });
  }
  const howToSignIn = settings.production ? "" : await fillSample(db, settings);
  await createFirstAdministrator(db, settings);
  if (await db.query.users.findFirst({ where: eq(users.role, "admin") })) return howToSignIn;
  return "There is no administrator: set ADMIN_PHONE and ADMIN_PASSWORD, and start again.";
}

/** Gives a database, whether new or of an earlier release, all that the present code counts on. */
export async function bringUpToDate(db: Database, settings: Settings) {
  await migrateDatabase(db);
  await checkKeys(db, settings);
  await addPhoneDigests(db, settings);
  await fillStartingData(db);
}
