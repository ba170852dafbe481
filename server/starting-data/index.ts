/*
 * Fills a database with what a server starts from: versions of everything configured, then
 * announcements and rules, then the discover posts. It may run at each start, since the inserts
 * skip rows that conflict with existing ones. Texts need a further check by slug, because a
 * renamed text would no longer conflict.
 */
import { eq, sql } from "drizzle-orm";
import { firstHomeConfiguration } from "../../rules/home";
import type { Database } from "../database/connection";
import { contentItems, discoverPosts, versions } from "../database/schema";
import { activities } from "./activities";
import { announcements } from "./announcements";
import { benefitMissions } from "./benefit-missions";
import { articles } from "./discover";
import { type FirstVersion, FROM_THE_START } from "./first-versions";
import { invitations } from "./invitations";
import { memberships } from "./memberships";
import { products } from "./products";
import { rewardBoards } from "./reward-boards";
import { publishedRules } from "./rules";
import { system } from "./system";

const firstVersions: FirstVersion[] = [
  ...system,
  { type: "home_configuration", data: firstHomeConfiguration },
  ...memberships,
  ...products,
  ...activities,
  ...benefitMissions,
  ...invitations,
  ...rewardBoards,
];

/** What every new server begins with. What a database has already stays as it is. */
export async function fillStartingData(db: Database) {
  // One FROM_THE_START for all rows gives a second run the same values to conflict with.
  await db
    .insert(versions)
    .values(firstVersions.map((version) => ({ effectiveAt: FROM_THE_START, ...version })))
    .onConflictDoNothing();
  // A text that the console has renamed is known by the versions kept of it.
  const kept = await db
    .selectDistinct({ slug: sql<string>`${versions.data} ->> 'slug'` })
    .from(versions)
    .where(eq(versions.type, "content"));
  // The index that map passes becomes sortOrder and runs on across both lists: after 8
  // announcements the first rule gets 8.
  const texts = [...announcements, ...publishedRules].map(published);
  const missing = texts.filter(({ slug }) => !kept.some((version) => version.slug === slug));
  // Drizzle throws when values() gets an empty list, the usual case on a later start.
  if (missing.length > 0) await db.insert(contentItems).values(missing).onConflictDoNothing();
  await db.insert(discoverPosts).values(articles).onConflictDoNothing();
}

function published(text: (typeof announcements)[number], sortOrder: number) {
  return { ...text, sortOrder, published: true };
}
