import { statSync } from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import type { Pool } from "pg";
import { addPhoneDigests } from "../account/one-person";
import { CannotStart } from "../base/cannot-start";
import type { Settings } from "../base/settings";
import { type Database, hasTable, migrateDatabase, openDatabase } from "../database/connection";
import { files, keyFingerprints, users } from "../database/schema";
import { startSweeps } from "../database/sweep";
import { fillStartingData } from "../starting-data";
import { createFirstAdministrator } from "../starting-data/administrator";
import { fillSample, refuseSample } from "../starting-data/sample";
import { longSweeps, sweeps } from "../sweeps";
import { checkKeys, keepKeys } from "./key-check";
import { SWEEP_CONNECTIONS } from "./processes";

/** Makes the database ready for the processes that answer requests, and afterwards watches its deadlines. */
export async function prepareDatabase(settings: Settings & { databaseUrl: string }) {
  const { db, pool } = openDatabase(settings.databaseUrl, SWEEP_CONNECTIONS);
  await checkConnection(pool);
  const isNew = !(await hasTable(db, "users"));
  const howToSignIn = await fill(db, settings);
  const alone = longSweeps(settings).map((sweep) => [sweep]);
  const rounds = [sweeps(settings), ...alone].map((due) => startSweeps(db, due));
  const close = () => Promise.all(rounds.map((stop) => stop())).then(() => pool.end());
  return { isNew, howToSignIn, close };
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
  await checkFiles(db, settings);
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

/** A second machine without the shared disk would begin a folder of its own, and judge proofs that it cannot show. */
async function checkFiles(db: Database, { dataDir }: Settings) {
  const folder = join(dataDir, "files");
  if (statSync(folder, { throwIfNoEntry: false }) || !(await hasTable(db, "files"))) return;
  if ((await db.$count(files, eq(files.uploadStatus, "uploaded"))) === 0) return;
  throw new CannotStart(
    `The database has pictures, but there is no ${folder}: correct DATA_DIR, or restore that folder. If they are lost for good, make it by hand.`,
  );
}

/** Gives a database, whether new or of an earlier release, all that the present code counts on. */
export async function bringUpToDate(db: Database, settings: Settings) {
  await checkKeys(db, settings);
  await migrateDatabase(db);
  await keepKeys(db, settings);
  await addPhoneDigests(db, settings);
  await fillStartingData(db);
}
