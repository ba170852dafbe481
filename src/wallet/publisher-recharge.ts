import { readStoredJson, store } from "../common/storage";
import { walletPage } from "./wallet-page";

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

/** A host may give the sums as text. */
export type GivenSums = Partial<Record<"requiredAmount" | "currentBalance", number | string>>;

export function awaitPublisherRecharge(given: GivenSums): PublisherRecharge {
  const next = rechargeOf(given);
  remember(next);
  return next;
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
  store(KEY, next && JSON.stringify(next), "sessionStorage");
}

function readPending(): PublisherRecharge | null {
  const stored = readStoredJson(KEY, "sessionStorage") as Partial<PublisherRecharge> | null;
  return stored?.source === "publisher" ? rechargeOf(stored) : null;
}

function rechargeOf({ requiredAmount, currentBalance }: GivenSums): PublisherRecharge {
  return {
    source: "publisher",
    requiredAmount: positive(requiredAmount),
    currentBalance: positive(currentBalance),
  };
}

function positive(value: unknown): number {
  const sum = Number(value);
  return Number.isFinite(sum) && sum > 0 ? sum : 0;
}
