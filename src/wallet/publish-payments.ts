/*
 * Joins the reward entry and the fee entry of one publication into a single payment for display. A
 * first pass gathers the parts by task and second; a second pass keeps the ledger's order, puts
 * the payment where the first part stands and drops the other. A part without its counterpart
 * stays as it is, and the given entries are not changed.
 */
import type { LedgerDetail, LedgerEntry } from "../../contract/wallet";

/** The two entries that a publication was once booked as. */
interface Publication {
  task_reward_freeze?: LedgerEntry;
  task_service_fee?: LedgerEntry;
}

/** Shows a publication that was booked as reward and fee, for one task in one second, as the one payment it was. */
export function mergeTaskPublishLedger(ledger: LedgerEntry[]): LedgerEntry[] {
  const publications = new Map<string, Publication>();
  for (const entry of ledger) {
    if (!isPart(entry.kind)) continue;
    const key = keyOf(entry);
    // set() replaces the whole record, so the part found earlier is spread into the new one.
    publications.set(key, { [entry.kind]: entry, ...publications.get(key) });
  }
  // Works by identity: both parts of a pair get the same object from the map.
  const written = new Set<Publication>();
  return ledger.flatMap((entry) => {
    const publication = isPart(entry.kind) && publications.get(keyOf(entry));
    if (!publication) return entry;
    const { task_reward_freeze: reward, task_service_fee: fee } = publication;
    if (!reward || !fee) return entry;
    if (written.has(publication)) return [];
    written.add(publication);
    return paymentOf(reward, fee);
  });
}

const isPart = (kind: string) => kind === "task_reward_freeze" || kind === "task_service_fee";

/**
 * Fractions of a second are cut off: parts booked at 12:00:05.120 and 12:00:05.870 get the same
 * key.
 */
const keyOf = ({ task_id: taskId, created_at: createdAt }: LedgerEntry) =>
  `${taskId ?? ""}|${Math.floor(Date.parse(createdAt) / 1000)}`;

function paymentOf(reward: LedgerEntry, fee: LedgerEntry): LedgerEntry {
  const [ofReward, ofFee] = [detailOf(reward), detailOf(fee)];
  const rewardCents = Math.abs(reward.amount_cents);
  // Signs are dropped before adding: -10000 and -500 make 10500, booked as -10500.
  const totalPaymentCents = rewardCents + Math.abs(fee.amount_cents);
  const taskTitle = ofReward.taskTitle ?? ofFee.taskTitle;
  // A missing quantity ends as NaN or 0. Both are falsy, so the detail then omits it and nothing
  // is divided by it.
  const quantity = Number(ofReward.quantity) || Number(ofFee.quantity);
  // Compared with undefined further down, so that a rate of 0 is kept.
  const feeBasisPoints = ofFee.feeBasisPoints ?? ofReward.feeBasisPoints;
  return {
    ...reward,
    kind: "task_publish_payment",
    amount_cents: -totalPaymentCents,
    detail: {
      ...(taskTitle && { taskTitle }),
      ...(quantity && { quantity, unitRewardCents: Math.round(rewardCents / quantity) }),
      ...(feeBasisPoints !== undefined && { feeBasisPoints }),
      totalPaymentCents,
    },
  };
}

const detailOf = ({ detail }: LedgerEntry): LedgerDetail => (typeof detail === "object" && detail) || {};
