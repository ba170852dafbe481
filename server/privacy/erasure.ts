import {
  and,
  arrayContains,
  arrayOverlaps,
  eq,
  inArray,
  isNotNull,
  or,
  type SQLWrapper,
  sql,
} from "drizzle-orm";
import type { Id } from "../../contract/common";
import { defaultPreferences } from "../../rules/preferences";
import { endSessions } from "../account/sessions";
import { clock } from "../base/clock";
import type { Tx } from "../database/connection";
import { inPortions } from "../database/portions";
import {
  applications,
  caseStatements,
  cases,
  challenges,
  dataExports,
  defaultSettings,
  deletions,
  discoverPosts,
  files,
  idempotency,
  identityChecks,
  isOfCase,
  marks,
  messages,
  notices,
  payoutBindings,
  sessions,
  submissions,
  tasks,
  textMessages,
  tickets,
  UNREAD,
  users,
  withdrawals,
} from "../database/schema";
import { releaseFiles } from "../files/unused-files";
import { standingChanged } from "../growth/standing";
import { picturePath } from "../http/picture-address";
import { disputedWith, openedBy, statedBy } from "./own-words";

type Account = typeof users.$inferSelect;
type UserId = Id<"user">;

/** Replaces texts that others can still see. */
const GONE = "内容已随账号注销删除";
const NOTHING = Buffer.alloc(0);

/**
 * Takes everything personal out of an account. Tasks, orders, decisions and the books stay, without a name, and so
 * do the digests and device ids that tell who comes back. Gives the files that are to be deleted after the commit.
 */
export async function eraseAccount(tx: Tx, account: Account): Promise<Id<"file">[]> {
  // First what is found through records that go later.
  await eraseQuotations(tx, account.id);
  await eraseReplies(tx, account);
  const released = await releaseUsersFiles(tx, account.id);
  await eraseWords(tx, account.id);
  await eraseFromTasks(tx, account.id);
  await erasePerson(tx, account);
  return released;
}

const ticketsOf = (tx: Tx, id: UserId) =>
  tx.select({ id: tickets.id }).from(tickets).where(eq(tickets.userId, id));

/** What others were told of the user. */
async function eraseQuotations(tx: Tx, id: UserId) {
  const ownRecords = [
    tx
      .select({ id: cases.id })
      .from(cases)
      .where(or(openedBy(id), disputedWith(id))),
    tx.select({ id: payoutBindings.id }).from(payoutBindings).where(eq(payoutBindings.userId, id)),
    ticketsOf(tx, id),
  ];
  for (const records of ownRecords) {
    const isAbout = sql`${notices.entityId} IN (SELECT id::text FROM ${records} own)`;
    await tx
      .update(notices)
      .set({ body: GONE })
      .where(and(isAbout, isOfCase(notices)));
  }
}

/** The keys of others stay taken: a late repetition is refused, and never carried out a second time. */
async function eraseReplies(tx: Tx, { id, publicId }: Account) {
  const disputes = and(eq(cases.type, "order_dispute"), or(eq(cases.userId, id), eq(cases.targetId, id)));
  const disputed = await tx.select({ orderId: cases.applicationId }).from(cases).where(disputes);
  const names = [publicId, ...disputed.flatMap(({ orderId }) => orderId ?? [])];
  // Six digits could be anything, so the user number counts only as a "publicId", "memberPublicId" or the like.
  const patterns = sql.param(names.map((name) => `%Id":"${name}"%`));
  const isNamed = or(
    arrayOverlaps(idempotency.names, names),
    and(
      arrayContains(idempotency.names, [UNREAD]),
      sql`${idempotency.reply}::text LIKE ANY (${patterns}::text[])`,
    ),
  );
  await tx.update(idempotency).set({ reply: {}, bodyHash: NOTHING, names: [] }).where(isNamed);
  await tx.delete(idempotency).where(eq(idempotency.userId, id));
}

/** The user's own, what staff attached to the tickets, and publishers' workbooks that list the user's orders. */
async function releaseUsersFiles(tx: Tx, id: UserId) {
  const isPaid = and(eq(applications.memberId, id), eq(applications.status, "approved"));
  const doneTasks = tx.select({ id: applications.taskId }).from(applications).where(isPaid);
  const listsUser = and(isNotNull(dataExports.fileId), inArray(dataExports.taskId, doneTasks));
  const workbooks = tx.select({ id: dataExports.fileId }).from(dataExports).where(listsUser);
  const attached = tx
    .select({ id: sql`unnest(${messages.files})` })
    .from(messages)
    .where(inArray(messages.threadId, ticketsOf(tx, id)));

  const released = [
    ...(await releaseFiles(tx, eq(files.ownerId, id))),
    ...(await releaseFiles(tx, inArray(files.id, workbooks))),
    ...(await releaseFiles(tx, inArray(files.id, attached))),
  ];
  await tx.update(dataExports).set({ fileId: null, expiresAt: clock.now() }).where(listsUser);
  await tx.delete(dataExports).where(eq(dataExports.userId, id));
  return released.map((file) => file.id);
}

