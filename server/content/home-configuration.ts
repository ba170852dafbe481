import { type HomeConfiguration, ReadHomeConfig } from "../../contract/home";
import { chinaMinute } from "../../rules/china-time";
import type { Database } from "../database/connection";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, Visitor } from "../http/asked";
import { read } from "../http/transact";
import { configured, systemSettings } from "../records/configuration";
import { publishedTexts } from "./published-texts";

export const homeConfigurationRoutes: Routes = async (app) => {
  answer(app, ReadHomeConfig, read(readHomeConfiguration), anyone);
};

async function readHomeConfiguration(db: Database, _asked: Asked<typeof ReadHomeConfig, Visitor>) {
  const [home, announcements, { announcementBanner }] = await Promise.all([
    configured<Pick<HomeConfiguration, "banners" | "benefitEntries">>(db, "home_configuration"),
    publishedTexts(db, "announcement", "member"),
    systemSettings(db),
  ]);
  const published = announcements.map(({ publishedAt, title, summary, content }) => ({
    date: chinaMinute(publishedAt),
    title,
    summary,
    content,
  }));
  const items = [...bannerItem(announcementBanner), ...published];
  return { config: { ...home, announcementEntry: { enabled: true, items } } };
}

/** The console's banner comes as the first announcement, which apps of earlier releases show too. */
function bannerItem(banner: string) {
  const [title = "", ...rest] = banner.split("\n");
  const text = rest.join("\n").trim();
  return title ? [{ date: "全站公告", title, summary: text, content: text }] : [];
}
