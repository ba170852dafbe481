import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, request as forward } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect } from "vitest";
import type { Settings } from "../base/settings";
import { freePort } from "../database/local-postgres";
import { findMismatches } from "../ledger/invariants";
import { openTestServer, type TestUser } from "./server";

/** The real server's processes on the test's database, behind a proxy that loses replies. */
export async function openTroubledServer() {
  const database = await openTestServer();
  // Where there is a user already, the server starts without filling in its sample.
  await database.newUser();
  const server = await processesOn(database.settings);
  const proxy = await losingProxy(server.port);
  let answers = 0;
  let mayFail = false;

  /** Asks until the server has decided, which must be for it unless it may refuse. */
  async function persist(path: string, request?: RequestInit, mayRefuse = false): Promise<string> {
    for (;;) {
      const response = await fetch(`${proxy.address}/api/v1${path}`, request).catch(() => null);
      const reply = response && { path, status: response.status, text: await response.text() };
      if (reply && reply.status !== 502 && !(reply.status === 500 && mayFail)) {
        expect(reply).toEqual({ ...reply, status: mayRefuse && reply.status === 409 ? 409 : 200 });
        answers++;
        return reply.text;
      }
      await sleep(50);
    }
  }

  /** As the app does it: a write that nobody has decided is sent again, with the same key. */
  async function write<Reply>(user: TestUser, path: string, body: object, mayRefuse = false): Promise<Reply> {
    const headers = {
      "Content-Type": "application/json",
      "X-Device-Id": "test-device-0123456789",
      ...user.headers,
    };
    const keyed = JSON.stringify({ ...body, idempotencyKey: randomUUID() });
    return JSON.parse(await persist(path, { method: "POST", headers, body: keyed }, mayRefuse));
  }

  /** Ends all connections of the server; tells whether one of them had written and not yet committed. */
  async function cutConnections(): Promise<boolean> {
    const { rows } = await database.db.execute(`
      SELECT backend_xid IS NOT NULL AS writing, pg_terminate_backend(pid) FROM pg_stat_activity
      WHERE datname = current_database() AND application_name = '${NAME}'`);
    return rows.some(({ writing }) => writing);
  }

  /**
   * Lets all users do their work at once, of about so many requests. After a quarter of them the database's
   * connections are taken away, after half the server is killed and started again. Then the books must add up.
   */
  async function underTrouble(requests: number, work: () => Promise<unknown>[]) {
    answers = 0;
    let isWorking = true;
    const until = async (share: number) => {
      while (isWorking && answers < share * requests) await sleep(5);
    };
    async function trouble() {
      await until(1 / 4);
      mayFail = true;
      while (isWorking && !(await cutConnections())) await sleep(5);
      await until(1 / 2);
      expect(isWorking, "the work was over before the trouble").toBe(true);
      await server.restart();
      mayFail = false;
    }
    const worked = Promise.all(work()).finally(() => {
      isWorking = false;
    });
    await Promise.all([worked, trouble()]);
    expect(server.log()).not.toContain("another takes its place");
    expect(await findMismatches(database.db)).toEqual([]);
  }

  return { database, server, persist, write, underTrouble };
}

/** By which the database knows the connections of those processes */
const NAME = "troubled";

async function processesOn(settings: Settings) {
  const port = await freePort(0);
  const env = {
    ...process.env,
    NODE_ENV: "",
    HOST: "127.0.0.1",
    PORT: String(port),
    PROCESSES: "2",
    PGAPPNAME: NAME,
    DATABASE_URL: settings.databaseUrl,
    ENCRYPTION_KEY: settings.encryptionKey.toString("hex"),
    DIGEST_KEY: settings.digestKey.toString("hex"),
    DATA_DIR: mkdtempSync(join(tmpdir(), "load-")),
  };
  const launch = () => spawn(process.execPath, ["--import", "tsx", "server/main.ts"], { env });
  let running: ChildProcessWithoutNullStreams;
  let log = "";

  async function start() {
    running = launch();
    for (const output of [running.stdout, running.stderr]) output.on("data", (text) => (log += text));
    await Promise.race([
      once(running.stdout, "data"),
      once(running, "exit").then(() => Promise.reject(new Error(`the server did not start: ${log}`))),
    ]);
  }

  async function kill() {
    if (running.kill("SIGKILL")) await once(running, "exit");
  }

  beforeAll(start, 60_000);
  afterAll(async () => {
    await kill();
    rmSync(env.DATA_DIR, { recursive: true, force: true });
  });
  return { port, launch, kill, restart: () => kill().then(start), log: () => log };
}

/** Answers 502 while the server is away, and to every seventh write after the server has carried it out. */
async function losingProxy(port: number) {
  let writes = 0;
  const proxy = createServer((request, response) => {
    const { method, url: path, headers } = request;
    const fail = () => (response.headersSent ? response.end() : response.writeHead(502).end("Bad Gateway"));
    const forwarded = forward({ host: "127.0.0.1", port, method, path, headers }, async (reply) => {
      const body = await buffer(reply).catch(() => null);
      if (!body || (method === "POST" && ++writes % 7 === 0)) fail();
      else response.writeHead(reply.statusCode ?? 502, reply.headers).end(body);
    });
    request.pipe(forwarded.on("error", fail));
  });
  const ownPort = await freePort(0);
  await once(proxy.listen(ownPort, "127.0.0.1"), "listening");
  afterAll(() => void proxy.close());
  return { address: `http://127.0.0.1:${ownPort}` };
}
