import { resolve } from "node:path";
import { readSettings } from "../../server/base/settings";
import { openDatabase } from "../../server/database/connection";
import { startLocalPostgres } from "../../server/database/local-postgres";

const dataDir = resolve("test-results/journey-data");

/** The keys of the server that the journeys use. */
export const journeySettings = () => readSettings({ DATA_DIR: dataDir });

/** The database of the server that the journeys use. */
export async function openJourneyDatabase() {
  const { DATABASE_URL } = process.env;
  const local = DATABASE_URL ? null : await startLocalPostgres(dataDir, { joins: true });
  const { db, pool } = openDatabase(DATABASE_URL ?? (local?.url as string));
  return {
    db,
    close: async () => {
      await pool.end();
      await local?.stop();
    },
  };
}
