import { refusal } from "../client/demonstration";
import { tellHost } from "../host/host-hooks";
import { redraw } from "../shell/redraw";
import { livePlan } from "./commerce";
import { dailyQuota, operationsToday, saveOwned } from "./owned";
import { checkBounty } from "./wallet";

/** Counts a submission or an increase of slots against the day's quota, once for each id. */
export function recordPublishOperation({ operationId = "" as unknown, type = "publish" } = {}) {
  const key = String(operationId ?? "").trim();
  if (!key) throw refusal("发布或修改任务必须提供唯一操作编号");
  const { planId, name: planName, benefits } = livePlan();
  const queue = benefits.priorityReview ? "priority" : "standard";
  const result = (duplicated: boolean) => ({
    ...dailyQuota(planId),
    planId,
    planName,
    queue,
    operationId: key,
    type,
    duplicated,
  });
  if (operationsToday().includes(key)) return result(true);
  const { allowed, used, limit } = dailyQuota(planId);
  if (!allowed) throw refusal(`今日发布/修改次数已用完（${used}/${limit}）`);
  operationsToday().push(key);
  saveOwned();
  redraw();
  tellHost("korvel:membership-publish-quota-used", result(false));
  return result(false);
}

/** Before the money moves, so that a refusal costs none. What the wallet cannot pay is not counted. */
export function countPaidOperation(about: string, type: "publish" | "modify", cents: number) {
  checkBounty(cents);
  recordPublishOperation({ operationId: `${about}:${Date.now()}`, type });
}
