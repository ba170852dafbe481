/*
 * Lists the published texts of a type, for the content route page by page and for other server
 * code through `publishedTexts`. A row can hold a newer version that is scheduled for later; the
 * SQL fragments here then read the older one from the `inForce` column, so a text changes over
 * when its time comes, without a write. Filter, order and cursor are built from the same fragments
 * and have to stay in step.
 */
import { and, asc, desc, eq, inArray, isNull, lte, or, type SQL, sql } from "drizzle-orm";
import { type ContentItem, ListContent } from "../../contract/content";
import { clock } from "../base/clock";
import type { Database } from "../database/connection";
import { cutPage, keysBefore } from "../database/pages";
import { contentItems } from "../database/schema";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, Visitor } from "../http/asked";
import { read } from "../http/transact";

export const publishedTextRoutes: Routes = async (app) => {
  answer(app, ListContent, read(listContent), anyone);
};

const PAGE_SIZE = 20;

async function listContent(db: Database, { query }: Asked<typeof ListContent, Visitor>) {
  const { type, audience, slug } = query;
  const last = query.before ? keysBefore(query.before, "isForAll", "sortOrder", "publishedAt") : undefined;
  // The row comparison knows one direction for all its parts, while the list mixes them. Negating
  // the two ascending keys makes all four descend, so what follows on the next page is always
  // less: after `sortOrder` 3 comes 4, and -4 < -3.
  const asked = and(
    slug ? eq(contentItems.slug, slug) : undefined,
    last &&
      sql`(NOT ${isForAll(audience)}, -${contentItems.sortOrder}, ${publishedAt()}, ${contentItems.id})
        < (${!last.isForAll}::boolean, ${-last.sortOrder}::bigint, ${new Date(last.publishedAt)}, ${last.id})`,
  );
  // One row more than a page holds shows whether another page follows.
  const found = await publishedTexts(db, type, audience, asked).limit(PAGE_SIZE + 1);
  // The same keys in the same order as `keysBefore` names them above, with the id last to tell
  // apart texts of the same moment.
  const { rows, nextBefore } = cutPage(found, PAGE_SIZE, (row) => [
    Number(row.isForAll),
    row.sortOrder,
    row.publishedAt,
    row.id,
  ]);
  return {
    items: rows.map(({ isForAll, ...row }) => ({ ...row, publishedAt: row.publishedAt.toISOString() })),
    nextBefore,
  };
}

/** The newest version is planned for later. Until then readers get the one before it. */
export const isWaiting = () =>
  sql`(${contentItems.published} AND ${contentItems.scheduledAt} > ${clock.now()})`;

function inForce<Name extends "audience" | "title" | "summary" | "content">(name: Name) {
  return sql<ContentItem[Name]>`CASE WHEN ${isWaiting()} THEN ${contentItems.inForce} ->> ${name}
    ELSE ${contentItems[name]} END`;
}

/**
 * A scheduled time counts as the date once it has passed. Before that the CASE gives null, and the
 * date falls back to `publishedAt`, then to `createdAt`.
 */
const publishedAt = () => sql`coalesce(CASE WHEN ${contentItems.scheduledAt} <= ${clock.now()}
  THEN ${contentItems.scheduledAt} END, ${contentItems.publishedAt}, ${contentItems.createdAt})`;

type Audience = Exclude<ContentItem["audience"], "all">;

/** One audience is shown first what is meant for it alone. */
const isForAll = (audience: Audience | undefined) =>
  sql<boolean>`(${inForce("audience")} = 'all' AND ${audience !== undefined}::boolean)`;

/** The texts of a type that are in force, in their order. */
export function publishedTexts(
  db: Database,
  type: typeof contentItems.$inferSelect.type,
  audience?: Audience,
  among?: SQL,
) {
  const { id, slug, sortOrder, scheduledAt } = contentItems;
  // A waiting row is found only if its older version was published too; with nothing in `inForce`
  // the condition is null and the row stays out. Without an audience no audience filter applies,
  // and `isForAll` is false throughout, so `sortOrder` leads the order. The query is returned
  // unfinished, so that a caller can still add a limit.
  return db
    .select({
      id,
      slug,
      audience: inForce("audience"),
      title: inForce("title"),
      summary: inForce("summary"),
      content: inForce("content"),
      sortOrder,
      isForAll: isForAll(audience),
      publishedAt: publishedAt().mapWith(contentItems.createdAt),
    })
    .from(contentItems)
    .where(
      and(
        eq(contentItems.type, type),
        eq(contentItems.published, true),
        or(
          isNull(scheduledAt),
          lte(scheduledAt, clock.now()),
          sql`(${contentItems.inForce} -> 'published')::boolean`,
        ),
        audience && inArray(inForce("audience"), ["all", audience]),
        among,
      ),
    )
    .orderBy(asc(isForAll(audience)), asc(sortOrder), desc(publishedAt()), desc(id));
}
