import { openApplicationsPage } from "../applications/applications-screen";
import { ownUserId } from "../backend/account";
import { apiBase, send, statusMessage } from "../backend/api";
import { syncPlatformState } from "../backend/platform";
import { session } from "../backend/session";
import { syncAll } from "../backend/synchronise";
import { setTaskConversations } from "../chat/conversations";
import { outcomes } from "../demonstration/review";
import { refreshTypedTaskSteps } from "../detail/detail-screen";
import { setTaskDeviceSettings } from "../detail/device-limit";
import { repeatLimitLabel } from "../detail/repeat-limit";
import { getTaskAuditSpecialPrompts, setTaskAuditSpecialPrompts } from "../detail/sign-up-prompts";
import {
  getTaskExampleImageConfig,
  setTaskExampleImages,
  setTaskQrSteps,
  upsertTaskExampleImages,
} from "../detail/step-examples";
import { getTaskMenuPageSettings, setTaskMenuPages } from "../detail/task-info-pages";
import { signUpFor } from "../detail/worker-actions";
import { openComments } from "../discover/discover-comments";
import { handleAndroidBack } from "../shell/back-button";
import { notify } from "../shell/toast";
import { logoutCurrentAccount } from "../sign-in/sign-in-actions";
import { applications, syncApplications } from "../tasks/applications";
import { setTaskDescriptions } from "../tasks/category-texts";
import { getApplicationRatings, publisherRatingSummary, setApplicationRatings } from "../tasks/ratings";
import { taskAt, taskDisplayNo, taskIndexOf } from "../tasks/tasks";
import { wallet } from "../wallet/wallet";
import { platformForHost } from "./platform-for-host";

/** What the app offers to the page or phone shell that holds it. Inside the app nothing calls these. */
const hostInterface = {
  /** False only in the build that runs without a server. */
  __kvlRealBackendMode: !__DEMONSTRATION__,
  /** Sends a request as the signed-in user: `korvelApi("/tasks/…", { method: "POST", body: {…} })`. */
  korvelApi: send,
  korvelCurrentUserId: ownUserId,
  korvelRealApi: {
    baseUrl: apiBase,
    sync: syncAll,
    syncBenefits: () => syncPlatformState(),
    logout: logoutCurrentAccount,
    getSession: session,
    getWallet: () => wallet ?? { account: { balance_cents: "0", frozen_cents: "0" }, ledger: [] },
    getPlatform: platformForHost,
  },
  /** Hosts name a task by its index, which `getTaskIndex` tells. */
  korvelCriticalStateSync: {
    registerTask: (taskIndex: number) =>
      signUpFor(taskAt(taskIndex)).catch((error) => notify(statusMessage(error))),
    syncApplications,
    getTaskIndex: taskIndexOf,
    getApplications: () =>
      applications.map((record) => ({ ...record, taskIndex: taskIndexOf(record.taskId) })),
  },
  /** The phone shell calls it for every press of the system's back button. */
  __kvlHandleAndroidBack: handleAndroidBack,
  korvelTaskDisplayNo: taskDisplayNo,
  korvelSetTaskConversations: setTaskConversations,
  korvelOpenDiscoverComments: openComments,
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
  setTaskDescriptions,
  setTaskDeviceSettings,
  korvelSetTaskExampleImages: setTaskExampleImages,
  korvelUpsertTaskExampleImages: upsertTaskExampleImages,
  korvelSetTaskQrSteps: setTaskQrSteps,
  korvelGetTaskExampleImageConfig: getTaskExampleImageConfig,
  ...(__DEMONSTRATION__ && outcomes),
};

export function publishHostInterface() {
  Object.assign(window, hostInterface);
}
