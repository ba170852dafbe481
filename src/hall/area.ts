/*
 * Bundles the home screen and the hall into one Area: how they start, what they read, what they
 * forget and what a host may set. The import of basic-server stands for its effect alone, since
 * loading it registers the supplements to server replies.
 */
import "./basic-server";
import "./hall.css";
import type { Area } from "../client/area";
import { homeConfig } from "../client/home-config";
import { refresh } from "../client/remote";
import { changeFilter, filter } from "../tasks/hall-filter";
import { setSystemAnnouncements, startAnnouncements } from "./announcements-screen";
import { startHall } from "./hall-screen";
import { hostSetterOf, syncHomeConfig } from "./home-configuration";
import { startHome } from "./home-screen";
import { quickActions, startQuickButtons } from "./quick-buttons";

/** Where tasks are found: the home screen and the hall. */
export const hall: Area = {
  start() {
    startHome();
    startAnnouncements();
    startHall();
    startQuickButtons();
  },
  actions: quickActions,
  readPublic: () => refresh({ read: syncHomeConfig }),
  // Drops the search word but keeps sort and category; without a word, the filter is not touched.
  forget: () => filter.keyword && changeFilter({ keyword: "" }),
  host: {
    setHomeBanners: hostSetterOf("banners"),
    setHomeFeatureEntries: hostSetterOf("benefitEntries"),
    setSystemAnnouncements,
  },
  hostState: () => ({ homeConfig: homeConfig.value && { config: homeConfig.value } }),
};
