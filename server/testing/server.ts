import assert from "node:assert";
import { randomBytes, randomInt } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { sql } from "drizzle-orm";
import type { LightMyRequestResponse } from "fastify";
import { afterAll, afterEach, expect, inject } from "vitest";
import type { Id } from "../../contract/common";
import { addMinutes } from "../../rules/deadlines";
import { openSession } from "../account/sessions";
import { createUser } from "../account/users";
import { clock, setClock } from "../base/clock";
import { readSettings } from "../base/settings";
import { type Database, openDatabase } from "../database/connection";
import { passwordProof } from "../http/recent-sign-in";
import { findMoneyMismatches } from "../ledger/invariants";
import { buildApp } from "../start/app";
import { displayTask } from "../starting-data/task";
import { createDatabase, TEMPLATE } from "./database";

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/** A user of the test server, who asks it as the app does. */
export interface TestUser {
  id: Id<"user">;
  publicId: string;
  token: string;
  /** How his app says who asks, and that he has typed his password */
  headers: { Authorization?: string; "X-Password-Proof"?: string };
  ask: (method: Method, path: string, body?: object) => Promise<LightMyRequestResponse>;
  /** A read that has to succeed. Otherwise the test fails with the server's refusal. */
  read: (path: string) => Promise<ReturnType<typeof JSON.parse>>;
}

/**
 * A whole server on a database and a data folder of its own, for the test file that opens it. The clock is right again after each
 * test, and whatever they did to money, the books must add up in the end.
 */
export async function openTestServer({ template = TEMPLATE, environment = {} } = {}) {
  const name = `test_${randomBytes(6).toString("hex")}`;
  const databaseUrl = await createDatabase(inject("databaseUrl"), name, template);
  const { db, pool } = openDatabase(databaseUrl);
  const dataDir = mkdtempSync(join(tmpdir(), "server-"));
  const settings = { ...readSettings({ DATA_DIR: dataDir, ...environment }), databaseUrl };
  const app = await buildApp(db, settings);

  afterEach(() => setClock(null));
  afterAll(async () => {
    const mismatches = await findMoneyMismatches(db);
    await app.close();
    await pool.end();
    rmSync(dataDir, { recursive: true });
    assert.deepEqual(mismatches, []);
  });

  const ask = (headers?: TestUser["headers"]) => (method: Method, path: string, body?: object) =>
    app.inject({
      method,
      url: `/api/v1${path}`,
      headers: { "X-Device-Id": "test-device-0123456789", ...headers },
      ...(body && { payload: body }),
    });

  /** Without `minutesAgo` nothing asks for the password, however far the test moves the clock. */
  async function signIn(
    { id, publicId }: Pick<TestUser, "id" | "publicId">,
    { minutesAgo }: { minutesAgo?: number } = {},
  ): Promise<TestUser> {
    const from = { deviceId: null, networkAddress: "127.0.0.1", userAgent: "", settings };
    const { token, session } = await db.transaction((tx) => openSession(tx, id, from, { keepsProof: true }));
    const typedAt = minutesAgo === undefined ? new Date("2999-01-01") : addMinutes(clock.now(), -minutesAgo);
    const proof = passwordProof(session.id, typedAt, settings);
    const headers = { Authorization: `Bearer ${token}`, "X-Password-Proof": proof };
    const read = async (path: string) => {
      const reply = await ask(headers)("GET", path);
      assert.equal(reply.statusCode, 200, `${path}: ${reply.body}`);
      return reply.json();
    };
    return { id, publicId, token, headers, ask: ask(headers), read };
  }

  /** Sends a request up to the first letter of its body. The function that it gives sends the rest. */
  async function holdBack(user: TestUser, method: Method, path: string, body: object) {
    const payload = new PassThrough();
    const headers = { "Content-Type": "application/json", ...user.headers };
    const reply = app.inject({ method, url: `/api/v1${path}`, headers, payload });
    const text = JSON.stringify(body);
    payload.write(text.slice(0, 1));
    await expect.poll(() => payload.readableLength).toBe(0);
    return () => {
      payload.end(text.slice(1));
      return reply;
    };
  }

  return {
    app,
    db,
    settings,
    /** Without a token */
    ask: ask(),
    signIn,
    holdBack,
    newUser: async (values: Partial<Parameters<typeof createUser>[1]> = {}) => {
      const phone = `139${String(randomInt(100_000_000)).padStart(8, "0")}`;
      return signIn(
        await db.transaction((tx) => createUser(tx, { phone, passwordHash: "", ...values }, settings)),
      );
    },
    publish: (values: Parameters<typeof displayTask>[1]) => db.transaction((tx) => displayTask(tx, values)),
  };
}

export type TestServer = Awaited<ReturnType<typeof openTestServer>>;

/** How many queries wait for another transaction. */
export async function waitingForLocks(db: Database) {
  const { rows } = await db.execute(
    sql`SELECT FROM pg_stat_activity WHERE datname = current_database() AND wait_event_type = 'Lock'`,
  );
  return rows.length;
}
