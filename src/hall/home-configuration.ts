import type { HomeAnnouncement, HomeBanner, HomeFeatureEntry } from "../../contract/home";
import { firstAnnouncements, firstHomeConfiguration } from "../../rules/home";
import { homeConfig } from "../client/home-config";
import { redraw } from "../shell/redraw";

/** What the server says takes the place of what a host has set. */
export async function syncHomeConfig() {
  await homeConfig.read();
  fromHost = {};
  redraw();
}

/** What a host gives may lack anything, and names its jump `action`. */
type Loose<Item> = Partial<Omit<Item, "jumpKey">> & { jumpKey?: string | undefined; action?: string };
export type Banner = Loose<HomeBanner>;
export type FeatureEntry = Loose<HomeFeatureEntry>;

/** Holds until the next synchronisation, whatever a page reads before it. */
let fromHost: {
  banners?: Banner[];
  benefitEntries?: FeatureEntry[];
  announcements?: HomeAnnouncement[];
} = {};

const configuration = () => ({ ...(homeConfig.value ?? firstHomeConfiguration), ...fromHost });
const isEnabled = ({ enabled }: Banner | FeatureEntry) => enabled !== false;

export const homeBanners = (): Banner[] => configuration().banners.filter(isEnabled);
export const homeEntries = (): FeatureEntry[] => configuration().benefitEntries.filter(isEnabled);

export function announcements(): HomeAnnouncement[] {
  if (fromHost.announcements) return fromHost.announcements;
  if (!homeConfig.value) return firstAnnouncements;
  const { enabled, items } = homeConfig.value.announcementEntry;
  return enabled ? items : [];
}

export function takeAnnouncements(given: Partial<HomeAnnouncement>[]) {
  fromHost.announcements = given.filter(Boolean).map(({ date, title, summary, content }) => ({
    date: date || "",
    title: title || "系统公告",
    summary: summary || "",
    content: content || summary || "",
  }));
  redraw();
}

/** The host's function that replaces one of the lists. Anything but a list brings back the app's own. */
export const hostSetterOf = (list: "banners" | "benefitEntries") => (items: unknown) => {
  const given: (Banner & FeatureEntry)[] = Array.isArray(items) ? items : firstHomeConfiguration[list];
  fromHost[list] = given.filter(Boolean).map((item) => ({ ...item, jumpKey: item.action ?? item.jumpKey }));
  redraw();
};
