/*
 * Lets a publisher preview, make, list and download workbooks of approved orders. Making one has
 * two steps: the file is built and stored first, and a short transaction then records the export
 * that names it. Between them pass the task, the expiry, the number of rows and the file's id. A
 * record stays after its file has expired, so listing and download both compare the expiry with
 * the clock.
 */
import { and, desc, eq } from "drizzle-orm";
import type { FastifyReply } from "fastify";
import type { Id } from "../../contract/common";
import {
  type ApplicationExport,
  CreateExport,
  DownloadExport,
  ListExports,
  PreviewExport,
} from "../../contract/exports";
import { addMinutes } from "../../rules/deadlines";
import { WORKBOOK_TYPE } from "../../rules/workbook/package-parts";
import { clock } from "../base/clock";
import { newId } from "../base/ids";
import { conflict, invalid, notFound, Refusal } from "../base/refusal";
import { ownTurns, turns } from "../base/turns";
import { type Database, only, type Tx } from "../database/connection";
import { dataExports, files } from "../database/schema";
import { countStoredBytes } from "../files/daily-bytes";
import { sendFile } from "../files/downloads";
import { keepPictures, storeContent } from "../files/pictures";
import { answer, type RequestFor, type Routes } from "../http/answer";
import { type Asked, askedOf, limitOf } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { read, transactAfter } from "../http/transact";
import { recordTaskOperation } from "../records/audit";
import { deadlinesFirst } from "../tasks/deadlines";
import { findOwnTask } from "../tasks/own-task";
import { approvedWorkbook, countApproved, type Range } from "./export-file";

export const exportRoutes: Routes = async (app) => {
  // The two routes that read orders first apply the deadlines that are due, so preview and export
  // start from the same state.
  answer(app, PreviewExport, read(preview), deadlinesFirst);
  // The slow work is done before the transaction, which would otherwise stay open for as long as
  // the workbook takes.
  answer(app, CreateExport, transactAfter(writeFile, recordExport), { ...thirtyAMinute, ...deadlinesFirst });
  answer(app, ListExports, read(listExports));
  answer(app, DownloadExport, download);
};

async function preview(db: Database, { user, params, query }: Asked<typeof PreviewExport>) {
  const task = await findOwnTask(db, params.id, user.id);
  const { rowCount, first } = await countApproved(db, task.id, rangeOf(query));
  // Null when no order was approved in the range.
  return { rowCount, firstApprovedAt: first?.toISOString() ?? null };
}

function rangeOf({ startAt, endAt }: { startAt?: string; endAt?: string }): Range {
  const timeOf = (iso: string | undefined) => {
    if (iso === undefined) return undefined;
    const year = new Date(iso).getUTCFullYear();
    // An unreadable date has the year NaN, which fails both comparisons, so the negated test
    // refuses it as well. Asking for a year below 1 or above 9999 instead would let it through.
    if (!(year >= 1 && year <= 9999)) throw invalid("请选择完整的起止时间");
    return new Date(iso);
  };
  return { start: timeOf(startAt), end: timeOf(endAt) };
}

/**
 * Shared by everyone, while the turns below are counted for each user.
 */
const inTurn = turns(2, "导出的人较多，请稍后重试");
const inOwnTurn = ownTurns("你的上一份导出还在生成，请等它完成后再试", { mostWaiting: 1 });

