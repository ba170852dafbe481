/*
 * Draws the page of one wallet: its balance, its tabs and the records of the list that is shown.
 * The wallet type selects the texts and the tabs, and together with the list name it selects the
 * source in `lists`. Ledger entries pass through the merging of publications first; then they and
 * the withdrawals are turned into the same kind of record, so that one function draws the rows of
 * both.
 */
import type { WalletType } from "../../contract/wallet";
import { icon } from "../common/dom";
import { html } from "../common/markup";
import { dotted } from "../shell/dotted";
import { moreOf, whenRead } from "../shell/lists";
import { ledgerRecord, type WalletRecord, withdrawalRecord } from "./ledger";
import { mergeTaskPublishLedger } from "./publish-payments";
import { balanceText, type ListName, lists, walletRows } from "./wallet";

/**
 * A label such as 提现记录 occurs in both wallets, so the name is what tells the tabs apart. Within
 * one type each list occurs once, which lets walletOverview find the current tab by its list
 * alone.
 */
export const walletTabs = [
  { name: "income", type: "income", list: "ledger", label: "收益明细" },
  { name: "withdraw", type: "income", list: "withdrawals", label: "提现记录" },
  { name: "bounty", type: "bounty", list: "ledger", label: "账单流水" },
  { name: "bountyWithdraw", type: "bounty", list: "withdrawals", label: "提现记录" },
] as const;

export function walletOverview(type: WalletType, shown: ListName) {
  const { balance, note } = overviews[type];
  // The same source serves the records and the control for more of them. The rows are passed to
  // whenRead as a function, so the items are looked at only when it calls for them.
  const source = lists[type][shown];
  return html`${balance()}
<section class="card rows">
  <nav class="tabs">${walletTabs.filter((tab) => tab.type === type).map(({ name, label, list }) => tabButton(name, label, list === shown))}</nav>
  <small>${note}</small>
  <div data-wallet-records="${shown}">${whenRead(source, () => records(type, shown))}</div>
  ${moreOf(source)}
</section>`;
}

const incomeBalance = () => html`<section class="card balance">
  <small>可提现余额（元）</small>
  <b class="money figure">¥<em>${balanceText("income")}</em></b>
  <p>任务佣金、推广奖励、活动奖励统一进入收益钱包，可申请提现。</p>
  <button type="button" class="btn primary wide" data-wallet-action="withdraw-form">提现</button>
</section>`;

const bountyBalance = () => html`<section class="card balance">
  <small>悬赏钱包余额（元）</small>
  <b class="money plain figure">¥<em>${balanceText("bounty")}</em></b>
  <p>用于发布任务、支付赏金，以及购买任务刷新、置顶等推广服务。</p>
  <div class="actions even">${[
    html`<button type="button" class="btn primary" data-wallet-action="recharge-form">充值</button>`,
    html`<button type="button" class="btn" data-wallet-action="bounty-withdraw-form">提现</button>`,
    html`<button type="button" class="btn" data-wallet-action="transfer-form">划转</button>`,
  ]}</div>
</section>`;

/**
 * The balances are functions and not finished markup: a constant would keep the amount from the
 * moment this module was loaded.
 */
const overviews = {
  income: {
    balance: incomeBalance,
    note: "收益来源与提现状态清晰记录，正式数据由后台实时返回。",
    howItFills: "任务审核通过后，奖励会记在这里",
  },
  bounty: {
    balance: bountyBalance,
    note: "充值、消费、划转、提现及退款统一记入流水，退款不再单独分栏。",
    howItFills: "充值或发布任务后，收支会记在这里",
  },
};

/**
 * The pressed state is spelled out as text because aria-pressed needs the word "false" as well,
 * not a missing attribute.
 */
const tabButton = (name: string, label: string, isCurrent: boolean) =>
  html`<button type="button" class="${isCurrent && "on"}" data-wallet-tab="${name}" aria-pressed="${isCurrent ? "true" : "false"}">${label}</button>`;

function records(type: WalletType, list: ListName) {
  const { ledger, withdrawals } = lists[type];
  // Testing the unmerged items is enough, since merging turns a pair into one row and cannot empty
  // a list.
  if (lists[type][list].items.length === 0) {
    const howItFills = list === "ledger" ? overviews[type].howItFills : "申请提现后，在这里查看进度";
    return html`<p class="empty">暂时没有相关记录<br>${howItFills}</p>`;
  }
  // Merging covers the items at hand. A reward whose fee is not among them has a row of its own
  // until a drawing finds both.
  return list === "ledger"
    ? walletRows.places(mergeTaskPublishLedger(ledger.items), (entry) => recordRow(ledgerRecord(entry)))
    : walletRows.places(withdrawals.items, (withdrawal) => recordRow(withdrawalRecord(withdrawal)));
}

/**
 * Kinds that are not listed get the "wallet" icon in recordRow, so a new kind can be drawn before
 * it is added here.
 */
const icons: Record<string, string> = {
  task_reward_received: "coin",
  invite_reward: "users",
  benefit_reward: "gift",
  income_to_bounty: "transfer",
  withdrawal: "withdraw",
};

/**
 * The amount arrives as text, and its leading minus sign is what marks the row as money going out.
 */
function recordRow({ kind, title, meta, time, amount, status }: WalletRecord) {
  return html`<div class="row">${[
    html`<i class="glyph plain">${icon(icons[kind] ?? "wallet")}</i>`,
    html`<span><b>${title}</b><small>${dotted(...meta)}</small><small>${time}</small></span>`,
    html`<span class="end"><b class="money ${amount.startsWith("-") && "out"}">${amount}元</b><small>${status}</small></span>`,
  ]}</div>`;
}
