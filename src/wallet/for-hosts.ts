import type { LedgerDetail, LedgerEntry } from "../../contract/wallet";
import { ledgerMeta } from "./ledger";
import { mergeTaskPublishLedger } from "./publish-payments";

/** Hosts write an entry's members as the server does, or in camel case, and have older names in its detail. */
type GivenEntry = LedgerEntry & {
  amountCents?: number;
  createdAt?: string;
  taskId?: LedgerEntry["task_id"];
  taskTitle?: string;
};
type GivenDetail = LedgerDetail &
  Pick<GivenEntry, "taskId" | "task_id"> & { taskName?: string; bountyName?: string; slots?: number };

/** The members keep their order, in which they are shown. */
function detailAsSent(detail: LedgerEntry["detail"]): LedgerEntry["detail"] {
  if (typeof detail !== "object" || !detail) return detail;
  const { taskTitle, taskName, bountyName, quantity }: GivenDetail = detail;
  const members = Object.entries(detail).map(([name, value]) => [
    name === "slots" && !quantity ? "quantity" : name,
    value,
  ]);
  return { ...Object.fromEntries(members), taskTitle: taskTitle || taskName || bountyName };
}

export function asSent(given: GivenEntry): GivenEntry {
  const detail: GivenDetail = (typeof given.detail === "object" && given.detail) || {};
  return {
    ...given,
    detail: detailAsSent(given.detail),
    amount_cents: Number(given.amount_cents ?? given.amountCents) || 0,
    created_at: given.created_at ?? given.createdAt ?? "",
    task_id: given.task_id ?? given.taskId ?? detail.taskId ?? detail.task_id,
    task_title: given.task_title ?? given.taskTitle,
  };
}

export const ledgerForHosts = {
  korvelWalletLedgerMeta: (entry: GivenEntry) => ledgerMeta(asSent(entry)).join(" · "),
  /** What is no part of a merged payment comes back as it was given. */
  korvelMergeTaskPublishLedger(ledger: unknown) {
    const given = new Map<LedgerEntry, GivenEntry>();
    for (const entry of Array.isArray(ledger) ? ledger.filter(Boolean) : []) given.set(asSent(entry), entry);
    return mergeTaskPublishLedger([...given.keys()]).map(
      (entry) => given.get(entry) ?? { ...entry, amountCents: entry.amount_cents },
    );
  },
};
