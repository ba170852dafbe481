/*
 * Asks the server for an export of approved orders and brings the finished file to the user. Both
 * steps are separate, so an export made once can be downloaded again from its record alone.
 */
import { EXPORT_HOURS } from "../../contract/choices";
import type { ApplicationExport } from "../../contract/exports";
import { api, apiBase } from "../client/api";
import { fetchFile, saveFile } from "../client/files";
import { keyedWrite } from "../client/keyed-writes";
import { session } from "../client/session";
import { buildWorkbook } from "./own-workbook";

export async function createExport({
  taskId,
  startAt,
  endAt,
}: {
  taskId: string;
  startAt: string;
  endAt: string;
}) {
  const wish = {
    startAt,
    endAt,
    purpose: "发布者导出已审核通过的任务订单",
    expiresInSeconds: EXPORT_HOURS * 3600,
  } as const;
  // Task, start and end form the scope, so a different range counts as a different write.
  return keyedWrite(
    { prefix: "publisher-approved-export", scope: [taskId, startAt, endAt], name: "导出文件生成" },
    (idempotencyKey) =>
      api("POST /publisher/tasks/:id/application-exports", { id: taskId, body: { ...wish, idempotencyKey } }),
  );
}

/** Without a server the file is written here, with the pictures inside. */
export async function downloadExport(made: ApplicationExport) {
  // Hosts call this directly too, so the record is checked despite its type.
  if (!made?.id) throw new Error("导出记录不存在");
  const { id, taskId, startAt, endAt, fileName: listedName = `application-orders-${id}.xlsx` } = made;
  const address = `${apiBase}/publisher/application-exports/${encodeURIComponent(id)}/download`;
  const headers = {
    Accept: "application/vnd.ms-excel,application/octet-stream",
    Authorization: `Bearer ${session()?.token}`,
  };
  // The server's file arrives without a picture count, hence the 0.
  const { blob, proofCount } = __DEMONSTRATION__
    ? await buildWorkbook(taskId, startAt, endAt)
    : { blob: await fetchFile(address, headers), proofCount: 0 };
  // A name carried by the file itself wins; the workbook built here is a plain Blob and takes the
  // listed name.
  const fileName = (blob instanceof File && blob.name) || listedName;
  saveFile(blob, fileName);
  return { export: made, blob, fileName, proofCount };
}
