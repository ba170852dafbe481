/*
 * Measures making and reading a personal data copy with ten thousand records, and what this costs
 * everybody else. While the two requests run, a loop keeps asking the server for its health and
 * remembers the slowest answer. The same loop then runs on the idle server for comparison.
 */
import { eq } from "drizzle-orm";
import { only } from "../../server/database/connection";
import { applications } from "../../server/database/schema";
import { longestWait, waitRow } from "./longest-wait";
import { type Bench, openSessionOf } from "./measurement";
import { fillBusyPublisher } from "./publisher-reads";
import type { BenchServer } from "./server";

export async function dataCopy({ server, report }: Bench) {
  const copy = await measureDataCopy(server, 10_000);
  const what = "个人数据副本，10000 条记录";
  report({ what: `${what}：生成`, measured: copy.makeMs, unit: "ms", aim: ["<", 5000] });
  report({ what: `${what}：读取`, measured: copy.readMs, unit: "ms", aim: ["<", 5000] });
  report(waitRow("生成和读取副本", copy.longestWaitMs, copy.usualWaitMs));
}

/** The copy of a worker with so many paid orders, and how long others wait meanwhile. */
async function measureDataCopy(server: BenchServer, records: number) {
  const { db, settings, address } = server;
  const nobody = { phone: null, passwordHash: "" };
  // A hundred of the publisher's orders are other people's.
  const { paid } = await fillBusyPublisher(db, settings, nobody, records + 100);
  // The records belong to the member behind the paid order, not to the publisher, so it is the
  // member who needs the session.
  const { memberId } = await only(db.select().from(applications).where(eq(applications.id, paid)));
  const token = await openSessionOf(memberId, server);

  async function ask(path: string, body?: object) {
    // The clock stops only after the whole body has arrived, so the transfer counts too.
    const start = performance.now();
    const reply = await fetch(`${address}/api/v1${path}`, {
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      ...(body && { method: "POST", body: JSON.stringify(body) }),
    });
    const text = await reply.text();
    if (!reply.ok) throw new Error(text);
    return { text, ms: performance.now() - start };
  }

  let isOver = false;
  // Not awaited here: the loop has to run beside the two requests and ends once the flag is set.
  const waiting = longestWait(address, () => isOver);
  const made = await ask("/account/data-exports", { format: "json", idempotencyKey: "bench" });
  // The flag is set even if this read fails, or the loop would never end.
  const read = await ask(`/account/data-exports/${JSON.parse(made.text).export.id}`).finally(
    () => (isOver = true),
  );
  const longestWaitMs = await waiting;
  // Guards against measuring a copy that is fast because it is incomplete.
  const copied = JSON.parse(read.text).data.applications.length;
  if (copied !== records) throw new Error(`the copy holds ${copied} of ${records} orders`);
  // A longer watch is likelier to catch a slow answer, so the calm one lasts as long as the work
  // did: 800 ms and 200 ms of work give one second.
  const calmUntil = performance.now() + made.ms + read.ms;
  const usualWaitMs = await longestWait(address, () => performance.now() > calmUntil);
  return { makeMs: made.ms, readMs: read.ms, longestWaitMs, usualWaitMs };
}
