import { inArray, lte } from "drizzle-orm";
import { clock } from "../base/clock";
import { tellOutage } from "../base/outages";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import type { Database } from "../database/connection";
import { tellFault } from "../database/faults";
import { textMessages } from "../database/schema";
import { maySoonBeSent, smsChannel, smsTemplates } from "../outside/sms";

const AT_ONCE = 100;
const TRIED_FOR_MS = 3_600_000;

type TextMessage = typeof textMessages.$inferSelect;

/**
 * Each is taken out before it is sent, so none comes twice. What the service cannot take yet is put back for an hour.
 * Any other that fails is lost: the app has the same news.
 */
export function sendTextMessages(settings: Settings) {
  const send = async ({ phone, subject, text }: TextMessage) => smsChannel(settings)(phone, subject, text);

  return async function dueTextMessages(db: Database) {
    const again: TextMessage[] = [];
    for (;;) {
      const due = db
        .select({ id: textMessages.id })
        .from(textMessages)
        .where(lte(textMessages.sendAt, clock.now()))
        .orderBy(textMessages.sendAt)
        .limit(AT_ONCE);
      const taken = await db.delete(textMessages).where(inArray(textMessages.id, due)).returning();
      const news = taken.filter(({ subject }) => subject in smsTemplates);
      const tried = news.map((message) =>
        send(message).then(
          () => null,
          (error) => ({ message, error }),
        ),
      );
      const failed = (await Promise.all(tried)).filter((failure) => failure !== null);
      for (const { message, error } of failed) {
        // Without a service there is one for each piece of news.
        if (error instanceof Refusal) tellOutage(error.message);
        else tellFault("a text message", error);
        const isLate = clock.now().getTime() - message.sendAt.getTime() > TRIED_FOR_MS;
        if (maySoonBeSent(error) && !isLate) again.push(message);
      }
      // While nothing gets through, the rest is left to the next round.
      if (taken.length < AT_ONCE || failed.length === taken.length) break;
    }
    if (again.length > 0) await db.insert(textMessages).values(again);
  };
}
