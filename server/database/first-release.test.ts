import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { eq, isNull, max } from "drizzle-orm";
import type { RouteOptions } from "fastify";
import { expect, test } from "vitest";
import { setClock } from "../base/clock";
import { findMismatches } from "../ledger/invariants";
import { bringUpToDate } from "../start/prepare";
import { phones } from "../starting-data/sample";
import { allRoutes } from "../testing/routes";
import { openTestServer } from "../testing/server";
import { type Database, only } from "./connection";
import { notices, sessions, users } from "./schema";

// The sample as the first release stored it, with these keys. The file is never made anew: when this test fails,
// a migration or a default is missing, and so it would be on every server that is already running.
const dump = gunzipSync(readFileSync(new URL("first-release.sql.gz", import.meta.url))).toString();
const environment = { ENCRYPTION_KEY: "00".repeat(32), DIGEST_KEY: "00".repeat(32) };

const server = await openTestServer({ template: "template0", environment });
const { db } = server;
await db.$client.query(dump);
// Some administrators wrote the same reference for every payment.
await db.$client.query("UPDATE withdrawals SET provider_reference = '支付宝'");
// Two names of which one speaks as the platform.
const named = { [phones.worker]: "ＡＤＭＩＮ·风控专员", [phones.publisher]: "审核快的老王" };
for (const [phone, name] of Object.entries(named)) {
  await db.$client.query("UPDATE users SET display_name = $2 WHERE phone = $1", [phone, name]);
}
const { madeAt } = await only(db.select({ madeAt: max(sessions.createdAt) }).from(sessions));

/** What a start says with each key in turn replaced by another. */
async function startsWithOtherKeys(database: Database) {
  const answers = [];
  for (const key of ["encryptionKey", "digestKey"]) {
    const started = bringUpToDate(database, { ...server.settings, [key]: Buffer.alloc(32, 1) });
    answers.push(await started.then(() => "started", String));
  }
  return answers;
}

const beforeFirstStart = await startsWithOtherKeys(db);
await bringUpToDate(db, server.settings);
const empty = await openTestServer();

test("other keys are refused: by the data until there is a fingerprint, then by that alone", async () => {
  const refusals = ["ENCRYPTION_KEY", "DIGEST_KEY"].map((name) => expect.stringContaining(`${name} is not`));
  expect(beforeFirstStart).toEqual(refusals);

  await bringUpToDate(empty.db, server.settings);
  expect(await startsWithOtherKeys(empty.db)).toEqual(refusals);
  await bringUpToDate(empty.db, server.settings);
});

/** These routes answer with a page instead of JSON, for a user who comes back from another site. */
const isPage = ({ url }: RouteOptions) => /\/(callback|consent|return)\b/.test(url);
const reads = (await allRoutes()).filter((route) => route.method === "GET" && !isPage(route));
const lists = reads.filter(({ url }) => !url.includes("/:"));
const singles = reads.filter(({ url }) => url.includes("/:") && url.lastIndexOf("/:") === url.indexOf("/:"));

test.each(Object.entries(phones))(
  "the %s reads every list of a database of the first release, and every record in it",
  async (role, phone) => {
    setClock(madeAt);
    const user = await server.signIn(await only(db.select().from(users).where(eq(users.phone, phone))));
    const failures: string[] = [];
    const idsByList = new Map<string, string[]>([["/users", [user.id]]]);

    async function read(route: RouteOptions, path: string): Promise<string[]> {
      const ids = new Set<string>();
      for (const query of queriesOf(route)) {
        const reply = await user.ask("GET", `${path}?${query}`);
        // No task of that time was ever taken down.
        if (reply.statusCode === 404 && route.url.endsWith("/violation")) continue;
        if (reply.json().error?.code === "GAME_TRIAL_UNAVAILABLE") continue;
        if (reply.statusCode !== 200) failures.push(`${reply.statusCode} ${route.url}?${query}`);
        else for (const { id } of reply.json().items ?? []) if (id) ids.add(id);
      }
      return [...ids];
    }

    for (const list of lists) {
      if (list.url.startsWith("/admin/") && role !== "administrator") continue;
      idsByList.set(list.url.replace(/\/mine$/, ""), await read(list, list.url));
    }
    for (const single of singles) {
      const [list = ""] = single.url.split("/:");
      for (const id of idsByList.get(list) ?? []) await read(single, single.url.replace(/:\w+/, id));
    }
    expect([...new Set(failures)]).toEqual([]);
    expect(idsByList.get("/tasks")).not.toEqual([]);
  },
  60_000,
);

test("whoever spoke as the platform by name has got another, and is told", async () => {
  const told = await db
    .select({ phone: users.phone, name: users.displayName, body: notices.body })
    .from(notices)
    .innerJoin(users, eq(users.id, notices.userId))
    .where(eq(notices.title, "昵称已更改"));
  expect(told).toEqual([
    { phone: phones.worker, name: expect.stringMatching(/^榕帆用户_\d{4}$/), body: expect.anything() },
  ]);
  expect(told[0]?.body).toContain(told[0]?.name);
});

test("its books add up by the present rules, and every account is known by its number", async () => {
  expect(await db.$count(users, isNull(users.phoneDigest))).toBe(0);
  expect(await findMismatches(db)).toEqual([]);
});

interface QuerySchema {
  properties?: Record<string, { enum?: string[] }>;
  required?: string[];
}

/** The least that a route must be asked with, and then each of its choices once. */
function queriesOf({ schema }: RouteOptions): Set<string> {
  const { properties = {}, required = [] }: QuerySchema = schema?.querystring ?? {};
  const least = Object.fromEntries(required.map((name) => [name, properties[name]?.enum?.[0] ?? "1"]));
  const choices = Object.entries(properties).flatMap(([name, member]) =>
    (member.enum ?? []).map((choice) => ({ ...least, [name]: choice })),
  );
  return new Set([least, ...choices].map((query) => String(new URLSearchParams(query))));
}
