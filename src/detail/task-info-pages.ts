/*
 * Holds the texts of the pages that the task menu opens, keyed by the action names of its entries.
 * The page objects are shared and mutable: a host page reads a copy through
 * `getTaskMenuPageSettings` and writes through `setTaskMenuPages`, which merges into the same
 * objects that the menu looks up when it opens a page. Nothing here redraws, so new texts show at
 * the next draw.
 */
import { RESUBMIT_IN_TIME } from "../../rules/applications";
import { copyOf } from "../common/copy-of";

/** What the menu of a task explains. The page or shell that holds the app may put its own texts in place. */
interface TaskMenuPage {
  title: string;
  mark?: string;
  intro?: string;
  /** Names the open task under this label */
  targetLabel?: string;
  actionText?: string;
  /**
   * Makes the menu add the report form below the sections and prepare its pictures.
   */
  form?: boolean;
  sections: { title?: string; paragraphs?: string[]; bullets?: string[] }[];
}

const pages = {
  "report-task": {
    title: "举报任务",
    mark: "!",
    intro: "发现违规或欺诈任务请告诉我们，平台会核实处理。",
    targetLabel: "当前举报任务",
    actionText: "提交举报",
    form: true,
    sections: [
      {
        title: "可举报的情况",
        bullets: [
          "要求私下转账、付款、充值、投资或借贷",
          "索要短信验证码、支付密码、实体证件或要求共享屏幕",
          "内容与标题不符、虚假宣传、诱导下载或恶意收集信息",
          "悬赏主要求离开平台联系、交易或提交凭证",
        ],
      },
      {
        title: "证据与说明",
        paragraphs: ["请保留聊天、页面和付款截图等证据，并如实描述经过，信息越完整，核实越快。"],
      },
      {
        title: "平台处理",
        paragraphs: [
          "平台会对照任务配置、发布记录和证据核实举报，并视情况暂停、下架任务或限制悬赏主，结果会在“消息通知”中告诉你。恶意举报会被记录。",
        ],
      },
    ],
  },
  "accept-rules": {
    title: "接单规则",
    mark: "✓",
    intro: "报名前请先了解以下规则，避免提交后无法通过。",
    actionText: "我已阅读并同意",
    sections: [
      {
        title: "接单前确认",
        bullets: [
          "确认账号、设备和地区符合任务要求",
          "确认能在规定时间内完成并提交",
          "看清任务步骤、凭证要求和重复次数",
        ],
      },
      {
        title: "任务执行要求",
        bullets: [
          "从任务详情页的入口开始，按顺序完成每一步",
          "只用本人账号操作，不使用旧的、重复的或修改过的凭证",
          "不与悬赏主私下交易，不向任何人付款",
        ],
      },
      {
        title: "提交与审核",
        paragraphs: [`提交后由悬赏主审核。被驳回时请按原因修改并在期限内${RESUBMIT_IN_TIME}`],
      },
      {
        title: "违规处理",
        paragraphs: ["提交虚假资料可能导致驳回、限制接单、冻结奖励或封禁账号。"],
      },
    ],
  },
  disclaimer: {
    title: "免责声明",
    mark: "i",
    intro: "请在参与任务前了解平台的服务范围和可能的风险。",
    actionText: "我已阅读",
    sections: [
      {
        title: "平台服务范围",
        paragraphs: [
          "平台展示任务，记录报名与提交，并提供审核、申诉和举报服务。任务涉及的外部网站和应用由其运营方负责。",
        ],
      },
      {
        title: "风险提示",
        bullets: [
          "不要向任何人提供验证码、支付密码或证件照片",
          "不要参与要求付款、投资、借贷或共享屏幕的任务",
          "遇到高风险或可疑任务请停止操作并举报",
        ],
      },
      {
        title: "用户责任",
        paragraphs: ["请如实完成任务并提交本人的真实凭证，因虚假提交产生的后果由提交者承担。"],
      },
      {
        title: "争议处理",
        paragraphs: ["发生争议时，平台依据报名时的任务快照、操作记录和双方提交的证据处理。"],
      },
    ],
  },
} satisfies Record<string, TaskMenuPage>;

/**
 * The same objects under a wider type, so that a page can be looked up by any string; callers have
 * to check for undefined.
 */
export const taskMenuPageSettings: Record<string, TaskMenuPage> = pages;

export const getTaskMenuPageSettings = () => copyOf(taskMenuPageSettings);

/**
 * Goes through the existing pages, so an unknown name is ignored. The merge is one level deep: `{
 * disclaimer: { title: "X" } }` changes just the title, while given `sections` replace the whole
 * list.
 */
export function setTaskMenuPages(items: Record<string, Partial<TaskMenuPage>>) {
  for (const [name, page] of Object.entries(taskMenuPageSettings)) {
    if (items?.[name]) Object.assign(page, copyOf(items[name]));
  }
}
