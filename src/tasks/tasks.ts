import type { ServerTask } from "../../contract/tasks";
import { isAhead } from "../../rules/hall";
import { payoutCents, yuanText } from "../../rules/money";
import { memberPayoutBps, ownUserId } from "../backend/account";
import { api } from "../backend/api";
import { newest } from "../backend/newest";
import { serverNow } from "../common/server-time";
import { redraw } from "../shell/redraw";
import { applicationOf } from "./applications";

/** The tasks on offer, in the server's order. Only the home and hall lists read it. */
export let publicTasks: ServerTask[] = [];
/** Until they are known nobody can say that there are none. */
export let publicTasksAre: "awaited" | "known" | "out of reach" = "awaited";

/** Every task that a screen may open, on offer or not: sign-ups, views and stores name others too.
 *  Those on offer come first. */
const known = new Map<string, ServerTask>();

export function taskById(id: string): ServerTask | undefined {
  return known.get(id);
}

/** Host pages name a task by its index among all that are known. It holds until the next synchronisation. */
export function taskAt(index: unknown): ServerTask | undefined {
  return /^\d+$/.test(String(index)) ? [...known.values()][Number(index)] : undefined;
}

export function taskIndexOf(id: string): number {
  return [...known.keys()].indexOf(id);
}

export async function syncPublicTasks() {
  if (publicTasksAre === "out of reach") expectTasks();
  await newest(
    "public-tasks",
    () => api("GET /tasks", { query: { limit: 100 } }),
    ({ items }) => {
      publicTasks = items;
      const before = [...known.values()];
      known.clear();
      publicTasksAre = "known";
      rememberTasks(items);
      rememberTasks(before.filter(({ id }) => !known.has(id)));
      redraw();
    },
  ).catch((error) => {
    if (publicTasksAre === "awaited") publicTasksAre = "out of reach";
    redraw();
    throw error;
  });
}

function expectTasks() {
  publicTasksAre = "awaited";
  redraw();
}

/** Reads one task anew, also one that is no longer on offer. */
export async function syncTask(id: string) {
  const { task } = await api("GET /tasks/:id", { id });
  rememberTasks([task]);
  redraw();
}

export function rememberTasks(tasks: ServerTask[]) {
  for (const task of tasks) known.set(task.id, task);
}

export function forgetTasks() {
  publicTasks = [];
  known.clear();
  expectTasks();
}

/** What the viewer is paid for the task: by the terms of the sign-up that governs it, else by those of today. */
export function rewardText(task: ServerTask): string {
  const signedUp = applicationOf(task.id);
  return yuanText(
    signedUp
      ? payoutCents(signedUp.taskSnapshot.unitRewardMicros, signedUp.memberPayoutRateBps)
      : payoutCents(task.unitRewardMicros, memberPayoutBps()),
  );
}

export const isOwnTask = (task: ServerTask) => task.publisherId === ownUserId();
export const isQuick = (task: ServerTask) => task.expeditedReview || task.reviewMode === "quick";
export const isTopped = (task: ServerTask) => isAhead(task.toppedUntil, serverNow());
export const isRecommended = (task: ServerTask) => isAhead(task.recommendationUntil, serverNow());

/** The number that people read to each other: the last 8 digits of the id, or one made from it. */
export function taskDisplayNo(id: string): string {
  const digits = id.replace(/\D/g, "");
  if (/^\d{7,8}$/.test(id)) return id;
  if (digits.length >= 6) return digits.slice(-8);
  let hash = 0;
  for (const character of id) hash = (hash * 31 + character.charCodeAt(0)) % 9_000_000;
  return String(1_000_000 + hash);
}
