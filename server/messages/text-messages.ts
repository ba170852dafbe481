import { setTimeout as sleep } from "node:timers/promises";
import { inArray, lte } from "drizzle-orm";
import { clock } from "../base/clock";
import type { Settings } from "../base/settings";
import type { Database } from "../database/connection";
import { textMessages } from "../database/schema";
import { smsChannel } from "../outside/sms";

const AT_ONCE = 100;
const GIVEN_UP_MS = 5000;

/** Each is taken out before it is sent, so none comes twice. One that fails is lost: the app has the same news. */
export function sendTextMessages(settings: Settings) {
  async function send({ phone, subject, text }: typeof textMessages.$inferSelect) {
    // Before the timer: where no provider is connected this throws, and nobody would take the timer's failure.
    const sent = smsChannel(settings)(phone, subject, text);
    const givenUp = sleep(GIVEN_UP_MS, undefined, { ref: false }).then(() => {
      throw new Error("no answer");
    });
    await Promise.race([sent, givenUp]);
  }

  return async function dueTextMessages(db: Database) {
    for (;;) {
      const due = db
        .select({ id: textMessages.id })
        .from(textMessages)
        .where(lte(textMessages.sendAt, clock.now()))
        .orderBy(textMessages.sendAt)
        .limit(AT_ONCE);
      const taken = await db.delete(textMessages).where(inArray(textMessages.id, due)).returning();
      const failed = (await Promise.allSettled(taken.map(send))).filter((sent) => sent.status === "rejected");
      if (failed[0]) console.error(`${failed.length} text messages not sent: ${failed[0].reason}`);
      // Deadlines wait for the end of this: while nothing gets through, the rest is left to the next round.
      if (taken.length < AT_ONCE || failed.length === taken.length) return;
    }
  };
}
