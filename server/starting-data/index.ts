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
  await db
    .insert(versions)
    .values(firstVersions.map((version) => ({ effectiveAt: FROM_THE_START, ...version })))
    .onConflictDoNothing();
  await db
    .insert(contentItems)
    .values([...announcements, ...publishedRules].map(published))
    .onConflictDoNothing();
  await db.insert(discoverPosts).values(articles).onConflictDoNothing();
}

function published(text: (typeof announcements)[number], sortOrder: number) {
  return { ...text, sortOrder, published: true };
}
