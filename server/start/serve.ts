import { once } from "node:events";
import { readSettings } from "../base/settings";
import { openDatabase } from "../database/connection";
import { buildApp } from "./app";
import { connectionsOfEach } from "./processes";

/** One of the processes that answer requests. It loads while the first process still prepares the database. */
const settings = readSettings();
// When the first process is gone meanwhile, this one ends by itself.
process.send?.("loaded", () => {});
const [databaseUrl] = await once(process, "message");
const { db, pool } = openDatabase(databaseUrl, connectionsOfEach(settings.processes));
const app = await buildApp(db, settings, true);
await app.listen({ port: settings.port, host: settings.host }).catch((error) => {
  const isTaken = error.code === "EADDRINUSE";
  console.error(isTaken ? `Port ${settings.port} is taken: end the other program or set PORT.` : error);
  process.exit(1);
});

process.on("SIGTERM", async () => {
  await app.close();
  await pool.end();
  process.exit(0);
});
// Ctrl-C reaches every process. The first one decides when the others end.
process.on("SIGINT", () => {});
