/*
 * Describes how a publisher gets the approved orders of a task as a workbook. The preview tells
 * how many rows a time range holds, creating fixes that range in an export, and the export's id
 * then leads to the download. The list finds earlier exports again, for one task or without that
 * filter.
 */
import { type Static, Type } from "typebox";
import { EXPORT_HOURS } from "./choices";
import { IdempotencyKey, Iso, idOf, Limit, listOf, nullable, pathId } from "./common";
import type { Endpoint } from "./endpoint";

/**
 * Both ends are required wherever `properties` is spread. Only the preview wraps this in
 * `Type.Partial`, so it can be asked with one end or none.
 */
const range = Type.Object({ startAt: Iso, endAt: Iso });

/** A workbook of the orders of one task that were approved from one time to another, both included */
const ApplicationExport = Type.Object({
  id: idOf<"export">(),
  taskId: idOf<"task">(),
  ...range.properties,
  fileName: Type.String({ untold: "application-orders.xls" }),
  createdAt: Iso,
  rowCount: Type.Integer(),
  downloadable: Type.Boolean(),
  expiresAt: Iso,
});
export type ApplicationExport = Static<typeof ApplicationExport>;

export const PreviewExport = {
  route: "GET /publisher/tasks/:id/application-exports/preview",
  params: pathId<"task">(),
  querystring: Type.Partial(range),
  reply: Type.Object({ rowCount: Type.Integer(), firstApprovedAt: nullable(Iso) }),
} satisfies Endpoint;

/**
 * `expiresInSeconds` leaves no choice: it must equal `EXPORT_HOURS * 3600`, so 24 hours would mean
 * exactly 86400. Changing the constant makes requests from clients built with the old one fail.
 */
export const CreateExport = {
  route: "POST /publisher/tasks/:id/application-exports",
  params: pathId<"task">(),
  body: Type.Object({
    ...range.properties,
    purpose: Type.String({ minLength: 1, maxLength: 200 }),
    expiresInSeconds: Type.Literal(EXPORT_HOURS * 3600),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ export: ApplicationExport }),
} satisfies Endpoint;

export const ListExports = {
  route: "GET /publisher/application-exports",
  querystring: Type.Object({ taskId: Type.Optional(idOf<"task">()), limit: Type.Optional(Limit) }),
  reply: listOf(ApplicationExport),
} satisfies Endpoint;

/** Answers with the bytes. */
export const DownloadExport = {
  route: "GET /publisher/application-exports/:id/download",
  params: pathId<"export">(),
} satisfies Endpoint;
