import { type Static, Type } from "typebox";
import { listOf, Nothing } from "./common";
import type { Endpoint } from "./endpoint";

const JumpKey = Type.Enum([
  "newbie",
  "reward",
  "invite",
  "daily",
  "hall",
  "promotion-ranking",
  "system-announcements",
  "announcement-detail",
]);

export const HomeBanner = Type.Object({
  id: Type.String(),
  type: Type.Enum(["image", "promo"]),
  /** "" = the picture that the app carries */
  imageUrl: Type.Optional(Type.String()),
  label: Type.Optional(Type.String()),
  theme: Type.Optional(Type.Enum(["reward", "invite"])),
  kicker: Type.Optional(Type.String()),
  title: Type.Optional(Type.String()),
  subtitle: Type.Optional(Type.String()),
  cta: Type.Optional(Type.String()),
  jumpKey: JumpKey,
  enabled: Type.Boolean({ untold: true }),
});
export type HomeBanner = Static<typeof HomeBanner>;

export const HomeFeatureEntry = Type.Object({
  id: Type.String(),
  label: Type.String(),
  /** "" = the icon that the app draws for this label */
  iconUrl: Type.Optional(Type.String()),
  jumpKey: JumpKey,
  enabled: Type.Boolean({ untold: true }),
});
export type HomeFeatureEntry = Static<typeof HomeFeatureEntry>;

export const HomeAnnouncement = Type.Object({
  /** display text: YYYY-MM-DD HH:mm, or 全站公告 for the banner of the console */
  date: Type.String(),
  title: Type.String({ untold: "系统公告" }),
  summary: Type.String(),
  content: Type.String({ orElse: ["summary"] }),
});
export type HomeAnnouncement = Static<typeof HomeAnnouncement>;

export const HomeConfiguration = Type.Object({
  banners: Type.Array(HomeBanner),
  benefitEntries: Type.Array(HomeFeatureEntry),
  announcementEntry: Type.Object({
    enabled: Type.Boolean({ untold: true }),
    items: Type.Array(HomeAnnouncement),
  }),
  /** Whether what invited friends do from now on earns anything. Where it is not told, it does. */
  inviteRewardsEnabled: Type.Optional(Type.Boolean()),
  /** Whether there are daily missions. Where it is not told, there are. */
  dailyMissionsEnabled: Type.Optional(Type.Boolean()),
});
export type HomeConfiguration = Static<typeof HomeConfiguration>;

const GameTrialProvider = Type.Object({
  id: Type.Literal("provider-a"),
  name: Type.String(),
  runtimeReady: Type.Boolean(),
});

export const ReadHomeConfig = {
  route: "GET /ui/home-config",
  /** A reply without a configuration changes nothing. */
  reply: Type.Object({ config: Type.Object(HomeConfiguration.properties, { staysEmpty: true }) }),
} satisfies Endpoint;

export const ListGameTrialProviders = {
  route: "GET /game-trials/providers",
  reply: listOf(GameTrialProvider),
} satisfies Endpoint;

export const ReadGameIncome = {
  route: "GET /game-trials/mine",
  reply: Type.Object({ monthIncomeCents: Type.Integer() }),
} satisfies Endpoint;

export const LaunchGameTrial = {
  route: "POST /game-trials/launch",
  body: Nothing,
  reply: Type.Object({ launchUrl: Type.String() }),
} satisfies Endpoint;
