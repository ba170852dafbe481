import { and, asc, desc, eq, inArray, isNull, lte, or, type SQL, sql } from "drizzle-orm";
import { type ContentItem, ListContent } from "../../contract/content";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked, Visitor } from "../asked";
import { clock } from "../clock";
import type { Database } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { contentItems } from "../database/schema";
import { read } from "../transact";

export const publishedTextRoutes: Routes = async (app) => {
  answer(app, ListContent, read(listContent), anyone);
};

const PAGE_SIZE = 20;

async function listContent(db: Database, { query }: Asked<typeof ListContent, Visitor>) {
  const { type, audience, slug } = query;
  const last = query.before ? keysBefore(query.before, "sortOrder", "publishedAt") : undefined;
  const asked = and(
    slug ? eq(contentItems.slug, slug) : undefined,
    last &&
      sql`(-${contentItems.sortOrder}, ${publishedAt}, ${contentItems.id}) < (${-last.sortOrder}::bigint, ${new Date(last.publishedAt)}, ${last.id})`,
  );
  const found = await publishedTexts(db, type, audience && ["all", audience], asked).limit(PAGE_SIZE + 1);
  const { rows, nextBefore } = cutPage(found, PAGE_SIZE, (row) => [row.sortOrder, row.publishedAt, row.id]);
  return { items: rows.map((row) => ({ ...row, publishedAt: row.publishedAt.toISOString() })), nextBefore };
}

const publishedAt = sql`coalesce(${contentItems.scheduledAt}, ${contentItems.publishedAt}, ${contentItems.createdAt})`;

const everyone: ContentItem["audience"][] = ["all", "member", "publisher"];

/** The texts of a type that are in force, in their order. */
export function publishedTexts(
  db: Database,
  type: typeof contentItems.$inferSelect.type,
  audiences = everyone,
  among?: SQL,
) {
  const { id, slug, audience, title, summary, content, sortOrder, scheduledAt } = contentItems;
  return db
    .select({
      id,
      slug,
      audience,
      title,
      summary,
      content,
      sortOrder,
      publishedAt: sql`${publishedAt}`.mapWith(contentItems.createdAt),
    })
    .from(contentItems)
    .where(
      and(
        eq(contentItems.type, type),
        eq(contentItems.published, true),
        or(isNull(scheduledAt), lte(scheduledAt, clock.now())),
        inArray(audience, audiences),
        among,
      ),
    )
    .orderBy(asc(sortOrder), desc(publishedAt), desc(id));
}
