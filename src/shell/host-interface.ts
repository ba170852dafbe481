/*
 * Puts functions of the backend, marketplace, mine and shell modules on `window` under fixed
 * names, some of them grouped in nested objects. Many entries are the imported functions
 * themselves, so a call from outside runs the same code on the same state as a call from a screen.
 * The others are mostly thin wrappers that read state at the moment of the call or translate
 * between a task's index and the task. None of the names can be reached before
 * `publishHostInterface` has run.
 */
import { apiBase, send, statusMessage } from "../backend/api";
import { syncPlatformState } from "../backend/platform";
import { session } from "../backend/session";
import { logoutCurrentAccount } from "../backend/sign-in-actions";
import { syncAll } from "../backend/synchronise";
import { signUpFor } from "../backend/worker-actions";
import { applications, syncApplications } from "../marketplace/applications";
import { openApplicationsPage } from "../marketplace/applications-screen";
import { setTaskDescriptions } from "../marketplace/category-texts";
import { setTaskConversations } from "../marketplace/conversations";
import { outcomes } from "../marketplace/demonstration-review";
import { refreshTypedTaskSteps } from "../marketplace/detail-screen";
import { setTaskDeviceSettings } from "../marketplace/device-limit";
import { openComments } from "../marketplace/discover-comments";
import { getApplicationRatings, publisherRatingSummary, setApplicationRatings } from "../marketplace/ratings";
import { repeatLimitLabel } from "../marketplace/repeat-limit";
import { getTaskAuditSpecialPrompts, setTaskAuditSpecialPrompts } from "../marketplace/sign-up-prompts";
import {
  getTaskExampleImageConfig,
  setTaskExampleImages,
  setTaskQrSteps,
  upsertTaskExampleImages,
} from "../marketplace/step-examples";
import { getTaskMenuPageSettings, setTaskMenuPages } from "../marketplace/task-info-pages";
import { taskAt, taskDisplayNo, taskIndexOf } from "../marketplace/tasks";
import { ownUserId } from "../mine/account";
import { wallet } from "../mine/wallet";
import { handleAndroidBack } from "./back-button";
import { platformForHost } from "./platform-for-host";
import { notify } from "./toast";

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
    // Wrapped so that arguments given by a host do not reach `syncPlatformState`.
    syncBenefits: () => syncPlatformState(),
    logout: logoutCurrentAccount,
    getSession: session,
    // Reads `wallet` at each call, so a host gets the present one and not the one from start-up.
    // While there is none, it gets zero amounts, as strings, and an empty ledger, and need not
    // check for null.
    getWallet: () => wallet ?? { account: { balance_cents: "0", frozen_cents: "0" }, ledger: [] },
    getPlatform: platformForHost,
  },
  /** Hosts name a task by its index, which `getTaskIndex` tells. */
  korvelCriticalStateSync: {
    // A rejected sign-up is shown to the user as a message, and the promise handed to the host
    // then fulfils. That it fulfils does not prove that the sign-up succeeded.
    registerTask: (taskIndex: number) =>
      signUpFor(taskAt(taskIndex)).catch((error) => notify(statusMessage(error))),
    syncApplications,
    getTaskIndex: taskIndexOf,
    // Each record is a shallow copy with its index added, worked out anew at each call. Setting a
    // field on the copy leaves the app's record alone, but nested objects are shared.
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
  // Copies the top level only: a nested object such as `korvelRealApi` is the very one held here.
  // A property of the same name on `window` is overwritten.
  Object.assign(window, hostInterface);
}
