import type { SystemSettings } from "../../contract/account";
import type { FirstVersion } from "./first-versions";

const settings: SystemSettings = {
  platformName: "榕帆集",
  supportLabel: "榕帆集客服",
  announcementBanner: "",
  registrationEnabled: true,
  taskPublishingEnabled: true,
  withdrawalsEnabled: true,
  supportEnabled: true,
};

/** The published versions of the documents that a user accepts, the newest last. */
const agreementVersions = {
  user_agreement: ["2026-08-25"],
  privacy_policy: ["2026-08-25"],
};

export const system: FirstVersion[] = [
  { type: "system_config", data: settings },
  { type: "agreement_versions", data: agreementVersions },
];
