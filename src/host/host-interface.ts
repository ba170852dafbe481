import { ownUserId } from "../client/account";
import { apiBase, type RequestOptions, send } from "../client/api";
import type { Area } from "../client/area";
import { session } from "../client/session";
import { syncAll } from "../client/synchronise";
import { copyOf } from "../common/copy-of";
import { handleAndroidBack } from "../shell/back-button";
import { shrunkForHost, uploadForHost } from "./picture-upload";

/** Hosts count on these members too, but the app keeps no such lists. */
const notKept = {
  projectNames: [],
  reports: [],
  publisherApplicationExports: [],
  admin: {
    reports: [],
    withdrawals: [],
    appeals: [],
    taskViolations: [],
    userViolations: [],
    products: [],
    membershipBenefits: [],
    configAudit: [],
  },
};

/** Publishes what the app offers to the page or phone shell that holds it: these globals, and those of the areas. */
export function publishHostInterface(areas: Area[]) {
  const ground = {
    /** False only in the build that runs without a server. */
    __kvlRealBackendMode: !__DEMONSTRATION__,
    /** Sends a request as the signed-in user: `korvelApi("/tasks/…", { method: "POST", body: {…} })`. */
    korvelApi: (path: string, options?: RequestOptions) => send(path, options, { takesNoContent: true }),
    korvelCurrentUserId: ownUserId,
    korvelUploadManagedEvidence: uploadForHost,
    korvelCompressOperationalEvidence: shrunkForHost,
    korvelRealApi: {
      baseUrl: apiBase,
      sync: syncAll,
      getSession: session,
      getPlatform: () => copyOf({ ...notKept, ...joined(areas.map((area) => area.hostState?.())) }),
    },
    /** The phone shell calls it for every press of the system's back button. */
    __kvlHandleAndroidBack: handleAndroidBack,
  };
  Object.assign(window, joined([ground, ...areas.map((area) => area.host)]));
}

/** Several areas may each add members to one object, such as `korvelRealApi`. */
function joined(parts: (object | undefined)[]) {
  const all: Record<string, unknown> = {};
  for (const [name, value] of parts.flatMap((part) => Object.entries(part ?? {}))) {
    all[name] = name in all ? Object.assign({}, all[name], value) : value;
  }
  return all;
}
