/*
 * Opens and draws a fixed page that explains the dispute rules, one card for each entry of a
 * table.
 */
import { DEFENSE_HOURS } from "../../rules/deadlines";
import { MOST_STATEMENTS } from "../../rules/disputes";
import { html, type Markup } from "../common/markup";
import { openService } from "../shell/service-page";

/**
 * Entries are drawn in the order written here. The answering time and number of turns come from
 * the shared rules, but the 24 hours in the first text are written out and do not follow
 * DEFENSE_HOURS.
 */
const rules = {
  [`01 · ${DEFENSE_HOURS}小时答辩`]: `被举报方须在案件创建后${DEFENSE_HOURS}小时内答辩。悬赏主超时未答辩，系统判举报方胜并自动审核通过该订单；做单人超时未答辩，系统判悬赏主胜并退回任务名额。悬赏主账号被暂停使用，或在驳回前24小时内、驳回后通过短信重置过登录密码的，改由客服处理。`,
  [`02 · 双方各${MOST_STATEMENTS}次`]: `进入正常辩诉后，每一方最多提交${MOST_STATEMENTS}次。每次必须同时包含文字说明和截图证据，缺少任意一项都不能提交。`,
  "03 · 客服介入":
    "双方辩诉机会用完后停止追加材料，案件进入等待客服介入。客服依据订单快照、双方证据和站内记录作出处理。",
  "04 · 辩诉期间可主动结束":
    "悬赏主仍可重新审核通过这笔订单；做单人仍可放弃任务名额。主动处理后，争议订单同步结束。",
  "05 · 申诉再次成立":
    "申诉第一次成立，订单退回悬赏主重新审核；再次驳回后申诉又成立的，订单直接审核通过并付款。",
};

export function openDisputeRules() {
  // Has no read, so the regular news reading fetches nothing while this page is shown.
  openService({ kind: "rights-rules", title: "订单辩诉规则", draw: drawRules });
}

function drawRules(): Markup {
  return html`<header class="summary"><div>
  <h2>每起争议都对应一笔任务订单</h2>
  <p class="fine">“举报我的”和“我发起举报”均进入同一套订单辩诉流程，任务、订单、双方证据和处理动作完整留痕。</p>
</div></header>
${Object.entries(rules).map(([title, text]) => html`<section class="card stack"><h3>${title}</h3><p class="fine">${text}</p></section>`)}
<button type="button" class="btn quiet wide" data-kvl-rights-back>返回申诉维权</button>`;
}
