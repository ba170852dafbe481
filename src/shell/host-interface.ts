import { api, apiBase, type RequestOptions } from "../backend/api";
import { platform, syncPlatformState } from "../backend/platform";
import { session } from "../backend/session";
import { logoutCurrentAccount } from "../backend/sign-in-actions";
import { syncAll } from "../backend/synchronise";
import { openApplicationsPage } from "../marketplace/applications-screen";
import { setTaskConversations } from "../marketplace/conversations";
import { refreshTypedTaskSteps } from "../marketplace/detail-screen";
import { getApplicationRatings, publisherRatingSummary, setApplicationRatings } from "../marketplace/ratings";
import { repeatLimitLabel } from "../marketplace/repeat-limit";
import { getTaskAuditSpecialPrompts, setTaskAuditSpecialPrompts } from "../marketplace/sign-up-prompts";
import { getTaskMenuPageSettings, setTaskMenuPages } from "../marketplace/task-info-pages";
import { taskDisplayNo } from "../marketplace/tasks";
import { ownUserId } from "../mine/account";
import { handleAndroidBack } from "./back-button";

/** What the app offers to the page or phone shell that holds it. Inside the app nothing calls these. */
const hostInterface = {
  /** False only in the build that runs without a server. */
  __kvlRealBackendMode: !__DEMONSTRATION__,
  /** Sends a request as the signed-in user: `korvelApi("/tasks/…", { method: "POST", body: {…} })`. */
  korvelApi: (path: string, options?: RequestOptions) => api(path, options),
  korvelCurrentUserId: ownUserId,
  korvelRealApi: {
    baseUrl: apiBase,
    sync: syncAll,
    syncBenefits: () => syncPlatformState(),
    logout: logoutCurrentAccount,
    getSession: session,
    /** A copy: a host may change it without harm. */
    getPlatform: () => JSON.parse(JSON.stringify(platform)),
  },
  /** The phone shell calls it for every press of the system's back button. */
  __kvlHandleAndroidBack: handleAndroidBack,
  korvelTaskDisplayNo: taskDisplayNo,
  korvelSetTaskConversations: setTaskConversations,
  korvelRepeatLimitLabel: repeatLimitLabel,
  korvelRefreshTypedTaskSteps: refreshTypedTaskSteps,
  getTaskAuditSpecialPrompts,
  setTaskAuditSpecialPrompts,
  korvelOpenApplicationsPage: openApplicationsPage,
  getTaskMenuPageSettings,
  setTaskMenuPages,
  korvelSetApplicationRatings: setApplicationRatings,
  korvelSetPublisherRatings: setApplicationRatings,
  korvelGetApplicationRatings: getApplicationRatings,
  korvelGetPublisherRatingSummary: publisherRatingSummary,
};

export function publishHostInterface() {
  Object.assign(window, hostInterface);
}
