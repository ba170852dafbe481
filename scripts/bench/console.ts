/*
 * Finds the slowest reads of the administrators' console when the books are full. The addresses
 * are derived from the server's own routes, each is timed on the sample data, the tables are
 * filled with copies of sample rows, and each is timed again. Both times stay together in one
 * record, so the order of measuring, filling and measuring again must hold. Only the slowest are
 * reported, by their time after the filling.
 */
import { sql } from "drizzle-orm";
import type { AuthSession } from "../../contract/account";
import { addUpPastDays } from "../../server/admin/finance/day-sums";
import type { Database } from "../../server/database/connection";
import { phones } from "../../server/starting-data/sample";
import { allRoutes } from "../../server/testing/routes";
import { type Bench, signIn } from "./measurement";
import type { Aim } from "./rows";
import type { BenchServer } from "./server";
import { timeOfRead } from "./timed-reads";

const USERS = 50_000;
const AT_A_TIME = 100_000;
/** The tables grow a thousand times and more. */
const AIMS: { ratio: Aim; aim: Aim } = { ratio: ["≤", 20], aim: ["<", 200] };

export async function consoleLists({ server, report }: Bench) {
  const reads = await measureConsole(server, await signIn(server, phones.administrator));
  for (const { path, milliseconds, before } of reads) {
    report({
      what: `管理后台最慢的读取，100000 个任务、1000000 条流水、200000 笔提现：${path}`,
      measured: milliseconds,
      unit: "ms",
      baseline: [before, "加入这些记录之前"],
      // The reconciliation has to read every entry.
      ...(!path.includes("reconciliation") && AIMS),
    });
  }
}

/** The five dearest of all the console's lists and sums, each beside what it took with the sample data alone. */
async function measureConsole({ db, address }: BenchServer, { token }: AuthSession, most = 5) {
  // The same session and settings serve both passes, so the two times of a path differ by the data
  // alone.
  const timed = (path: string) => timeOfRead(address, path, token, 3);
  const reads: { path: string; before: number; milliseconds: number }[] = [];
  for (const path of await consoleReads()) reads.push({ path, before: await timed(path), milliseconds: 0 });
  await fillBooks(db);
  // One after the other, since reads that run together would slow each other down.
  for (const read of reads) read.milliseconds = await timed(read.path);
  return reads.sort((a, b) => b.milliseconds - a.milliseconds).slice(0, most);
}

/**
 * Values for query parameters that a route insists on; a required name that is not listed here
 * gets "all". A new route whose parameter takes neither needs an entry.
 */
const required: Record<string, string> = {
  days: "30",
  q: "用户_12",
  status: "pending",
  entityType: "product",
};

/** Each list as it opens, far back, searched for a name, and for a month long past. */
async function consoleReads() {
  // The copies spread over 365 days, so the window from 200 to 170 days ago lies well inside them
  // and holds about 82000 of the million ledger entries. Of the copied users, 1111 have a name
  // that begins with 用户_12.
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  const variants = [{ offset: "2000" }, { q: "用户_12" }, { from: daysAgo(200), to: daysAgo(170) }];
  // A colon marks a parameter within the path, for which there would be no value, so such routes
  // are left out.
  return (await allRoutes())
    .filter(({ method, url }) => method === "GET" && /^\/admin\/[^:]*$/.test(url))
    .flatMap(({ url, schema }) => {
      const query: { properties?: object; required?: string[] } = schema?.querystring ?? {};
      const needed = Object.fromEntries(
        (query.required ?? []).map((name) => [name, required[name] ?? "all"]),
      );
      // A variant is used only if the route knows all its parameters. A route with `offset` and
      // `q` but no `from` gives three addresses: the plain one, the far one and the search.
      const fitting = variants.filter((variant) =>
        Object.keys(variant).every((name) => name in (query.properties ?? {})),
      );
      return [{}, ...fitting].map((variant) => {
        const pairs = Object.entries({ ...needed, ...variant }).map((pair) => pair.join("="));
        return `${url}?${pairs.join("&")}`;
      });
    });
}

