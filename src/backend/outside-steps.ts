import { readStoredJson, store } from "../common/storage";
import { session } from "./session";

/** Something that the user finishes outside the app, such as a payment. It is asked for when the user is back. */
export interface OutsideStep {
  kind: string;
  /** The server's id of it */
  id: string;
  openedAt: number;
  lastCheckedAt: number;
  detail: Record<string, unknown>;
}

/** Asks how a step stands; gives null while it is open, else what then has to be shown. */
type Check = (step: OutsideStep) => Promise<(() => void) | null>;

const checks: Record<string, Check> = {};

export function checkOutsideSteps(kind: string, check: Check) {
  checks[kind] = check;
}

const KEY = "korvel-pending-external-actions-v1";
const DAY_MS = 86_400_000;
const FIVE_MINUTES_MS = 300_000;
const PAUSE_MS = 700;

let steps = readSteps();
let isChecking = false;

/** Looks for the outcome of steps whenever the app is in front again. */
export function startOutsideSteps() {
  addEventListener("focus", plan);
  addEventListener("pageshow", plan);
  document.addEventListener("visibilitychange", () => document.visibilityState === "visible" && plan());
}

export function addOutsideStep(kind: string, id: string, detail: OutsideStep["detail"] = {}) {
  keep([
    ...steps.filter((step) => step.id !== id),
    { kind, id, detail, openedAt: Date.now(), lastCheckedAt: 0 },
  ]);
}

export function forgetOutsideSteps() {
  keep([]);
}

function plan() {
  if (steps.length === 0 || !session()) return;
  const age = Date.now() - Math.min(...steps.map(({ openedAt }) => openedAt));
  setTimeout(checkNow, Math.max(180, PAUSE_MS + 60 - age));
}

async function checkNow() {
  const now = Date.now();
  const due = steps.filter((step) => now - step.openedAt >= PAUSE_MS && now - step.lastCheckedAt >= PAUSE_MS);
  if (isChecking || due.length === 0) return;
  isChecking = true;
  for (const step of due) step.lastCheckedAt = now;
  // What cannot be asked now stays for the next time.
  const outcomes = await Promise.all(due.map((step) => checks[step.kind]?.(step).catch(() => null)));
  isChecking = false;
  // The user may have signed out, or done the same step anew, meanwhile.
  const ended = due.filter((step, position) => outcomes[position] && steps.includes(step));
  keep(steps.filter((step) => !ended.includes(step)));
  for (const step of ended) outcomes[due.indexOf(step)]?.();
}

function keep(next: OutsideStep[]) {
  steps = next;
  store(KEY, steps.length ? JSON.stringify(steps) : null, sessionStorage);
}

function readSteps(): OutsideStep[] {
  const stored = readStoredJson(KEY, sessionStorage);
  const age = (step: OutsideStep) => Date.now() - step.openedAt;
  return Array.isArray(stored)
    ? stored.filter((step) => step?.kind && step.id && age(step) <= DAY_MS && age(step) >= -FIVE_MINUTES_MS)
    : [];
}
