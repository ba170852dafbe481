/*
 * Runs the real server as a child process, kills it in the middle of many concurrent writes,
 * starts it again on the same port, database and data folder, and then checks that the books still
 * agree. `killAfter` watches the number of answers that `persist` counts, while `write` and
 * `persist` repeat requests until one is answered. The tests share `running`, `answered` and the
 * port, so they have to run one after another.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ServerApplication } from "../contract/applications";
import type { Payment } from "../contract/wallet";
import { freePort } from "./database/local-postgres";
import { findMismatches } from "./money/invariants";
import { newPayee } from "./money/money-testing";
import { uploadedProof } from "./tasks/order-testing";
import { openTestServer, type TestUser } from "./testing";

/**
 * Also the number of slots per task, so that the workers fill each task exactly and it ends.
 */
const WORKERS = 32;
/**
 * The number of tasks, each of which every worker does once.
 */
const ROUNDS = 2;

const database = await openTestServer();
// Where there is a user already, the server starts without filling in its sample.
const publisher = await database.newUser();
/**
 * Handed to every server that is spawned, so the restarted one finds the files of the killed one.
 */
const dataDir = mkdtempSync(join(tmpdir(), "load-"));
/**
 * Chosen once, so that requests repeated after the restart still reach the server.
 */
const port = await freePort(0);
/**
 * The latest server; `start` replaces it, and `kill` ends whichever it holds.
 */
let running: ChildProcess;
beforeAll(start, 60_000);
afterAll(async () => {
  // The server must be gone before its data folder is removed.
  await kill();
  rmSync(dataDir, { recursive: true, force: true });
});

test("a server that is killed under load has lost and doubled nothing", async () => {
  const tasks = await Promise.all(
    Array.from({ length: ROUNDS }, () =>
      database.publish({ publisherId: publisher.id, totalSlots: WORKERS }),
    ),
  );
  const workers = await Promise.all(Array.from({ length: WORKERS }, () => database.newUser()));
  // Each worker needs three answers per task, 32 * 2 * 3 = 192 in all, so a kill after 64 falls
  // well inside the work.
  const restarted = killAfter(WORKERS * ROUNDS);

  const work = async (worker: TestUser, index: number) => {
    for (const round of tasks.keys()) {
      // Each worker begins with another task, so that all of them are busy at once.
      const task = tasks[(index + round) % ROUNDS] as (typeof tasks)[number];
      const signedUp = await write(worker, `/tasks/${task.id}/applications`, { expectedTaskVersion: 1 });
      const { id } = signedUp.application;
      const submitted = await write(worker, `/applications/${id}/submissions`, {
        proofs: [await uploadedProof(database.db, worker.id)],
        note: "完成",
        stepValues: [],
        expectedRevision: 0,
      });
      // Still revision 1 if the submission was sent twice: a repeat must not count as another one.
      expect(submitted.application).toMatchObject({ id, status: "pending", revision: 1 });
      const review = { decision: "approve", expectedRevision: 1 };
      const approved = await write(publisher, `/publisher/applications/${id}/review`, review);
      expect(approved.application).toMatchObject({ id, status: "approved", payoutCents: 180 });
    }
  };
  // The restart is awaited along with the work, so a server that fails to come back fails the test
  // at once instead of leaving the workers to retry until the timeout.
  await Promise.all([...workers.map(work), restarted]);

  expect(await findMismatches(database.db)).toEqual([]);
  for (const worker of workers) {
    const { account, ledger } = (await worker.ask("GET", "/wallet")).json();
    // Two payouts of 180 make 360, in exactly two ledger entries; a doubled payout would show in
    // both figures.
    expect([account.income_balance_cents, ledger.length]).toEqual([ROUNDS * 180, ROUNDS]);
  }
  const { items } = (await publisher.ask("GET", "/publisher/tasks")).json();
  expect(items).toHaveLength(ROUNDS);
  for (const task of items) {
    expect(task).toMatchObject({
      status: "ended",
      availableSlots: 0,
      completedCount: WORKERS,
      refundedCents: 0,
    });
  }
}, 180_000);

