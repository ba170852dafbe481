import { TOP_TIME_LASTS_DAYS } from "../../rules/promotion";

/* What only the demonstration's plans have. A server limits no publishing and sells packs at their list price. */

const free = { dailyPublishLimit: 5, packageDiscount: 1 };

const terms: Partial<Record<string, typeof free>> = {
  monthly: { dailyPublishLimit: 10, packageDiscount: 0.9 },
  quarterly: { dailyPublishLimit: 20, packageDiscount: 0.8 },
  halfyear: { dailyPublishLimit: 30, packageDiscount: 0.7 },
  yearly: { dailyPublishLimit: 40, packageDiscount: 0.6 },
};

export const planTerms = (planId: string) => terms[planId] ?? free;

export const discountedCents = (listCents: number, planId: string) =>
  Math.round(listCents * planTerms(planId).packageDiscount);

export const demonstrationNotices = {
  membership: "会员权益仅在支付平台成功回调后生效；开通后不支持无理由退款。",
  refresh:
    "刷新只适用于本人处于展示中的任务；月卡及以上会员每日赠送1次免费刷新，普通用户不赠送，未使用次数不结转。",
  top: `置顶只适用于本人处于展示中的任务；购买时长自到账起${TOP_TIME_LASTS_DAYS}天内有效，任务暂停时未使用时长退回原到期批次。`,
};