/** A file that no export comes to name, as that of a repeated request, is deleted by the sweep. */
async function writeFile(db: Database, asked: Asked<typeof CreateExport>) {
  const { user, params, body, storage } = asked;
  const task = await findOwnTask(db, params.id, user.id);
  const range = rangeOf(body);
  // Compared as milliseconds. Equal times pass, as both ends are included.
  if (Number(range.start) > Number(range.end)) throw invalid("开始时间不能晚于结束时间");
  // Taken before the wait, so time spent waiting counts: 86,400 seconds are 1440 minutes from the
  // request.
  const expiresAt = addMinutes(clock.now(), body.expiresInSeconds / 60);
  const write = () => approvedWorkbook(db, task, range, asked);
  // The user's own turn is outside, so a second request of the same user waits there without
  // holding one of the two shared places.
  const file = await inOwnTurn(user.id, () => inTurn(write));
  if (!file) throw conflict("所选时间内没有审核通过的数据");
  // Counted once the size is known and before anything is stored, so a refusal leaves no file
  // behind.
  await countStoredBytes(db, asked, [file.bytes.length]);
  const content = { purpose: "export" as const, contentType: WORKBOOK_TYPE, bytes: file.bytes };
  return {
    task,
    expiresAt,
    rowCount: file.rowCount,
    fileId: await storeContent(db, storage, user.id, content),
  };
}

async function recordExport(
  tx: Tx,
  { user, body: { startAt, endAt, purpose } }: Asked<typeof CreateExport>,
  { task, ...file }: Awaited<ReturnType<typeof writeFile>>,
) {
  // Made here, not by the insert, as the file name contains it.
  const id = newId<"export">();
  // Written anew: behind a date that was sent may stand megabytes of text in brackets.
  const [start, end] = [startAt, endAt].map((iso) => new Date(iso).toISOString());
  // Done in the transaction that adds the record, so the two succeed or fail together.
  await keepPictures(tx, [file.fileId]);
  // Put together here and sent in the last line, after the log entry.
  const made = tx
    .insert(dataExports)
    .values({
      ...file,
      id,
      type: "applications",
      userId: user.id,
      taskId: task.id,
      fileName: `application-orders-${id}.xlsx`,
      detail: { startAt: start, endAt: end, purpose },
    })
    .returning();
  const line = `${task.title} · 导出 ${file.rowCount} 条审核通过记录 · ${purpose}`;
  await recordTaskOperation(tx, task.id, "task-export-approved", line, user.id);
  return { export: exportReply(await only(made)) };
}

/**
 * Part of both the list and the download, so an export is found by its maker alone.
 */
const madeBy = (userId: Id<"user">) =>
  and(eq(dataExports.userId, userId), eq(dataExports.type, "applications"));

async function listExports(db: Database, { user, query }: Asked<typeof ListExports>) {
  const rows = await db
    .select()
    .from(dataExports)
    .where(and(madeBy(user.id), query.taskId && eq(dataExports.taskId, query.taskId)))
    .orderBy(desc(dataExports.id))
    .limit(limitOf(query));
  return { items: rows.map(exportReply) };
}

function exportReply(row: typeof dataExports.$inferSelect): ApplicationExport {
  const { id, taskId, fileName, createdAt, rowCount, expiresAt } = row;
  return {
    id,
    taskId: taskId as Id<"task">,
    startAt: String(row.detail.startAt),
    endAt: String(row.detail.endAt),
    fileName,
    createdAt: createdAt.toISOString(),
    rowCount,
    downloadable: expiresAt > clock.now(),
    expiresAt: expiresAt.toISOString(),
  };
}

async function download(request: RequestFor<typeof DownloadExport>, reply: FastifyReply) {
  // The left join keeps the record when its file has been deleted. The answer is then that the
  // export has expired, not that it does not exist.
  const [made] = await request.server.db
    .select({ fileName: dataExports.fileName, expiresAt: dataExports.expiresAt, file: files })
    .from(dataExports)
    .leftJoin(files, eq(files.id, dataExports.fileId))
    .where(and(eq(dataExports.id, request.params.id), madeBy(askedOf(request).user.id)));
  // An export of another user gets the same answer as an unknown id.
  if (!made) throw notFound("导出记录不存在");
  if (!made.file || made.expiresAt <= clock.now()) throw new Refusal("GONE", "导出文件已过期，请重新导出");
  // The name is percent-encoded, as this form of the header requires.
  reply.header("Content-Disposition", `attachment; filename*=UTF-8''${encodeURIComponent(made.fileName)}`);
  // Not to be kept by caches, where a copy could outlast the expiry.
  return sendFile(reply, made.file, { caching: "private, no-store" });
}
