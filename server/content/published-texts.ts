import { and, asc, desc, eq, inArray, isNull, lte, or, sql } from "drizzle-orm";
import { type ContentItem, ListContent } from "../../contract/content";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked, Visitor } from "../asked";
import { clock } from "../clock";
import type { Database } from "../database/connection";
import { contentItems } from "../database/schema";
import { read } from "../transact";

export const publishedTextRoutes: Routes = async (app) => {
  answer(app, ListContent, read(listContent), anyone);
};

async function listContent(db: Database, { query }: Asked<typeof ListContent, Visitor>) {
  const rows = await publishedTexts(db, query.type);
  return { items: rows.map((row) => ({ ...row, publishedAt: row.publishedAt.toISOString() })) };
}

const everyone: ContentItem["audience"][] = ["all", "member", "publisher"];

/** The texts of a type that are in force, in their order. */
export function publishedTexts(
  db: Database,
  type: typeof contentItems.$inferSelect.type,
  audiences = everyone,
) {
  const { id, slug, audience, title, summary, content, scheduledAt } = contentItems;
  const publishedAt = sql`coalesce(${scheduledAt}, ${contentItems.publishedAt}, ${contentItems.createdAt})`;
  return db
    .select({
      id,
      slug,
      audience,
      title,
      summary,
      content,
      publishedAt: publishedAt.mapWith(contentItems.createdAt),
    })
    .from(contentItems)
    .where(
      and(
        eq(contentItems.type, type),
        eq(contentItems.published, true),
        or(isNull(scheduledAt), lte(scheduledAt, clock.now())),
        inArray(audience, audiences),
      ),
    )
    .orderBy(asc(contentItems.sortOrder), desc(publishedAt));
}
