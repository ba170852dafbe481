import type { HomeConfiguration } from "../../contract/home";
import { api } from "./api";
import { remote } from "./remote";

/** What the operator shows on the home screen, and which rewards there are */
export const homeConfig = remote(askForHomeConfig, null, { isPublic: true });

/** A reply without a configuration changes nothing. */
async function askForHomeConfig(): Promise<HomeConfiguration | null> {
  return (await api("GET /ui/home-config")).config ?? homeConfig.value;
}

export const hasDailyMissions = () => homeConfig.value?.dailyMissionsEnabled !== false;
