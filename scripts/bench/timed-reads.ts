import type { Id } from "../../contract/common";
import { openSession } from "../../server/account/sessions";
import { median } from "./measurement";
import type { BenchServer } from "./server";

/** Signs a user in. The function then gives the milliseconds of a read: the middle of several rounds. */
export async function timedReads({ db, settings, address }: BenchServer, userId: Id<"user">) {
  const from = { deviceId: null, networkAddress: "127.0.0.1", userAgent: "", settings };
  const { token } = await db.transaction((tx) => openSession(tx, userId, from));
  return async (path: string) => {
    const times: number[] = [];
    while (times.length < 41) {
      const start = performance.now();
      const reply = await fetch(`${address}/api/v1${path}`, {
        headers: { Authorization: `Bearer ${token}` },
      });
      const text = await reply.text();
      if (!reply.ok) throw new Error(text);
      times.push(performance.now() - start);
    }
    return median(times);
  };
}
