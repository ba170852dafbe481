/*
 * Gathers what the home screen shows into one answer: the stored banners and entries, the
 * announcements, and two flags that tell which rewards still run. Five reads go out together.
 * Their results then meet in `withoutEnded`, which drops the ways to ended rewards, and in the
 * item list, where the operator's banner stands before the published texts. The asker is not
 * looked at: everybody gets the texts meant for members.
 */
import type { Benefit } from "../../contract/benefits";
import { type HomeConfiguration, ReadHomeConfig } from "../../contract/home";
import type { InviteProgramConfiguration } from "../../contract/invites";
import type { RewardConfiguration } from "../../contract/rewards";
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
  const [home, announcements, { announcementBanner }, rewards, boards] = await Promise.all([
    configured<Pick<HomeConfiguration, "banners" | "benefitEntries">>(db, "home_configuration"),
    publishedTexts(db, "announcement", "member"),
    systemSettings(db),
    readRewards(db),
    configured<RewardConfiguration[]>(db, "reward_boards"),
  ]);
  const published = announcements.map(({ publishedAt, title, summary, content }) => ({
    date: chinaMinute(publishedAt),
    title,
    summary,
    content,
  }));
  // `bannerItem` gives a list of one or none, so with an empty banner the published texts simply
  // come first.
  const items = [...bannerItem(announcementBanner), ...published];
  const offered = withoutEnded(home, rewards, boards);
  const config = { ...offered, announcementEntry: { enabled: true, items }, ...rewards };
  return { config };
}

type Rewards = Required<Pick<HomeConfiguration, "inviteRewardsEnabled" | "dailyMissionsEnabled">>;

async function readRewards(db: Database): Promise<Rewards> {
  const [programme, missions] = await Promise.all([
    configured<InviteProgramConfiguration>(db, "invite_program"),
    configured<Pick<Benefit, "type">[]>(db, "benefit_missions"),
  ]);
  // Daily missions have no switch of their own: they count as enabled as long as one configured
  // mission has the type `daily`.
  return {
    inviteRewardsEnabled: programme.enabled,
    dailyMissionsEnabled: missions.some(({ type }) => type === "daily"),
  };
}

/** Nothing on the home screen advertises rewards that the operator has ended. */
function withoutEnded(
  { banners, benefitEntries }: Pick<HomeConfiguration, "banners" | "benefitEntries">,
  { inviteRewardsEnabled, dailyMissionsEnabled }: Rewards,
  boards: RewardConfiguration[],
) {
  // Promotion boards do not keep `reward` alive, since `promotion-ranking` ends with the invite
  // programme. If tiers are left on a promotion board alone, `reward` is dropped.
  const incomeBoards = boards.filter(({ activityType }) => activityType !== "promotion");
  const ended = [
    ...(inviteRewardsEnabled ? [] : ["invite", "promotion-ranking"]),
    ...(dailyMissionsEnabled ? [] : ["daily"]),
    ...(incomeBoards.some(({ tiers }) => tiers.length > 0) ? [] : ["reward"]),
  ];
  // A key that is not listed as ended stays, so `newbie` is offered whatever the operator ends.
  const isOffered = ({ jumpKey }: { jumpKey: string }) => !ended.includes(jumpKey);
  return { banners: banners.filter(isOffered), benefitEntries: benefitEntries.filter(isOffered) };
}

/** The console's banner comes as the first announcement, which apps of earlier releases show too. */
function bannerItem(banner: string) {
  // The first line is the title and the rest the text: "A\nB\nC" gives the title "A" and the text
  // "B\nC". An empty banner splits into one empty title, and so into no item.
  const [title = "", ...rest] = banner.split("\n");
  const text = rest.join("\n").trim();
  return title ? [{ date: "全站公告", title, summary: text, content: text }] : [];
}