/** A year of a busy platform. The rows are read like any other, but do not add up. */
async function fillBooks(db: Database) {
  // Builds SQL for a fixed UUID out of a number: 255 ends in 0000000000ff. Tables filled
  // separately can therefore point at each other's rows without looking them up.
  const idOf = (number: string) => `('01000000-0000-7000-8000-' || lpad(to_hex(${number}), 12, '0'))::uuid`;
  // Runs from 1 to 50000 and then begins again, so that it always meets a copied user: n = 50000
  // gives user 1.
  const user = idOf(`n % ${USERS} + 1`);

  /** Copies a sample row. `changes` are SQL over the copy's number `n` and its time `at`. */
  async function copy(table: string, count: number, changes: Record<string, string>) {
    const values = { created_at: "at", ...changes };
    // PostgreSQL refuses explicit values for generated columns, so these are not copied.
    const { rows } = await db.execute<{ name: string }>(sql`SELECT column_name AS name
      FROM information_schema.columns WHERE table_name = ${table} AND is_generated = 'NEVER'`);
    const names = rows.map(({ name }) => name);
    // Keeps the order of the names, as the INSERT matches the two lists by position. Columns
    // without a change take the sample's value; a change that names no column is silently dropped.
    const columns = names.map((name) => new Map(Object.entries(values)).get(name) ?? `sample."${name}"`);
    for (let first = 1; first <= count; first += AT_A_TIME) {
      // SET LOCAL ends with its transaction, so every batch has to set both again. As foreign keys
      // go unchecked, tables can be filled side by side, even the ledger before its users.
      await db.transaction(async (tx) => {
        // Without checking foreign keys it takes a third of the time.
        await tx.execute(sql`SET LOCAL session_replication_role = replica; SET LOCAL statement_timeout = 0`);
        // The oldest row is the pattern. In a later batch that may itself be a copy, which does no
        // harm, since its unchanged columns equal the sample's. An empty table stays empty. The
        // time grows with the number: half of the count lies 182.5 days back, the last one is now.
        await tx.execute(
          sql.raw(`INSERT INTO ${table} ("${names.join('", "')}") SELECT ${columns.join(", ")}
            FROM (SELECT * FROM ${table} ORDER BY created_at LIMIT 1) sample,
              generate_series(${first}, ${Math.min(count, first + AT_A_TIME - 1)}) n,
              LATERAL (SELECT now() - interval '365 days' * (1 - n::float8 / ${count}) AS at) times`),
        );
      });
    }
  }

  const id = idOf("n");
  // Picks by the copy's number, so several columns of one row agree: withdrawal 400 is pending and
  // has neither a decision time nor a reference. Of 200000 withdrawals 1000 are pending.
  const every = (nth: number, rare: string, usual: string) =>
    `CASE WHEN n % ${nth} = 0 THEN ${rare} ELSE ${usual} END`;
  await Promise.all([
    copy("ledger", 1_000_000, {
      id,
      user_id: user,
      source_key: "'bench:' || n",
      kind: every(5, "'recharge_confirmed'", "'task_reward_received'"),
    }),
    copy("users", USERS, {
      ...{ id, person_id: id, role: "'user'", identity_digest: "NULL", phone_digest: "NULL" },
      // No real user number has a letter.
      ...{
        public_id: "'x' || lpad(n::text, 5, '0')",
        phone: "(15000000000 + n)::text",
        display_name: "'用户_' || n",
      },
    }),
    copy("tasks", 100_000, {
      id,
      publisher_id: user,
      title: "'体验任务 ' || n",
      status: every(200, "'platform_review'", "'ended'"),
    }),
    copy("withdrawals", 200_000, {
      id,
      user_id: user,
      status: every(200, "'pending'", "'paid'"),
      decided_at: every(200, "NULL", "at"),
      provider_reference: every(200, "NULL", "n::text"),
    }),
  ]);
  // Wallets and memberships go to every copied user, stock to the first half of them. Revenue and
  // audit entries refer to the 100000 copied tasks, five to each.
  await Promise.all([
    copy("wallets", USERS, { user_id: id }),
    copy("memberships", USERS, { user_id: id }),
    copy("stock", USERS / 2, { id, user_id: id, updated_at: "at", expires_at: "NULL" }),
    copy("revenue", 500_000, { id, source_id: id, task_id: idOf("n % 100000 + 1") }),
    copy("audit", 500_000, { id, entity_id: `${idOf("n % 100000 + 1")}::text` }),
    copy("product_orders", 50_000, { id, user_id: user, order_no: "n::text", paid_at: "at" }),
  ]);
  // Sums kept from before would lack the copied entries, so they are dropped and added up anew.
  await db.execute(sql`DELETE FROM day_sums`);
  await addUpPastDays(db);
  // Brings the planner's statistics up to date after the bulk inserts. VACUUM cannot run inside a
  // transaction, so this goes straight to the database.
  await db.execute(sql`VACUUM ANALYZE`);
}
