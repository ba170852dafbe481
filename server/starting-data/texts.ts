/*
 * Describes a text to be published, whose publication date is mandatory.
 */
import type { contentItems } from "../database/schema";

export type PublishedText = Pick<
  typeof contentItems.$inferInsert,
  "type" | "slug" | "audience" | "title" | "summary" | "content"
> & { publishedAt: Date };