async function eraseWords(tx: Tx, id: UserId) {
  const gone = { content: GONE, files: [] };
  const writtenIn = (place: typeof messages.$inferSelect.threadType) =>
    and(eq(messages.authorId, id), eq(messages.threadType, place));
  // Tickets first: an answer that staff are sending comes before this, or finds the ticket closed.
  await tx
    .update(tickets)
    .set({
      subject: GONE,
      resolution: "",
      ratingComment: "",
      status: "closed",
      version: sql`${tickets.version} + 1`,
    })
    .where(eq(tickets.userId, id));
  await tx
    .update(messages)
    .set({ ...gone, type: "text" })
    .where(writtenIn("conversation"));
  await tx
    .update(messages)
    .set({ ...gone, removedAt: clock.now() })
    .where(writtenIn("discover_post"));
  await tx.update(messages).set(gone).where(writtenIn("ticket"));
  // The answers too: staff repeat names and numbers.
  await tx
    .update(messages)
    .set(gone)
    .where(inArray(messages.threadId, ticketsOf(tx, id)));

  await tx.update(cases).set({ reason: GONE, evidence: [] }).where(openedBy(id));
  await tx.update(caseStatements).set({ text: GONE, evidence: [] }).where(statedBy(tx, id));
  const ownOrders = tx
    .select({ id: applications.id })
    .from(applications)
    .where(eq(applications.memberId, id));
  await tx
    .update(submissions)
    .set({ note: "", stepValues: [], proofFiles: [] })
    .where(inArray(submissions.applicationId, ownOrders));
  await tx
    .update(discoverPosts)
    .set({ title: GONE, content: "", payload: {} })
    .where(eq(discoverPosts.authorId, id));
  await tx.update(deletions).set({ reason: "" }).where(eq(deletions.userId, id));
}

/** Some hundred thousand in one statement would take longer than the database lets any take. */
const ORDERS_AT_ONCE = 5000;

/** A publisher's settings and pictures go from his tasks, the pictures also from what each sign-up has kept of them. */
async function eraseFromTasks(tx: Tx, id: UserId) {
  const withoutPictures = (json: SQLWrapper) =>
    sql`regexp_replace(${json}::text, ${`"${picturePath("[0-9a-f-]+")}"`}, '""', 'g')::jsonb`;
  await tx
    .update(tasks)
    .set({ content: withoutPictures(tasks.content), settings: defaultSettings })
    .where(eq(tasks.publisherId, id));
  const hasPictures = sql`(${applications.taskSnapshot}::text LIKE ${`%${picturePath("%")}`}
    OR ${applications.rejectionEvidence} <> '[]')`;
  const orders = await tx
    .select({ id: applications.id })
    .from(applications)
    .where(eq(applications.publisherId, id));
  for (const some of inPortions(orders, ORDERS_AT_ONCE)) {
    const ids = some.map((order) => order.id);
    await tx
      .update(applications)
      .set({ taskSnapshot: withoutPictures(applications.taskSnapshot), rejectionEvidence: [] })
      .where(and(inArray(applications.id, ids), hasPictures));
  }
}

async function erasePerson(tx: Tx, { id, phone }: Account) {
  for (const table of [identityChecks, payoutBindings, marks, notices, textMessages]) {
    await tx.delete(table).where(eq(table.userId, id));
  }
  await tx.delete(marks).where(and(inArray(marks.type, ["follow", "blacklist"]), eq(marks.targetId, id)));
  await tx.delete(challenges).where(or(eq(challenges.userId, id), eq(challenges.phone, phone ?? "")));
  await tx.update(withdrawals).set({ payeeEnc: NOTHING }).where(eq(withdrawals.userId, id));
  await endSessions(tx, id);
  await tx.update(sessions).set({ deviceName: "", ipDigest: "" }).where(eq(sessions.userId, id));
  await tx
    .update(users)
    .set({
      status: "deleted",
      role: "user",
      displayName: "已注销用户",
      avatarId: null,
      phone: null,
      passwordHash: "",
      identityStatus: "unverified",
      realNameEnc: null,
      preferences: defaultPreferences,
    })
    .where(eq(users.id, id));
  await standingChanged(tx, id);
}
