import { buildApp } from "./app";
import { migrateDatabase, openDatabase } from "./database/connection";
import { startLocalPostgres } from "./database/local-postgres";
import { deleteUnusedFiles } from "./files/uploads";
import { settleExpiredPayments } from "./money/payments";
import { sweeps } from "./routes";
import { readSettings } from "./settings";
import { fillStartingData } from "./starting-data";
import { createFirstAdministrator } from "./starting-data/administrator";
import { fillSample } from "./starting-data/sample";
import { startSweeps } from "./sweep";

const settings = readSettings();
const local = settings.databaseUrl ? null : await startLocalPostgres(settings.dataDir);
const { db, pool } = openDatabase(settings.databaseUrl ?? (local?.url as string));
await migrateDatabase(db);
await fillStartingData(db);
const howToSignIn = settings.production ? "" : await fillSample(db, settings);
await createFirstAdministrator(db, settings);
const app = await buildApp(db, settings, true);
await app.listen({ port: settings.port, host: settings.host });
const stopSweeps = startSweeps(db, [
  ...sweeps,
  deleteUnusedFiles(app.storage),
  settleExpiredPayments(settings),
]);
console.log(`榕帆集 http://127.0.0.1:${settings.port}\n${howToSignIn}`);

let stopping = false;
for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.on(signal, async () => {
    if (stopping) return;
    stopping = true;
    await app.close();
    await stopSweeps();
    await pool.end();
    await local?.stop();
    process.exit(0);
  });
}
