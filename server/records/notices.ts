import { and, count, eq, gt, gte, inArray, ne, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { MessageType, NoticeSubject, Severity } from "../../contract/notifications";
import { chinaClock, startOfChinaDay } from "../../rules/china-time";
import { afterQuietHours } from "../../rules/preferences";
import { quoted } from "../../rules/quotation";
import { clock } from "../base/clock";
import { idsSince } from "../base/ids";
import type { Tx } from "../database/connection";
import { notices, textMessages, users } from "../database/schema";
import type { SmsNews } from "./sms-news";

export { quoted };

/** A warning about the account always has its SMS. */
type Notice = Words & ({ type: "security"; alsoBySms: SmsNews } | { type: Exclude<MessageType, "security"> });

interface Words {
  severity?: Severity;
  title: string;
  body: string;
  entityType?: NoticeSubject;
  entityId?: string;
  /** The reader loses something unless they act in time. This is what an SMS says of it. */
  deadlineSms?: SmsNews;
  /** An answer to the reader's own question, which comes also to who has switched notices off */
  wasAskedFor?: boolean;
  /** What an SMS says, although no deadline starts */
  alsoBySms?: SmsNews;
  /** Deduplicates the notices of sweeps (event, record and time): a second one with this key is not written. */
  key?: string;
}

/** Tells a user of an event, in the event's own transaction. Security and deadlines cannot be switched off. */
export function notifyUser(tx: Tx, userId: Id<"user">, notice: Notice) {
  return notifyUsers(tx, [{ userId, ...notice }]);
}

export async function notifyUsers(tx: Tx, events: Event[]) {
  const told = await withReaders(tx, events);
  const newKeys = await writeNotices(tx, told);
  const news = told.filter(({ key }) => !key || newKeys.has(key));
  await writeTextMessages(tx, "user", news.flatMap(textMessageOf));
}

type Event = Notice & { userId: Id<"user"> };
type Told = Event & { reader: Reader };
type Reader = Pick<typeof users.$inferSelect, "id" | "phone" | "preferences">;

async function withReaders(tx: Tx, events: Event[]): Promise<Told[]> {
  const ids = events.map(({ userId }) => userId);
  const rows = await tx
    .select({ id: users.id, phone: users.phone, preferences: users.preferences })
    .from(users)
    .where(and(inArray(users.id, ids), ne(users.status, "deleted")));
  const readers = new Map(rows.map((reader) => [reader.id, reader]));
  return events.flatMap((event) => {
    const reader = readers.get(event.userId);
    return reader ? [{ ...event, reader }] : [];
  });
}

/** Gives the keys that were not there before. */
async function writeNotices(tx: Tx, told: Told[]) {
  const wanted = told.filter(
    ({ reader, type, deadlineSms, wasAskedFor }) =>
      type === "security" || deadlineSms || wasAskedFor || reader.preferences.inAppEnabled,
  );
  if (wanted.length === 0) return new Set();
  const written = await tx
    .insert(notices)
    .values(wanted)
    .onConflictDoNothing({ target: notices.key })
    .returning({ key: notices.key });
  return new Set(written.map(({ key }) => key));
}

type Channel = "user" | "admin";
type TextMessage = typeof textMessages.$inferInsert & { kind: string };

async function writeTextMessages(tx: Tx, channel: Channel, texts: TextMessage[]) {
  if (texts.length === 0) return;
  const ids = texts.map(({ userId }) => userId);
  const toldEnough = await toldTooOften(tx, channel, ids);
  const wanted = texts.filter(({ userId, kind }) => !toldEnough.has(userId + kind));
  if (wanted.length > 0) await tx.insert(textMessages).values(wanted);
}

/**
 * Of each title, and of all warnings together: two accounts that play into each other's hands can cause any number of
 * events, and each SMS costs money.
 */
const SMS_A_DAY = 10;

async function toldTooOften(tx: Tx, channel: Channel, ids: Id<"user">[]) {
  const today = startOfChinaDay(clock.now());
  const kind = sql<string>`CASE ${notices.type} WHEN 'security' THEN 'security' ELSE ${notices.title} END`;
  const rows = await tx
    .select({ userId: notices.userId, kind })
    .from(notices)
    .where(
      and(
        inArray(notices.userId, ids),
        eq(notices.channel, channel),
        gte(notices.id, idsSince(today)),
        gte(notices.createdAt, today),
      ),
    )
    .groupBy(notices.userId, kind)
    .having(gt(count(), SMS_A_DAY));
  return new Set(rows.map(({ userId, kind }) => userId + kind));
}

function textMessageOf({ reader, type, title, deadlineSms, alsoBySms }: Told): TextMessage[] {
  const { id: userId, phone, preferences } = reader;
  const text = deadlineSms ?? alsoBySms;
  if (!phone || !text) return [];
  const now = clock.now();
  if (type === "security") {
    const message = { userId, phone, subject: type, kind: type, text, sendAt: now };
    return preferences.securitySmsEnabled ? [message] : [];
  }
  if (!preferences.smsEnabled) return [];
  const sendAt = afterQuietHours(preferences, now);
  // In the morning "23:10" tells how much of a deadline is left.
  const happened = sendAt > now ? `（${chinaClock(now)}）` : "";
  return [{ userId, phone, subject: "notice", kind: title, text: text + happened, sendAt }];
}

/** Tells every administrator, each with a read mark of their own. An SMS comes whatever they have switched off. */
export async function notifyAdministrators(tx: Tx, notice: Omit<Notice, "key">) {
  const administrators = await tx
    .select({ id: users.id, phone: users.phone })
    .from(users)
    .where(and(eq(users.role, "admin"), eq(users.status, "active")));
  if (administrators.length === 0) return;
  await tx
    .insert(notices)
    .values(administrators.map(({ id }) => ({ userId: id, channel: "admin" as const, ...notice })));
  const { title: kind, alsoBySms: text } = notice;
  if (!text) return;
  const message = { subject: "notice", kind, text, sendAt: clock.now() } as const;
  const reached = administrators.flatMap(({ id: userId, phone }) =>
    phone ? [{ userId, phone, ...message }] : [],
  );
  await writeTextMessages(tx, "admin", reached);
}
