/*
 * Counts the approved orders of a task in a range of time and writes them into a workbook. One
 * query first settles which orders go in, their sequence and the largest number of proofs. The
 * details are then fetched batch by batch while the workbook is being compressed, so the full rows
 * need not be in memory together. Preview and export share one condition, which keeps their counts
 * alike.
 */
import { pipeline } from "node:stream/promises";
import { createDeflateRaw } from "node:zlib";
import { and, count, desc, eq, gte, inArray, lte, min, sql } from "drizzle-orm";
import { EXPORT_HOURS } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { chinaSecond } from "../../rules/china-time";
import { orderTexts } from "../../rules/workbook/order-table";
import { type Row, workbookOf } from "../../rules/workbook/workbook";
import type { Deflate, Pieces } from "../../rules/workbook/zip";
import { clock, isoOrNull } from "../base/clock";
import { type Database, only } from "../database/connection";
import { applications, submissions, type Task, users } from "../database/schema";
import { createDownloadLinks } from "../files/downloads";
import type { AnyAsked } from "../http/asked";
import { absoluteAddress } from "../http/picture-address";
import { latestSubmissions } from "./submission-reply";

/**
 * An undefined end leaves that side open.
 */
export interface Range {
  start: Date | undefined;
  end: Date | undefined;
}

/**
 * Both ends are included. An undefined condition is dropped by and().
 */
const approvedIn = (taskId: Id<"task">, { start, end }: Range) =>
  and(
    eq(applications.taskId, taskId),
    eq(applications.status, "approved"),
    start && gte(applications.reviewedAt, start),
    end && lte(applications.reviewedAt, end),
  );

export function countApproved(db: Database, taskId: Id<"task">, range: Range) {
  // An aggregate without grouping gives one row even when nothing matches: a count of 0 and null
  // as the first time.
  return only(
    db
      .select({ rowCount: count(), first: min(applications.reviewedAt) })
      .from(applications)
      .where(approvedIn(taskId, range)),
  );
}

/** Other requests are answered between two batches, so this is how long they may have to wait. */
const BATCH = 100;

type Asking = Pick<AnyAsked, "origin" | "settings">;

/** The workbook of a range, newest approval first; null when it holds no order. */
export async function approvedWorkbook(db: Database, task: Task, range: Range, asked: Asking) {
  // Proofs in the latest revision of an order's submission; null for an order without one.
  const proofCount = db
    .select({ count: sql`cardinality(${submissions.proofFiles})` })
    .from(submissions)
    .where(eq(submissions.applicationId, applications.id))
    .orderBy(desc(submissions.revision))
    .limit(1);
  // The id settles the sequence of orders approved at the same moment.
  const orders = await db
    .select({ id: applications.id, proofs: sql<number | null>`${proofCount}` })
    .from(applications)
    .where(approvedIn(task.id, range))
    .orderBy(desc(applications.reviewedAt), desc(applications.id));
  if (orders.length === 0) return null;

  // Runs as the workbook asks for more: 250 orders are fetched as 100, 100 and 50.
  async function* rows() {
    for (let start = 0; start < orders.length; start += BATCH) {
      const ids = orders.slice(start, start + BATCH).map(({ id }) => id);
      yield await rowsOf(db, task, ids, asked);
    }
  }
  // Known before the first row is written. Counts of 1, null and 3 give 3.
  const mostProofs = orders.reduce((most, { proofs }) => Math.max(most, proofs ?? 0), 0);
  const pieces = await workbookOf({ rows: rows(), mostProofs }, clock.now(), deflate);
  return { rowCount: orders.length, bytes: Buffer.concat(pieces) };
}

async function rowsOf(db: Database, task: Task, ids: Id<"application">[], asked: Asking): Promise<Row[]> {
  const { id, orderNo, submittedAt, reviewedAt, autoApproved } = applications;
  const member = { memberPublicId: users.publicId, memberName: users.displayName };
  // Sorted again, because a list of ids sets no sequence. With the same sorting as the list of
  // ids, the batches join up into one.
  const orders = await db
    .select({ id, orderNo, submittedAt, reviewedAt, autoApproved, ...member })
    .from(applications)
    .innerJoin(users, eq(users.id, applications.memberId))
    .where(inArray(id, ids))
    .orderBy(desc(reviewedAt), desc(id));
  const handedIn = await latestSubmissions(db, ids);
  const fileIds = [...handedIn.values()].flatMap(({ proofFiles }) => proofFiles);
  // One call for the links of the whole batch, not one for each file.
  const pathOf = await createDownloadLinks(db, fileIds, asked.settings, EXPORT_HOURS);
  return orders.map((order) => {
    // An order without a submission gets an empty note and no proofs.
    const { note = "", stepValues = [], proofFiles = [] } = handedIn.get(order.id) ?? {};
    const times = { submittedAt: isoOrNull(order.submittedAt), reviewedAt: isoOrNull(order.reviewedAt) };
    // The proofs stand beside the texts as full addresses, so the payload for the texts carries
    // none.
    return {
      texts: orderTexts(task, { ...order, ...times, payload: { note, stepValues, proofs: [] } }, timeText),
      proofs: proofFiles.map((fileId) => absoluteAddress(asked.origin, pathOf(fileId))),
    };
  });
}

const timeText = (iso: string | null) => (iso ? chinaSecond(new Date(iso)) : "--");

/** Beside the thread that answers requests. Only what comes out is held: about a tenth of the table. */
const deflate: Deflate = async (bytes) => {
  // Zip entries hold raw deflate data, without the zlib header. If reading the rows fails, the
  // pipeline rejects and no half-finished file is returned.
  const pieces: Pieces = [];
  await pipeline(bytes, createDeflateRaw(), async (compressed) => {
    for await (const piece of compressed) pieces.push(piece);
  });
  return pieces;
};
