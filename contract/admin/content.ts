/*
 * Describes the requests by which administrators list, create and change the texts of the content
 * library and read the earlier versions of one. Creating and saving share one body; the first adds
 * the type of the text, the second the version that the editor started from.
 */
import { type Static, Type } from "typebox";
import {
  countedPageOf,
  ExpectedVersion,
  Filter,
  IdempotencyKey,
  Iso,
  idOf,
  listOf,
  nullable,
  paging,
  pathId,
  Who,
} from "../common";
import { ContentItem, ContentType } from "../content";
import type { Endpoint } from "../endpoint";
import { Instant, position, writtenText } from "./lists";

/**
 * Taken from the public schema so that filter, body and reply know the same audiences. The reply
 * rebuilds the enum from its values to add what stands for an untold one.
 */
const { audience } = ContentItem.properties;
/**
 * Read and filtered by, but not sent: the body below has `published` and `scheduledPublishAt`
 * instead.
 */
const status = Type.Enum(["draft", "scheduled", "published", "unpublished"]);

const AdminContent = Type.Object({
  id: idOf<"content">(),
  type: ContentType,
  audience: Type.Enum(audience.enum, { untold: "all" }),
  slug: Type.String(),
  title: Type.String(),
  summary: Type.String(),
  content: Type.String(),
  sortOrder: Type.Integer(),
  published: Type.Boolean(),
  scheduledPublishAt: nullable(Iso),
  version: Type.Integer(),
  status,
});
export type AdminContent = Static<typeof AdminContent>;

export const ListLibrary = {
  route: "GET /admin/content",
  querystring: Type.Object({
    ...paging,
    q: Filter,
    type: Type.Optional(ContentType),
    audience: Type.Optional(audience),
    status: Type.Optional(status),
  }),
  reply: countedPageOf(AdminContent),
} satisfies Endpoint;

/**
 * `Type.Partial` makes each member of the snapshot optional, so a version that was stored with
 * fewer members still fits.
 */
export const ListContentVersions = {
  route: "GET /admin/content/:id/versions",
  params: pathId<"content">(),
  reply: listOf(
    Type.Object({
      version: Type.Integer(),
      /** null: the text that the server was set up with */
      actor: nullable(Who),
      createdAt: Iso,
      /** as it was stored */
      snapshot: Type.Partial(AdminContent),
    }),
  ),
} satisfies Endpoint;

/**
 * Unlike the catalogue's, this body must carry an idempotency key. `scheduledPublishAt` needs a
 * time with its offset, such as "2030-01-31T08:00:00+08:00", or null.
 */
const ContentBody = Type.Object({
  audience,
  slug: Type.String({ pattern: "^[a-z0-9-]{3,100}$", message: "唯一标识须为3至100位小写字母、数字或连字符" }),
  title: writtenText("标题", 1, 200),
  summary: Type.String({ maxLength: 500 }),
  content: writtenText("正文", 1, 20_000),
  published: Type.Boolean(),
  sortOrder: position("排序"),
  scheduledPublishAt: nullable(Instant),
  idempotencyKey: IdempotencyKey,
});
export type ContentBody = Static<typeof ContentBody>;

export const CreateContent = {
  route: "POST /admin/content",
  body: Type.Object({ ...ContentBody.properties, type: ContentType }),
} satisfies Endpoint;

/**
 * The type is not part of this body, so a text cannot be given another one here.
 */
export const SaveContent = {
  route: "PATCH /admin/content/:id",
  params: pathId<"content">(),
  body: Type.Object({ ...ContentBody.properties, expectedVersion: ExpectedVersion }),
} satisfies Endpoint;
