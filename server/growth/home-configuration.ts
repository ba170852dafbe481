/*
 * Answers anyone with what the home page shows. Banners and benefit entries come from the stored
 * configuration, announcements from the published texts for all and for members; both are read
 * side by side and merged into one object.
 */
import { type HomeConfiguration, ReadHomeConfig } from "../../contract/home";
import { chinaClock, chinaDay } from "../../rules/china-time";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked, Visitor } from "../asked";
import { configured } from "../configuration";
import { publishedTexts } from "../content/published-texts";
import type { Database } from "../database/connection";
import { read } from "../transact";

export const homeConfigurationRoutes: Routes = async (app) => {
  answer(app, ReadHomeConfig, read(readHomeConfiguration), anyone);
};

async function readHomeConfiguration(db: Database, _asked: Asked<typeof ReadHomeConfig, Visitor>) {
  const [home, announcements] = await Promise.all([
    configured<Pick<HomeConfiguration, "banners" | "benefitEntries">>(db, "home_configuration"),
    publishedTexts(db, "announcement", ["all", "member"]),
  ]);
  const items = announcements.map(({ publishedAt, title, summary, content }) => ({
    date: `${chinaDay(publishedAt)} ${chinaClock(publishedAt)}`,
    title,
    summary,
    content,
  }));
  // Placed after the spread, so that it wins over an `announcementEntry` in the stored
  // configuration. It stays enabled without announcements.
  return { config: { ...home, announcementEntry: { enabled: true, items } } };
}
