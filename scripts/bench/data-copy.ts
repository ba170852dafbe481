import { eq } from "drizzle-orm";
import { openSession } from "../../server/account/sessions";
import { createUser } from "../../server/account/users";
import { only } from "../../server/database/connection";
import { applications } from "../../server/database/schema";
import { fillBusyPublisher } from "./publisher-reads";
import type { startBenchServer } from "./server";

type BenchServer = Pick<Awaited<ReturnType<typeof startBenchServer>>, "db" | "settings" | "address">;

/** The copy of a worker with so many paid orders, while somebody else asks for a profile again and again. */
export async function measureDataCopy({ db, settings, address }: BenchServer, records: number) {
  const nobody = { phone: null, passwordHash: "" };
  // A hundred of the publisher's orders are other people's.
  const { paid } = await fillBusyPublisher(db, settings, nobody, records + 100);
  const { memberId } = await only(db.select().from(applications).where(eq(applications.id, paid)));
  const from = { deviceId: null, networkAddress: "127.0.0.1", userAgent: "", settings };
  const [owner, other] = await db.transaction(async (tx) => [
    await openSession(tx, memberId, from),
    await openSession(tx, (await createUser(tx, nobody, settings)).id, from),
  ]);

  async function ask({ token }: { token: string }, path: string, body?: object) {
    const start = performance.now();
    const reply = await fetch(`${address}/api/v1${path}`, {
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      ...(body && { method: "POST", body: JSON.stringify(body) }),
    });
    const text = await reply.text();
    if (!reply.ok) throw new Error(text);
    return { text, ms: performance.now() - start };
  }

  /** Enough of them reach the process that works on the copy. */
  async function longestWaitDuring(work: Promise<unknown>) {
    const waits: Promise<{ ms: number }>[] = [];
    const asking = setInterval(() => waits.push(ask(other, "/profile")), 10);
    await work.finally(() => clearInterval(asking));
    return Math.max(...(await Promise.all(waits)).map(({ ms }) => ms));
  }

  const quietSecond = () => longestWaitDuring(new Promise((done) => setTimeout(done, 1000)));
  await quietSecond();
  const usualWaitMs = await quietSecond();
  const making = ask(owner, "/account/data-exports", { format: "json", idempotencyKey: "bench" });
  const reading = making.then(({ text }) =>
    ask(owner, `/account/data-exports/${JSON.parse(text).export.id}`),
  );
  const longestWaitMs = await longestWaitDuring(reading);
  const copied = JSON.parse((await reading).text).data.applications.length;
  if (copied !== records) throw new Error(`the copy holds ${copied} of ${records} orders`);
  return { makeMs: (await making).ms, readMs: (await reading).ms, longestWaitMs, usualWaitMs };
}
