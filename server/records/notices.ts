import { and, count, eq, gt, gte, inArray, ne, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { MessageType, NoticeSubject, Severity } from "../../contract/notifications";
import { chinaMinute, startOfChinaDay } from "../../rules/china-time";
import { afterQuietHours } from "../../rules/preferences";
import { quoted } from "../../rules/quotation";
import { clock } from "../base/clock";
import { idsSince } from "../base/ids";
import type { Tx } from "../database/connection";
import { notices, textMessages, users } from "../database/schema";

export { quoted };

interface Notice {
  type: MessageType;
  severity?: Severity;
  title: string;
  body: string;
  entityType?: NoticeSubject;
  entityId?: string;
  /** The reader loses something unless they act in time. */
  startsDeadline?: boolean;
  /** An answer to the reader's own question, which comes also to who has switched notices off */
  wasAskedFor?: boolean;
  /** Worth an SMS although no deadline starts */
  alsoBySms?: boolean;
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
  await writeTextMessages(
    tx,
    told.filter(({ key }) => !key || newKeys.has(key)),
  );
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
    ({ reader, type, startsDeadline, wasAskedFor }) =>
      type === "security" || startsDeadline || wasAskedFor || reader.preferences.inAppEnabled,
  );
  if (wanted.length === 0) return new Set();
  const written = await tx
    .insert(notices)
    .values(wanted)
    .onConflictDoNothing({ target: notices.key })
    .returning({ key: notices.key });
  return new Set(written.map(({ key }) => key));
}

async function writeTextMessages(tx: Tx, told: Told[]) {
  const texts = told.flatMap((event) => {
    const text = textMessageOf(event, event.reader);
    return text ? [{ ...text, kind: event.type === "security" ? event.type : event.title }] : [];
  });
  if (texts.length === 0) return;
  const toldEnough = await toldTooOften(
    tx,
    texts.map(({ userId }) => userId),
  );
  const wanted = texts.filter(({ userId, kind }) => !toldEnough.has(userId + kind));
  if (wanted.length > 0) await tx.insert(textMessages).values(wanted);
}

/**
 * Of each title, and of all warnings together: two accounts that play into each other's hands can cause any number of
 * events, and each SMS costs money.
 */
const SMS_A_DAY = 10;

async function toldTooOften(tx: Tx, ids: Id<"user">[]) {
  const today = startOfChinaDay(clock.now());
  const kind = sql<string>`CASE ${notices.type} WHEN 'security' THEN 'security' ELSE ${notices.title} END`;
  const rows = await tx
    .select({ userId: notices.userId, kind })
    .from(notices)
    .where(
      and(
        inArray(notices.userId, ids),
        eq(notices.channel, "user"),
        gte(notices.id, idsSince(today)),
        gte(notices.createdAt, today),
      ),
    )
    .groupBy(notices.userId, kind)
    .having(gt(count(), SMS_A_DAY));
  return new Set(rows.map(({ userId, kind }) => userId + kind));
}

function textMessageOf(notice: Notice, { id: userId, phone, preferences }: Reader) {
  if (!phone) return null;
  const now = clock.now();
  if (notice.type === "security") {
    if (!preferences.securitySmsEnabled) return null;
    return { userId, phone, subject: "安全提醒" as const, text: notice.body, sendAt: now };
  }
  if (!preferences.smsEnabled || !(notice.startsDeadline || notice.alsoBySms)) return null;
  // Without the body: it may quote another user, who must not send links under the platform's name.
  const text = `${notice.title}，请打开榕帆集查看。`;
  const sendAt = afterQuietHours(preferences, now);
  // In the morning "23:10" tells how much of a deadline is left.
  const happened = sendAt > now ? `${chinaMinute(now)} ` : "";
  return { userId, phone, subject: "业务提醒" as const, text: happened + text, sendAt };
}

/** Tells every administrator, each with a read mark of their own. */
export async function notifyAdministrators(tx: Tx, notice: Omit<Notice, "key">) {
  const administrators = await tx
    .select({ id: users.id })
    .from(users)
    .where(and(eq(users.role, "admin"), eq(users.status, "active")));
  if (administrators.length === 0) return;
  await tx
    .insert(notices)
    .values(administrators.map(({ id }) => ({ userId: id, channel: "admin" as const, ...notice })));
}
