import { readStoredJson, store } from "../common/storage";
import { openForm, walletPage } from "./wallet-screen";

/** A publisher whose money did not suffice for a task, and who goes back to its form whatever the recharge brings. */
export interface PublisherRecharge {
  source: "publisher";
  /** in yuan */
  requiredAmount: number;
  currentBalance: number;
}

type Outcome = "success" | "failed" | "cancelled";

const KEY = "korvel-wallet-return-context-v1";
let pending = readPending();

export const publisherRecharge = () => pending;

type RechargeEnded = (status: Outcome, message: string) => boolean;
let onEnded: RechargeEnded = () => false;

/** Who takes the publisher back: the publish form. After a reload none is open, and it answers false. */
export function whenPublisherRechargeEnds(tell: RechargeEnded) {
  onEnded = tell;
}

/** Opens the recharge form with the missing amount filled in. */
export function openPublisherRecharge({ requiredAmount = 0, currentBalance = 0 }) {
  remember({
    source: "publisher",
    requiredAmount: positive(requiredAmount),
    currentBalance: positive(currentBalance),
  });
  // Less than a thousandth of a cent is an error of the subtraction, not money.
  const missingCents = Math.ceil((requiredAmount - currentBalance) * 100 - 0.001);
  openForm("recharge", (Math.max(1_000, missingCents) / 100).toFixed(2));
}

/** False when no publish form waits for the recharge: then it ends like any other. */
export function finishPublisherRecharge(status: Outcome = "cancelled", message = ""): boolean {
  if (!pending) return false;
  remember(null);
  if (!onEnded(status, message)) return false;
  walletPage.close();
  return true;
}

export const forgetPublisherRecharge = () => remember(null);

function remember(next: PublisherRecharge | null) {
  pending = next;
  store(KEY, next && JSON.stringify(next), sessionStorage);
}

function readPending(): PublisherRecharge | null {
  const stored = readStoredJson(KEY, sessionStorage) as Partial<PublisherRecharge> | null;
  if (stored?.source !== "publisher") return null;
  const { requiredAmount, currentBalance } = stored;
  return {
    source: "publisher",
    requiredAmount: positive(requiredAmount),
    currentBalance: positive(currentBalance),
  };
}

function positive(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : 0;
}
