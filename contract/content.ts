/*
 * Describes one listing of published texts, read page by page. A caller must name a `type` and may
 * narrow by audience and slug; `before` takes the `nextBefore` of the last page. `satisfies
 * Endpoint` checks the shape yet keeps the exact schemas for inference.
 */
import { type Static, Type } from "typebox";
import { Before, Iso, idOf, pageOf } from "./common";
import type { Endpoint } from "./endpoint";

export const ContentType = Type.Enum(["announcement", "rule", "violation_notice"]);

export const ContentItem = Type.Object({
  id: idOf<"content">(),
  slug: Type.String(),
  audience: Type.Enum(["all", "member", "publisher"], { untold: "all" }),
  title: Type.String(),
  summary: Type.String(),
  content: Type.String(),
  publishedAt: Iso,
});
export type ContentItem = Static<typeof ContentItem>;

export const ListContent = {
  route: "GET /content",
  querystring: Type.Object({
    type: ContentType,
    /** that one's texts and those for all */
    audience: Type.Optional(Type.Enum(["member", "publisher"])),
    slug: Type.Optional(Type.String({ maxLength: 100 })),
    before: Before,
  }),
  reply: pageOf(ContentItem),
} satisfies Endpoint;
