/*
 * Turns this device's purchase and use records into the shape that hosts read. Both exports start
 * from the one record behind owned(), and the larger one leaves as a copy. Records without `use`
 * are left out.
 */
import { deltaText } from "../commerce/record-view";
import { copyOf } from "../common/copy-of";
import { operationsToday, owned } from "./owned";
import { usableBatches } from "./top-time";

const useTypes: Partial<Record<string, string>> = {
  任务刷新: "refresh-use",
  自动刷新: "scheduled-refresh-use",
  任务置顶: "top-use",
  定时置顶执行: "scheduled-top-use",
  暂停任务退回置顶时长: "top-pause",
};

/** What a server keeps to itself, and this device has at hand */
export function ownedForHosts() {
  // Must come before owned() is taken apart: on a new day it replaces publishUsage, and the old
  // object would still carry yesterday's date.
  const operationKeys = operationsToday();
  const { orders, publishUsage, topBatches, records } = owned();
  const useRecords = records.flatMap(({ id, shelf, title, createdAt, use }) => {
    if (!use) return [];
    const { taskId, delta } = use;
    const amount = shelf === "top" && { seconds: Math.abs(delta) };
    const deltaLabel = deltaText(delta, shelf);
    return { id, type: useTypes[title], title, taskId, usedAt: Date.parse(createdAt), deltaLabel, ...amount };
  });
  // addRecord puts new records in front, so reversing gives hosts the oldest first.
  return copyOf({
    orders,
    publishUsage: { ...publishUsage, operationKeys },
    topBuckets: usableBatches(topBatches),
    useRecords: useRecords.reverse(),
  });
}

export const lastMembershipOrderId = () =>
  owned()
    .orders.filter((order) => order.kind === "membership" && order.status === "paid")
    .pop()?.id ?? null;
