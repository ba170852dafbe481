import { once } from "node:events";
import { Server } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { readSettings } from "../base/settings";
import { openDatabase } from "../database/connection";
import { buildApp } from "./app";
import { connectionsOfEach } from "./processes";

/** What a stop gives requests to end by themselves. A stranger on a slow line could take minutes. */
const LAST_REPLIES_MS = 10_000;
const IDLE_MS = 1000;

/** One of the processes that answer requests. It loads while the first process still prepares the database. */
const settings = readSettings();
// The empty callback ignores the error if the first process is gone: this one then ends by itself.
process.send?.("loaded", () => {});
const [databaseUrl] = await once(process, "message");
const { db, pool } = openDatabase(databaseUrl, connectionsOfEach(settings.processes));
const app = await buildApp(db, settings, true);
const { port, host } = settings;
await app.listen({ port, host }).catch((error) => {
  const isElsewhere = ["EADDRNOTAVAIL", "ENOTFOUND", "EAI_AGAIN"].includes(error.code);
  const reasons: Record<string, string> = {
    EADDRINUSE: `Port ${port} is taken: end the other program or set PORT.`,
    EACCES: `Port ${port} is for root only: set a PORT from 1024 up.`,
  };
  console.error(isElsewhere ? `HOST is no address of this machine: ${host}` : (reasons[error.code] ?? error));
  process.exit(1);
});

process.on("SIGTERM", async () => {
  setTimeout(() => app.server.closeAllConnections(), LAST_REPLIES_MS);
  // A proxy may be sending on any connection that it keeps. So each ends with its next reply, and only those that stay
  // idle are closed without one.
  app.server.prependListener("request", (_request, reply) => reply.setHeader("Connection", "close"));
  const isClosed = once(app.server, "close");
  Server.prototype.close.call(app.server);
  await Promise.race([isClosed, sleep(IDLE_MS)]);
  app.server.closeIdleConnections();
  await isClosed;
  await app.close();
  await pool.end();
  process.exit(0);
});
// Ctrl-C reaches every process. The first one decides when the others end.
process.on("SIGINT", () => {});
