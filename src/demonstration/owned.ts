import type { CommerceRecord } from "../../contract/commerce";
import { chinaDay } from "../../rules/china-time";
import { newId } from "../client/demonstration";
import type { PackKind } from "../commerce/holdings";
import type { Shelf } from "../commerce/record-view";
import { type Kept, keep, readKept } from "./kept";
import { planTerms } from "./plan-terms";
import { boughtTopTime, type TopBatch } from "./top-time";

/** The sample user's membership, stock and orders, as they are stored on this device. */
interface Owned {
  planId: string;
  expiresAt: string | null;
  stock: Record<"refresh" | "recommend", number>;
  topBatches: TopBatch[];
  /** By task id: the time that its pin was paid with, in the order in which it was taken */
  pins: Partial<Record<string, TopBatch[]>>;
  /** The day on which the free refresh was last used */
  refreshedFreeOn: string;
  /** What counted against the publish quota on that day */
  publishUsage: { date: string; operationKeys: string[] };
  orders: (MembershipOrder | PackOrder)[];
  records: (CommerceRecord & { shelf: Shelf })[];
}

/** As hosts get it: in yuan and milliseconds. */
export interface MembershipOrder {
  id: string;
  kind: "membership";
  planId: string;
  planName: string;
  amount: number;
  channel: string;
  status: "pending" | "paid" | "failed";
  createdAt: number;
}

/** Paid as it is made */
interface PackOrder {
  id: string;
  kind: `${PackKind}-package`;
}

const KEY = "korvel-commercial-system-v1";
const kept: Kept<Owned> = {};

export function owned(): Owned {
  if (kept.record) return kept.record;
  const stored = readKept(KEY, kept) as Owned | null;
  kept.record = Array.isArray(stored?.topBatches)
    ? stored
    : {
        planId: "free",
        expiresAt: null,
        stock: { refresh: 10, recommend: 7 },
        topBatches: [boughtTopTime(10)],
        pins: {},
        refreshedFreeOn: "",
        publishUsage: { date: "", operationKeys: [] },
        orders: [],
        records: [],
      };
  return kept.record;
}

export const saveOwned = () => keep(KEY, owned());

export function addRecord(shelf: Shelf, title: string, about: Partial<CommerceRecord>) {
  owned().records.unshift({ id: newId(), shelf, title, createdAt: new Date().toISOString(), ...about });
}

/** Yesterday's are dropped when this is first asked on a new day. */
export function operationsToday(): string[] {
  const date = chinaDay(new Date());
  if (owned().publishUsage.date !== date) owned().publishUsage = { date, operationKeys: [] };
  return owned().publishUsage.operationKeys;
}

export function dailyQuota(planId: string) {
  const [used, limit] = [operationsToday().length, planTerms(planId).dailyPublishLimit];
  return { allowed: used < limit, used, limit, remaining: Math.max(0, limit - used) };
}
