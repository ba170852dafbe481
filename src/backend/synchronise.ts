import { store } from "../common/storage";
import { closeAllLayers } from "../shell/layers";
import { notify } from "../shell/toast";
import { showAuth } from "../sign-in/sign-in-gate";
import { forgetApplications, syncApplications } from "../tasks/applications";
import { setApplicationRatings } from "../tasks/ratings";
import { forgetTasks, syncPublicTasks } from "../tasks/tasks";
import { syncWallet } from "../wallet/wallet";
import { forgetWallet } from "../wallet/wallet-screen";
import { api, checkHealth, statusMessage, syncSystemSettings } from "./api";
import { dropRunningReads, newest } from "./newest";
import { forgetOutsideSteps } from "./outside-steps";
import { forgetPlatformState, syncHomeConfiguration, syncPlatformState } from "./platform";
import { saveSession, session } from "./session";

/** What the app reads when it opens: everything for a user, the tasks on offer behind the gate for a visitor. */
export function startSynchronisation() {
  removeDemonstrationState();
  readAfterAbsence();
  if (session()) return void syncAll();
  showAuth();
  void Promise.allSettled([syncPublicTasks(), syncSystemSettings(), syncHomeConfiguration()]);
}

/** Others go on working while the phone is in a pocket or without a network. */
function readAfterAbsence() {
  let leftAt = Date.now();
  const read = () => session() && void syncAll();
  document.addEventListener("visibilitychange", () => {
    if (document.hidden) leftAt = Date.now();
    else if (Date.now() - leftAt > ABSENCE_MS) read();
  });
  window.addEventListener("online", read);
}

const ABSENCE_MS = 60_000;

let running: { token: string | undefined; done: Promise<void> } | null = null;

/** Reads everything anew. While one synchronisation runs, further calls of the same user wait for it. */
export function syncAll(): Promise<void> {
  const token = session()?.token;
  if (running && running.token === token) return running.done;
  const done = readAll()
    .catch((error) => {
      // When the session has ended or changed meanwhile, the user has already been told what matters.
      if (session()?.token !== token) return;
      if (token) notify(statusMessage(error));
      else showAuth(statusMessage(error));
    })
    .finally(() => {
      if (running?.done === done) running = null;
    });
  running = { token, done };
  return done;
}

/** All reads go out together, in the order in which their replies are wanted on the screen. */
async function readAll() {
  const reads = [
    syncPublicTasks(),
    syncSystemSettings(),
    ...(session() ? readsOfUser() : [syncHomeConfiguration()]),
  ];
  const outcomes = await Promise.allSettled([checkHealth(), ...reads]);
  // A server that is not well comes first: it is the reason for whatever else failed.
  const failed = outcomes.find(({ status }) => status === "rejected");
  if (failed) throw (failed as PromiseRejectedResult).reason;
}

/** What belongs to the signed-in user; `forgetUser` names the same. */
const readsOfUser = () => [syncOwnUser(), syncApplications(), syncWallet(), syncPlatformState()];

/** Nothing that one user saw or left open may reach the next. */
export function forgetUser() {
  dropRunningReads();
  forgetOutsideSteps();
  closeAllLayers();
  forgetApplications();
  setApplicationRatings([]);
  forgetWallet();
  forgetPlatformState();
  forgetTasks();
}

export async function syncOwnUser() {
  await newest(
    "own-user",
    () => api("GET /auth/me"),
    ({ user }) => {
      const current = session();
      if (current) saveSession({ ...current, user });
    },
  );
}

/** Earlier versions kept these models on the device. Now the server has them. */
const demonstrationKeys = [
  "korvel_application_ratings_v1",
  "korvel-chat-threads-v1",
  "korvel-commercial-system-v1",
  "korvel-completed-bounty-names",
  "korvel-daily-completions",
  "korvel-lifetime-completions",
  "korvel-member-review-workflow-v1",
  "korvel-mine-config-v1",
  "korvel-once-completed-task-ids",
  "korvel-once-completed-titles",
  "korvel-publisher-system-v1",
  "korvel-blocked-task-titles",
  "kvlDeletedTaskRecords",
];

function removeDemonstrationState() {
  if (__DEMONSTRATION__) return;
  for (const key of demonstrationKeys) store(key, null);
}
