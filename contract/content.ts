import { type Static, Type } from "typebox";
import { Iso, idOf, listOf } from "./common";
import type { Endpoint } from "./endpoint";

const ContentType = Type.Enum(["announcement", "rule", "violation_notice"]);

export const ContentItem = Type.Object({
  id: idOf<"content">(),
  slug: Type.String(),
  audience: Type.Enum(["all", "member", "publisher"]),
  title: Type.String(),
  summary: Type.String(),
  content: Type.String(),
  publishedAt: Iso,
});
export type ContentItem = Static<typeof ContentItem>;

export const ListContent = {
  route: "GET /content",
  querystring: Type.Object({ type: ContentType }),
  response: { 200: listOf(ContentItem) },
} satisfies Endpoint;