test("money that is on its way when the server is killed arrives once", async () => {
  const users = await Promise.all(
    Array.from({ length: 50 }, () => newPayee(database, { incomeCents: 10_000 })),
  );
  // Each user needs four answers: top-up, payment return, transfer and withdrawal. The kill after
  // 50 of 200 thus hits users at different steps.
  const restarted = killAfter(users.length);

  const use = async (user: (typeof users)[number]) => {
    const topUp = async () => {
      const { payment } = await write<{ payment: Payment }>(user, "/wallet/topups", { amount: "20" });
      await persist(`/payments/${payment.id}/return?result=paid`);
    };
    // These two change the same wallet at once. The withdrawal below has to wait for them, as it
    // draws on the bounty balance that they fill.
    await Promise.all([topUp(), write(user, "/wallet/transfers/income-to-bounty", { amount: "10.01" })]);
    const { bindingId } = user;
    await write(user, "/wallet/withdrawals", { walletType: "bounty", bindingId, amount: "15" });
    const { account } = (await user.ask("GET", "/wallet")).json();
    // In cents: income 10,000 - 1,001 = 8,999; bounty 2,000 + 1,001 - 1,500 = 1,501; the 1,500
    // withdrawn stays frozen while it waits.
    expect(account).toMatchObject({
      income_balance_cents: 8_999,
      bounty_balance_cents: 1_501,
      frozen_cents: 1_500,
    });
  };
  await Promise.all([...users.map(use), restarted]);
  expect(await findMismatches(database.db)).toEqual([]);
}, 180_000);

let answered = 0;

/** Kills the server once it has given so many answers, and starts it again. */
function killAfter(answers: number): Promise<void> {
  // Starts the count anew for each test, so this has to be called before the requests that it
  // should count.
  answered = 0;
  return new Promise((resolve, reject) => {
    const timer = setInterval(() => {
      if (answered < answers) return;
      // Cleared before the kill, or the next tick would kill the server a second time.
      clearInterval(timer);
      kill().then(start).then(resolve, reject);
    }, 5);
  });
}

/** As the app does it: a write without an answer is sent again, with the same key. */
async function write<Reply = { application: ServerApplication }>(
  user: TestUser,
  path: string,
  body: object,
): Promise<Reply> {
  // The body, with its random key, is serialized once, before `persist` begins to repeat it. A key
  // made per attempt would turn each repeat into a new write.
  const text = await persist(path, {
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      "X-Device-Id": "test-device-0123456789",
      Authorization: `Bearer ${user.token}`,
    },
    body: JSON.stringify({ ...body, idempotencyKey: crypto.randomUUID() }),
  });
  return JSON.parse(text);
}

/** Asks until there is an answer. */
async function persist(path: string, request?: RequestInit): Promise<string> {
  // Has no limit of its own; the timeout of the test ends it if the server stays away.
  for (;;) {
    // The text is read inside the same chain, so a connection that breaks halfway through an
    // answer counts as no answer too.
    const reply = await fetch(`http://127.0.0.1:${port}/api/v1${path}`, request)
      .then(async (response) => ({ status: response.status, text: await response.text() }))
      .catch(() => null);
    if (reply) {
      // Any other status throws and is not retried, so a repeated write has to be answered with
      // 200 as well.
      expect(reply).toMatchObject({ status: 200 });
      answered++;
      return reply.text;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

test("a second server on the same port ends and names the port", async () => {
  const second = spawnServer();
  // Listened for before the exit is awaited, since the message would otherwise have passed
  // already.
  const complaint = once(second.stderr as NonNullable<ChildProcess["stderr"]>, "data");
  // Exit code 1 and no signal: the server ended by itself.
  expect(await once(second, "exit")).toEqual([1, null]);
  expect(String(await complaint)).toContain(`Port ${port} is taken`);
}, 60_000);

async function start() {
  running = spawnServer();
  running.stderr?.pipe(process.stderr);
  // The first output on stdout counts as ready. An exit before that rejects; the exit at a later
  // kill changes nothing, because the race is settled by then.
  await Promise.race([
    once(running.stdout as NonNullable<ChildProcess["stdout"]>, "data"),
    once(running, "exit").then(() => Promise.reject(new Error("the server did not start"))),
  ]);
}

function spawnServer() {
  // Both servers of a test get the same database, key and folder. NODE_ENV is emptied so that the
  // child does not inherit the value of the test run.
  return spawn(process.execPath, ["--import", "tsx", "server/main.ts"], {
    env: {
      ...process.env,
      NODE_ENV: "",
      HOST: "127.0.0.1",
      PORT: String(port),
      PROCESSES: "2",
      DATABASE_URL: database.settings.databaseUrl,
      ENCRYPTION_KEY: database.settings.encryptionKey.toString("hex"),
      DATA_DIR: dataDir,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
}

async function kill() {
  // An ended process emits no further `exit`, and waiting for one would hang.
  if (running.exitCode !== null || running.signalCode !== null) return;
  // SIGKILL cannot be handled, so the orderly stop in the server's main module does not run.
  running.kill("SIGKILL");
  await once(running, "exit");
}
