/*
 * Shows the help center, a fixed set of questions and answers, on the shared service page. The
 * texts are constants in this module, so opening it reads nothing from a server.
 */
import { RESUBMIT_IN_TIME } from "../../rules/applications";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { openService } from "../shell/service-page";
import { backToCenter } from "./parts";

/**
 * The keys are the headings on the page, and the groups appear in the order written here. The
 * answer on rejected work takes its ending from the application rules, so both keep the same
 * wording.
 */
const groups: Record<string, [question: string, answer: string][]> = {
  悬赏主问题: [
    [
      "任务为什么无法上架？",
      "请确认任务信息填写完整、悬赏余额充足，且内容符合发布规则。审核进度可在“发布/管理任务”的“待上架”列表查看。",
    ],
    [
      "怎样让更多人看到我的任务？",
      "可以使用置顶包、刷新包或平台推荐。任务的排序以当前生效的规则和任务的实际状态为准。",
    ],
  ],
  接单与审核问题: [
    [
      "提交的任务没有通过怎么办？",
      `先在“我的报名”查看驳回原因，再在规定时间内补充真实资料并${RESUBMIT_IN_TIME}`,
    ],
    [
      "发现违规任务怎么举报？",
      "在任务详情右上角的菜单中选择“举报任务”，填写说明并上传真实证据。处理进度会发到消息中心。",
    ],
  ],
  资金与账户问题: [
    [
      "任务奖励什么时候到账？",
      "审核通过并结算后，奖励会进入收益余额。具体时间以任务的审核规则和钱包明细为准。",
    ],
    [
      "怎样修改收款信息？",
      "在“我的”点头像进入个人信息，修改收款账户，审核状态会显示在该页面。敏感资料只保存在平台服务器上。",
    ],
  ],
};

export function openHelp() {
  openService({ kind: "message-help", title: "帮助中心", draw: drawHelp });
}

/**
 * Numbers start again at 1 in each group. The contact button is only marked with an attribute; no
 * listener is added to it here.
 */
function drawHelp(): Markup {
  return html`${Object.entries(groups).map(
    ([title, questions]) => html`<section class="card rows message-help">
  <header class="head"><h2>${title}</h2></header>
  ${questions.map(
    ([question, answer], position) =>
      html`<details><summary class="row"><span>${position + 1}. ${question}</span>${icon("down", "small")}</summary><p class="fine">${answer}</p></details>`,
  )}
</section>`,
  )}
<button type="button" class="btn primary wide" data-kvl-message-contact>仍未解决，联系人工客服</button>
${backToCenter()}`;
}
