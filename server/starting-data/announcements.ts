import { firstAnnouncements } from "../../rules/home";
import type { PublishedText } from "./texts";

export const announcements: PublishedText[] = [
  ...firstAnnouncements.map(({ date, ...text }) => ({
    ...text,
    type: "announcement" as const,
    audience: "all" as const,
    publishedAt: new Date(`${date.replace(" ", "T")}:00+08:00`),
  })),
  {
    type: "announcement",
    slug: "publisher-review-in-time",
    audience: "publisher",
    title: "请悬赏主及时审核会员提交",
    summary: "超过审核时限未处理的提交，系统会自动审核通过并结算赏金。",
    content: `会员提交验证资料后，请在任务设定的审核时限内处理。逾期未审核的，系统自动判定通过，赏金从任务预算中结算。

驳回时请写明具体原因，必要时附上截图，方便会员补充资料。无理由驳回、恶意拖延的，会员可以申诉，平台将依据双方材料裁决。`,
    publishedAt: new Date("2026-08-10T09:00:00+08:00"),
  },
];
