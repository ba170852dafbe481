import { readStoredJson, store } from "../common/storage";
import { session } from "./session";

/** A payment or verification that is finished outside the app, and polled when the user is back. */
type OutsideStep = (Payment | Verification) & { openedAt: number; lastCheckedAt: number };

export interface Payment {
  kind: "topup" | "product";
  paymentId: string;
  /** What is bought; empty for a top-up */
  productId: string;
  /** "充值¥20.00": for when it is told how it ended. Steps of earlier releases have none. */
  what?: string;
  /** Something has taken its place: that nothing was paid for it is no news. */
  isReplaced?: true;
  /** The money is for a task that a publisher is about to submit. */
  returningToPublisher: boolean;
}

interface Verification {
  kind: "real-name";
  verificationId: string;
  /** An Alipay account was sent with it, to be bound once the person is verified. */
  expectsAlipay: boolean;
}

/** Polls a step: gives null while it is open, else a function that shows its outcome. */
type Check<Step> = (step: Step) => Promise<(() => void) | null>;

const checks: Partial<Record<OutsideStep["kind"], Check<never>>> = {};

export function checkOutsideSteps<Kind extends OutsideStep["kind"]>(
  kind: Kind,
  check: Check<Kind extends "real-name" ? Verification : Payment>,
) {
  checks[kind] = check;
}

const KEY = "korvel-pending-external-actions-v1";
const DAY_MS = 86_400_000;
const FIVE_MINUTES_MS = 300_000;
const PAUSE_MS = 700;
/** A question may be lost, or come before the provider knows. Who sees no outcome pays again. */
const REPEAT_AFTER_MS = [2_000, 4_000, 8_000];

let steps = readSteps();
let isChecking = false;
let repeats: number[] = [];

/** Looks for the outcome of steps whenever the app is in front again. */
export function startOutsideSteps() {
  addEventListener("focus", askAfterReturn);
  addEventListener("pageshow", askAfterReturn);
  document.addEventListener("visibilitychange", () => document.hidden || askAfterReturn());
}

function askAfterReturn() {
  repeats = [...REPEAT_AFTER_MS];
  askAboutOutsideSteps();
}

export function addOutsideStep(step: Payment | Verification) {
  const added = { ...step, openedAt: Date.now(), lastCheckedAt: 0 };
  if (step.kind !== "real-name") replacePayments(step.kind, step.productId);
  keep([...steps.filter((earlier) => nameOf(earlier) !== nameOf(added)), added]);
  // A verification does not leave the app, so no focus event would start its check.
  if (step.kind === "real-name") askAfterReturn();
}

/** A payment may be ordered again; of verifications only the last one counts. */
const nameOf = (step: OutsideStep) => (step.kind === "real-name" ? step.kind : step.paymentId);

export function forgetOutsideSteps() {
  keep([]);
}

/** Payments for the same thing whose outcome nobody has heard yet */
export const openPayments = (kind: Payment["kind"], productId: string) =>
  steps.filter((step): step is Payment & OutsideStep => step.kind === kind && step.productId === productId);

export function replacePayments(kind: Payment["kind"], productId: string) {
  const replaced = openPayments(kind, productId);
  for (const step of replaced) step.isReplaced = true;
  // Without any, it would take what another tab has kept.
  if (replaced.length > 0) keep(steps);
}

export const dropOutsideStep = (step: OutsideStep) => keep(steps.filter((other) => other !== step));

let planned = 0;

/** Also with the news, for as long as one is open. Providers need a moment after an opening or a question. */
export function askAboutOutsideSteps() {
  if (steps.length === 0 || !session()) return;
  const last = Math.max(...steps.flatMap(({ openedAt, lastCheckedAt }) => [openedAt, lastCheckedAt]));
  const pause = Math.min(PAUSE_MS, last + PAUSE_MS - Date.now());
  clearTimeout(planned);
  planned = window.setTimeout(checkNow, Math.max(180, pause));
}

async function checkNow() {
  // The check that is running may have begun before the user came back, so another one follows it.
  if (isChecking) return askAboutOutsideSteps();
  isChecking = true;
  const due = steps;
  for (const step of due) step.lastCheckedAt = Date.now();
  // A step whose check fails is kept and checked the next time.
  const outcomes = await Promise.all(due.map((step) => checks[step.kind]?.(step as never).catch(() => null)));
  isChecking = false;
  // An outcome is told only to somebody who is looking. Whoever has left again is told after his next return.
  if (document.hidden) return;
  // The user may have signed out, or done the same step anew, meanwhile.
  const ended = due.filter((step, position) => outcomes[position] && steps.includes(step));
  keep(steps.filter((step) => !ended.includes(step)));
  for (const step of ended) outcomes[due.indexOf(step)]?.();
  const pause = repeats.shift();
  if (pause) setTimeout(() => document.hidden || askAboutOutsideSteps(), pause);
}

/** Also in the lasting storage: a phone may end the app while its user pays, and a web view's session with it. */
function keep(next: OutsideStep[]) {
  steps = next;
  const stored = steps.length ? JSON.stringify(steps) : null;
  store(KEY, stored, "sessionStorage");
  store(KEY, stored);
}

function readSteps(): OutsideStep[] {
  const stored = readStoredJson(KEY, "sessionStorage") ?? readStoredJson(KEY);
  return Array.isArray(stored) ? stored.filter(isStep) : [];
}

function isStep(step: OutsideStep | null): boolean {
  const age = Date.now() - Number(step?.openedAt);
  if (!step || !(age <= DAY_MS && age >= -FIVE_MINUTES_MS)) return false;
  if (step.kind === "real-name") return Boolean(step.verificationId);
  return (
    Boolean(step.paymentId) && (step.kind === "topup" || (step.kind === "product" && Boolean(step.productId)))
  );
}
