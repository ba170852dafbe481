import { statusMessage } from "../common/problem";
import { store } from "../common/storage";
import { blankWhatIsHidden } from "../shell/blank-page";
import { closeAllLayers } from "../shell/layers";
import { whenTabOpens } from "../shell/tabs";
import { notifyUnlessInUse } from "../shell/toast";
import { leaveAllViews, readShownViews } from "../shell/views";
import { checkHealth } from "./api";
import { isUnanswered } from "./api-error";
import type { Area } from "./area";
import { forgetRemotes } from "./remote";
import { askToSignIn, session } from "./session";

let areas: Area[] = [];

const NEWS_EVERY_MS = 30_000;
const ABSENCE_MS = 60_000;

/** What the app reads when it opens: everything for a user, the tasks on offer behind the gate for a visitor. */
export function readFirst(all: Area[]) {
  areas = all;
  void (session() ? syncAll() : syncPublic());
}

export function startSynchronisation() {
  keepOutDemonstrationState();
  readAfterAbsence();
  setInterval(() => document.hidden || readNews(), NEWS_EVERY_MS);
  whenTabOpens(readNews);
  if (!session()) askToSignIn();
}

/** Reloads the data when the page was in the background for long, or the network is back. */
function readAfterAbsence() {
  let leftAt = Date.now();
  const read = () => session() && void syncAll();
  document.addEventListener("visibilitychange", () => {
    if (document.hidden) leftAt = Date.now();
    else if (Date.now() - leftAt > ABSENCE_MS) read();
    else void readNews();
  });
  window.addEventListener("online", read);
}

export const syncPublic = () => Promise.allSettled(areas.map((area) => area.readPublic?.()));

let news: Promise<unknown> | null = null;

/** The poll for badges. Only one runs at a time. */
export async function readNews() {
  if (!session() || running) return;
  news ??= Promise.allSettled(areas.map((area) => area.readNews?.())).finally(() => {
    news = null;
  });
  await news;
}

let running: { userId: string | undefined; done: Promise<void> } | null = null;

/** Reads everything anew. While one synchronisation runs, further calls of the same user wait for it. */
export function syncAll(): Promise<void> {
  const userId = session()?.user.id;
  if (running && running.userId === userId) return running.done;
  const done = readAll()
    .catch((error) => {
      // When the session has ended or changed meanwhile, the user has already been told what matters.
      if (session()?.user.id !== userId) return;
      if (userId) notifyUnlessInUse(statusMessage(error));
      else askToSignIn(statusMessage(error));
    })
    .finally(() => {
      if (running?.done === done) running = null;
    });
  running = { userId, done };
  return done;
}

/** A silent full read after a write with an unknown outcome. Unlike `syncAll` it never joins one that began earlier. */
export async function readAnew() {
  if (session()) await readAll().catch(() => {});
}

/** All reads go out together, in the order of the areas. */
async function readAll() {
  const reads = areas.map((area) => area.readPublic?.());
  if (session()) reads.push(...areas.map((area) => area.read?.()));
  const shownViews = session() ? readShownViews() : undefined;
  const [health, shown, ...others] = await Promise.allSettled([checkHealth(), shownViews, ...reads]);
  // A failed health check explains all other failures, so only it is told.
  if (health.status === "rejected") throw health.reason;
  // Of the reads without an answer, only that of the shown view is told: a message about any other would seem to be
  // about what the user has just done.
  if (shown.status === "rejected" && isUnanswered(shown.reason)) throw shown.reason;
  for (const outcome of others)
    if (outcome.status === "rejected" && !isUnanswered(outcome.reason)) throw outcome.reason;
}

/** Nothing that one user saw or left open may reach the next. */
export function forgetUser() {
  running = null;
  closeAllLayers();
  forgetRemotes();
  for (const area of areas) area.forget?.();
  leaveAllViews();
  blankWhatIsHidden();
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

function keepOutDemonstrationState() {
  if (__DEMONSTRATION__) return;
  for (const key of demonstrationKeys) store(key, null);
  // Hosts may still write them.
  const { setItem } = Storage.prototype;
  Storage.prototype.setItem = function (key, value) {
    if (demonstrationKeys.includes(String(key)) && this === localStorage) return;
    setItem.call(this, key, value);
  };
}
