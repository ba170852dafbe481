/*
 * Shows what the user has earned, drawn from two shared sources: the wallet for the money and the
 * invitation for the numbers of friends. Opening hands the service page a way to read both and a
 * way to draw. Drawing takes whatever the sources hold at that moment, so it has to work before
 * either has been read.
 */
import { yuanText } from "../../rules/money";
import { invite } from "../client/invitation";
import { html, type Markup } from "../common/markup";
import { localDayKey } from "../common/time-text";
import { readTogether } from "../shell/lists";
import { openService } from "../shell/service-page";
import { wallet } from "./wallet";

/** 我的收益: all that was ever credited, on one screen. */
export function openIncome() {
  openService({
    kind: "income-statistics",
    title: "我的收益",
    // The screen needs both sources, as the sums come from the wallet and the friend counts from
    // the invitation.
    read: () => readTogether(wallet, invite),
    draw: drawIncome,
  });
}

/** No figure is better than a wrong one. */
const figure = (cents: number | undefined) => (cents === undefined ? "--" : yuanText(cents));

/**
 * The value is put in as written, so callers add the currency sign or the plus themselves.
 */
const cell = (name: string, value: string) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`;

function drawIncome(): Markup {
  // Before the first read both are undefined, and so is each figure taken from them, which then
  // shows as "--". A real zero is still written as an amount.
  const { sums, account } = wallet.value ?? {};
  // Unlike the amounts, the counts of friends fall back to 0 while they are unknown.
  const { level1Count = 0, level2Count = 0 } = invite.value?.stats ?? {};
  const part = (mark: string, name: string, cents: number | undefined, note = "") =>
    html`<p class="row"><i class="glyph" aria-hidden="true">${mark}</i><span><b>${name}</b>${note && html`<small>${note}</small>`}</span><b class="money">¥<em>${figure(cents)}</em></b></p>`;
  // The three parts need not add up to the total, which also holds credits such as top-ups: 150
  // for tasks and 300 for invitations can stand beside 5450. The fine print says so, except in the
  // demonstration.
  return html`<section class="card stack">
  <header class="summary middle"><i class="glyph" aria-hidden="true">榕</i><div><small>RONG FAN JI</small><h3>榕帆集收益成绩单</h3></div><i class="pill ok">真实入账</i></header>
  <p class="income-total"><small>累计已入账</small><b class="money figure">¥<em>${figure(sums?.totalCents)}</em></b></p>
  <dl class="stats boxed income-cells">${cell("今日已入账", `+ ¥${figure(sums?.todayCents)}`)}${cell("当前可提现收益", `¥${figure(account?.income_balance_cents)}`)}</dl>
  <p class="income-line"><small>真实钱包数据</small><small>更新至 ${wallet.isRead ? localDayKey().slice(5).replace("-", "/") : "--"}</small></p>
</section>
<section class="card">
  <small>INCOME OVERVIEW</small>
  <header class="income-line"><h3>收益构成</h3><small>累计 ¥${figure(sums?.totalCents)}</small></header>
  ${part("单", "任务收益", sums?.taskCents, "包括自己发布的任务退回的款项")}
  ${part("奖", "平台福利", sums?.benefitCents)}
  ${part("邀", "邀请奖励", sums?.inviteCents, "一级好友、二级好友按当前规则产生的真实奖励")}
  ${!__DEMONSTRATION__ && html`<p class="fine">累计中也包括充值、划转、提现退回和会员费返还</p>`}
  <dl class="stats boxed income-cells">${cell("一级好友", `${level1Count} 人`)}${cell("二级好友", `${level2Count} 人`)}</dl>
</section>
<p class="card income-total"><b>每一份认真完成的任务，都值得被看见。</b><small>榕帆集 · 真实任务收益记录</small></p>
<p class="note info">仅统计当前账号真实已入账收益；收益钱包只能提现，平台消费统一使用悬赏钱包。</p>`;
}
