import type { OfficialActivity } from "../../contract/activities";
import type { FirstVersion } from "./first-versions";

const yearlyFeeRefund: OfficialActivity = {
  id: "yearly-fee-refund",
  title: "年费会员费用返还",
  status: "upcoming",
  summary: "当前有效的年费会员，可将年费订单实付金额一次性返还至悬赏余额。",
  categoryLabel: "会员活动",
  entryEnabled: false,
  announcement: {
    title: "年费会员费用返还活动公告",
    publisher: "榕帆集运营团队",
    statusLabel: "",
    items: [
      { label: "参与对象", value: "当前有效的年费会员" },
      { label: "返还金额", value: "最近一笔年费会员订单的实付金额" },
      { label: "到账方式", value: "确认后一次性进入悬赏余额，会员权益继续有效" },
      { label: "参与限制", value: "每个账号限返一次；已产生推广奖励的订单不参与" },
    ],
    footer: "参与资格以活动详情中的核验结果为准。",
  },
};

/** A new server gives no money away: the activity waits, unlisted, for a later version. */
export const activities: FirstVersion[] = [
  { type: "official_activity", key: yearlyFeeRefund.id, data: yearlyFeeRefund },
];

/** The version that lets it run */
export const runningActivity = {
  type: "official_activity",
  key: yearlyFeeRefund.id,
  version: 2,
  data: { ...yearlyFeeRefund, status: "active", entryEnabled: true },
};
