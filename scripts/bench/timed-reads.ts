import type { Id } from "../../contract/common";
import { median, openSessionOf } from "./measurement";
import type { BenchServer } from "./server";

/** Signs a user in. The function then gives the milliseconds of a read. */
export async function timedReads(server: BenchServer, userId: Id<"user">) {
  const token = await openSessionOf(userId, server);
  return (path: string) => timeOfRead(server.address, path, token, 41);
}

/** In milliseconds: the middle of several rounds. */
export async function timeOfRead(address: string, path: string, token: string, rounds: number) {
  const times: number[] = [];
  while (times.length < rounds) {
    const start = performance.now();
    const reply = await fetch(`${address}/api/v1${path}`, { headers: { Authorization: `Bearer ${token}` } });
    const text = await reply.text();
    if (!reply.ok) throw new Error(`${path}: ${text}`);
    times.push(performance.now() - start);
  }
  return median(times);
}
