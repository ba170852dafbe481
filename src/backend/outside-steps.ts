import { readStoredJson, store } from "../common/storage";
import { session } from "./session";

/** Something that the user finishes outside the app. It is asked for when the user is back. */
type OutsideStep = (Payment | Verification) & { openedAt: number; lastCheckedAt: number };

interface Payment {
  kind: "topup" | "product";
  paymentId: string;
  /** What is bought; empty for a top-up */
  productId: string;
  /** The money is for a task that a publisher is about to submit. */
  returningToPublisher: boolean;
}

interface Verification {
  kind: "real-name";
  verificationId: string;
  /** An Alipay account was sent with it, to be bound once the person is verified. */
  expectsAlipay: boolean;
}

/** Asks how a step stands; gives null while it is open, else what then has to be shown. */
type Check<Step> = (step: Step) => Promise<(() => void) | null>;

const checks: Partial<Record<OutsideStep["kind"], Check<never>>> = {};

export function checkOutsideSteps<Kind extends OutsideStep["kind"]>(
  kind: Kind,
  check: Check<Extract<OutsideStep, { kind: Kind }>>,
) {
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

export function addOutsideStep(step: Payment | Verification) {
  const added = { ...step, openedAt: Date.now(), lastCheckedAt: 0 };
  keep([...steps.filter((earlier) => nameOf(earlier) !== nameOf(added)), added]);
  // Nobody has left the app for a verification, so nobody comes back from it either.
  if (step.kind === "real-name") plan();
}

/** A payment may be ordered again; of verifications only the last one counts. */
const nameOf = (step: OutsideStep) => (step.kind === "real-name" ? step.kind : step.paymentId);

export function forgetOutsideSteps() {
  keep([]);
}

let planned = 0;

/** Providers need a moment after each question, and after the step was opened. */
function plan() {
  if (steps.length === 0 || !session()) return;
  const last = Math.max(...steps.flatMap(({ openedAt, lastCheckedAt }) => [openedAt, lastCheckedAt]));
  const pause = Math.min(PAUSE_MS, last + PAUSE_MS - Date.now());
  clearTimeout(planned);
  planned = window.setTimeout(checkNow, Math.max(180, pause));
}

async function checkNow() {
  // The answer on its way may be older than the user's return.
  if (isChecking) return plan();
  isChecking = true;
  const due = steps;
  for (const step of due) step.lastCheckedAt = Date.now();
  // What cannot be asked now stays for the next time.
  const outcomes = await Promise.all(due.map((step) => checks[step.kind]?.(step as never).catch(() => null)));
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
