/*
 * Supplies the first version of the system configuration: two display names, an empty banner and
 * the switches, all turned on.
 */
import type { SystemSettings } from "../../contract/account";
import type { FirstVersion } from "./first-versions";

const settings: SystemSettings = {
  platformName: "榕帆集",
  supportLabel: "榕帆客服",
  announcementBanner: "",
  registrationEnabled: true,
  taskPublishingEnabled: true,
  withdrawalsEnabled: true,
  supportEnabled: true,
};

export const system: FirstVersion[] = [{ type: "system_config", data: settings }];
