import { addPhoneDigests } from "../account/one-person";
import type { Settings } from "../base/settings";
import { settleExpiredPayments } from "../commerce/payments";
import { type Database, migrateDatabase, openDatabase } from "../database/connection";
import { startLocalPostgres } from "../database/local-postgres";
import { keyFingerprints } from "../database/schema";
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
export async function prepareDatabase(settings: Settings) {
  const local = settings.databaseUrl ? null : await startLocalPostgres(settings.dataDir);
  const databaseUrl = settings.databaseUrl ?? (local?.url as string);
  const { db, pool } = openDatabase(databaseUrl, SWEEP_CONNECTIONS);
  async function disconnect() {
    await pool.end();
    await local?.stop();
  }
  const howToSignIn = await fill(db, settings).catch(async (error) => {
    await disconnect();
    throw error;
  });
  const stopSweeps = startSweeps(db, [
    ...sweeps,
    deleteUnusedFiles(folderStorage(settings)),
    settleExpiredPayments(settings),
    carryOutDeletions(folderStorage(settings)),
    sendTextMessages(settings),
  ]);
  return { databaseUrl, howToSignIn, close: () => stopSweeps().then(disconnect) };
}

/** Returns how to sign in to the sample, where there is one. */
async function fill(db: Database, settings: Settings) {
  await bringUpToDate(db, settings);
  if (settings.production) {
    await refuseSample(db);
    await db.update(keyFingerprints).set({ production: true });
  }
  const howToSignIn = settings.production ? "" : await fillSample(db, settings);
  await createFirstAdministrator(db, settings);
  return howToSignIn;
}

/** Gives a database, whether new or of an earlier release, all that the present code counts on. */
export async function bringUpToDate(db: Database, settings: Settings) {
  await migrateDatabase(db);
  await checkKeys(db, settings);
  await addPhoneDigests(db, settings);
  await fillStartingData(db);
}
