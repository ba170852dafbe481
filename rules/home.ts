import type { HomeConfiguration } from "../contract/home";
import { SHOW_DONE_HOURS } from "./deadlines";

/** The home screen that a new server begins with, and that the app shows until a server has answered. */
export const firstHomeConfiguration: Pick<HomeConfiguration, "banners" | "benefitEntries"> = {
  banners: [
    { id: "newbie", type: "image", imageUrl: "", label: "新人福利专区", jumpKey: "newbie", enabled: true },
    {
      id: "reward",
      type: "promo",
      theme: "reward",
      kicker: "任务奖励",
      title: "完成任务 · 奖励到账",
      subtitle: "任务进度与奖励记录清晰可查",
      cta: "查看奖励",
      jumpKey: "reward",
      enabled: true,
    },
    {
      id: "invite",
      type: "promo",
      theme: "invite",
      kicker: "推广奖励",
      title: "邀请好友 一起参与",
      subtitle: "好友持续完成任务，持续获得推广奖励",
      cta: "去邀请",
      jumpKey: "invite",
      enabled: true,
    },
  ],
  benefitEntries: [
    { id: "newbie", label: "新人福利", iconUrl: "", jumpKey: "newbie", enabled: true },
    { id: "reward", label: "任务奖励", iconUrl: "", jumpKey: "reward", enabled: true },
    { id: "promotion", label: "推广奖励", iconUrl: "", jumpKey: "promotion-ranking", enabled: true },
    { id: "daily", label: "每日福利", iconUrl: "", jumpKey: "daily", enabled: true },
  ],
};

/** The announcements of the first days, the newest first. */
export const firstAnnouncements = [
  {
    slug: "read-task-requirements",
    date: "2026-08-18 10:30",
    title: "做任务前请仔细阅读任务要求",
    summary: "请从平台任务入口开始操作，按要求提交真实、清晰的验证资料。",
    content: `报名前请先看完任务说明、操作步骤和提交时限，确认自己符合要求再报名。

请从任务详情里的入口开始操作。自行搜索或通过其他渠道进入，悬赏主可能无法核对结果。

提交的截图须为本人真实操作，画面完整、文字清晰。提交虚假、重复或他人资料的，将被驳回；情节严重的，平台会按惩罚规则处理。`,
  },
  {
    slug: "beware-of-private-deals",
    date: "2026-08-16 15:20",
    title: "关于防范私下交易与诈骗的公告",
    summary: "请勿私下交易或转账，请勿向任何人提供短信验证码。",
    content: `平台赏金只通过平台钱包结算。任何人要求您添加其他联系方式、先垫付费用、私下转账或购买物品的，都请拒绝。

短信验证码等同于您的账号钥匙。悬赏主、其他用户和平台工作人员都不会向您索要验证码。

如遇上述情况，请停止操作，保留聊天记录，并在任务详情或聊天页面举报该悬赏主。平台核实后会下架任务并处理相关账号。`,
  },
  {
    slug: "hall-filter-update",
    date: "2026-08-12 09:00",
    title: "任务大厅筛选与屏蔽已做功能更新",
    summary: "任务大厅支持按类型筛选和五种排序，并可屏蔽已做过的同名悬赏。",
    content: `点击任务大厅的“类型”，可以只看某一类悬赏。

排序支持综合、最新、简单、高价和精选五种方式。

“屏蔽已做”默认开启，会隐藏您已完成过的相同悬赏名称的任务。关闭后${SHOW_DONE_HOURS}小时自动恢复。`,
  },
];
