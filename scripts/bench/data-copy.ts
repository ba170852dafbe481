import { eq } from "drizzle-orm";
import { openSession } from "../../server/account/sessions";
import { only } from "../../server/database/connection";
import { applications } from "../../server/database/schema";
import { longestWait } from "./longest-wait";
import type { Bench, Row } from "./measurement";
import { fillBusyPublisher } from "./publisher-reads";
import type { BenchServer } from "./server";

export async function dataCopy({ server }: Bench): Promise<Row[]> {
  const copy = await measureDataCopy(server, 10_000);
  return [
    {
      what: "个人数据副本，10000 条记录：生成 / 读取 / 其间他人的最慢请求",
      measured: `${copy.makeMs.toFixed(0)} / ${copy.readMs.toFixed(0)} / ${copy.longestWaitMs.toFixed(0)} ms`,
      baseline: `${copy.usualWaitMs.toFixed(0)} ms，无人生成副本时的最慢请求`,
      aim: "< 5 秒，不耽误他人",
    },
  ];
}

/** The copy of a worker with so many paid orders, and how long others wait meanwhile. */
async function measureDataCopy({ db, settings, address }: BenchServer, records: number) {
  const nobody = { phone: null, passwordHash: "" };
  // A hundred of the publisher's orders are other people's.
  const { paid } = await fillBusyPublisher(db, settings, nobody, records + 100);
  const { memberId } = await only(db.select().from(applications).where(eq(applications.id, paid)));
  const from = { deviceId: null, networkAddress: "127.0.0.1", userAgent: "", settings };
  const { token } = await db.transaction((tx) => openSession(tx, memberId, from));

  async function ask(path: string, body?: object) {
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
  const waiting = longestWait(address, () => isOver);
  const made = await ask("/account/data-exports", { format: "json", idempotencyKey: "bench" });
  const read = await ask(`/account/data-exports/${JSON.parse(made.text).export.id}`).finally(
    () => (isOver = true),
  );
  const longestWaitMs = await waiting;
  const copied = JSON.parse(read.text).data.applications.length;
  if (copied !== records) throw new Error(`the copy holds ${copied} of ${records} orders`);
  const calmUntil = performance.now() + made.ms + read.ms;
  const usualWaitMs = await longestWait(address, () => performance.now() > calmUntil);
  return { makeMs: made.ms, readMs: read.ms, longestWaitMs, usualWaitMs };
}
