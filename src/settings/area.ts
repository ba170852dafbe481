/*
 * Joins the settings screens to the app as one area: what runs at the start, which controls lead
 * to which handlers, which names open a screen, and what is emptied when the area is told to
 * forget. The work itself is done in the imported modules.
 */
import "./settings.css";
import type { Area } from "../client/area";
import { startAgreements } from "./agreements-view";
import { applyLargeFont } from "./display";
import { emptyForms } from "./parts";
import { savePreferences, startPreferences } from "./preferences-view";
import { privacy } from "./privacy";
import { privacyActions } from "./privacy-actions";
import { openSecurity, securityActions, sessions } from "./security-view";
import { logOut, openSettings, startSettings } from "./settings-center";

/** 设置中心: password and devices, notifications, agreements, personal data and the way out. */
export const settings: Area = {
  start() {
    applyLargeFont();
    startSettings();
    startPreferences();
    startAgreements();
  },
  actions: [
    ...securityActions,
    ...privacyActions,
    { control: "[data-phase6-notification-preference-form]", on: "submit", run: savePreferences },
    { control: '[data-kvl-settings-logout="confirm"]', run: logOut },
  ],
  entries: { settings: openSettings, "account-security": openSecurity },
  forget: emptyForms,
  // Until a source has been read its part is undefined, so that a starting value is not mistaken
  // for real data.
  hostState: () => ({
    sessions: sessions.isRead ? sessions.value : undefined,
    privacy: privacy.isRead ? privacy.value : undefined,
  }),
};
