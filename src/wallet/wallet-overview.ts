import type { LedgerEntry, WalletType, Withdrawal } from "../../contract/wallet";
import { icon } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { isIncome, ledgerRecord, type WalletRecord, withdrawalRecord } from "./ledger";
import { mergeTaskPublishLedger } from "./publish-payments";
import { balanceText, wallet, withdrawals } from "./wallet";

export type WalletTab = "income" | "withdraw" | "bounty" | "bountyWithdraw";

export function overview(type: WalletType, tab: WalletTab) {
  return type === "income" ? incomeOverview(tab) : bountyOverview(tab);
}

const incomeOverview = (tab: WalletTab) => html`<section class="card balance">
  <small>可提现余额（元）</small>
  <b class="money figure">¥<em>${balanceText("income")}</em></b>
  <p>任务佣金、推广奖励、活动奖励统一进入收益钱包，可申请提现。</p>
  <button type="button" class="btn primary wide" data-wallet-action="withdraw-form">提现</button>
</section>
<section class="card rows">
  <nav class="tabs">${tabButton("income", "收益明细", tab)}${tabButton("withdraw", "提现记录", tab)}</nav>
  <small>收益来源与提现状态清晰记录，正式数据由后台实时返回。</small>
  <div data-wallet-records></div>
</section>`;

const bountyOverview = (tab: WalletTab) => html`<section class="card balance">
  <small>悬赏钱包余额（元）</small>
  <b class="money plain figure">¥<em>${balanceText("bounty")}</em></b>
  <p>用于发布任务、支付赏金，以及购买任务刷新、置顶等推广服务。</p>
  <div class="actions even"><button type="button" class="btn primary" data-wallet-action="recharge-form">充值</button><button type="button" class="btn" data-wallet-action="bounty-withdraw-form">提现</button><button type="button" class="btn" data-wallet-action="transfer-form">划转</button></div>
</section>
<section class="card rows">
  <nav class="tabs">${tabButton("bounty", "账单流水", tab)}${tabButton("bountyWithdraw", "提现记录", tab)}</nav>
  <small>充值、消费、划转、提现及退款统一记入流水，退款不再单独分栏。</small>
  <div data-wallet-records></div>
</section>`;

const tabButton = (name: WalletTab, label: string, current: WalletTab) =>
  html`<button type="button" class="${name === current && "on"}" data-wallet-tab="${name}" aria-pressed="${name === current ? "true" : "false"}">${label}</button>`;

/** Years of entries are drawn in pieces, the next one when the end comes near. */
const PIECE = 20;
const NEAR_PX = 2_000;
let pieces = 1;

export function startRecords(body: HTMLElement, currentTab: () => WalletTab) {
  const drawNext = () => {
    const list = body.querySelector(LIST);
    if (!list || body.scrollTop + body.clientHeight + NEAR_PX < body.scrollHeight) return;
    const tab = currentTab();
    const rows = rowsOf(tab);
    if (pieces * PIECE < rows.length) drawPiece(list, tab, rows, pieces++);
  };
  body.addEventListener("scroll", drawNext, { passive: true });
}

export function showFirstRecords() {
  pieces = 1;
}

/** Draws again as much of the list as the user has already come to. */
export function drawRecords(body: HTMLElement, tab: WalletTab) {
  const list = body.querySelector(LIST) as Element;
  const rows = rowsOf(tab);
  pieces = Math.max(1, Math.min(pieces, Math.ceil(rows.length / PIECE)));
  while (list.children.length > pieces) list.lastElementChild?.remove();
  for (let position = 0; position < pieces; position++) drawPiece(list, tab, rows, position);
}

const howItFills: Record<WalletTab, string> = {
  income: "任务审核通过后，奖励会记在这里",
  withdraw: "申请提现后，在这里查看进度",
  bounty: "充值或发布任务后，收支会记在这里",
  bountyWithdraw: "申请提现后，在这里查看进度",
};

const LIST = "[data-wallet-records]";

type Row = LedgerEntry | Withdrawal;

function rowsOf(tab: WalletTab): Row[] {
  if (tab === "withdraw" || tab === "bountyWithdraw") return withdrawals.value;
  return mergeTaskPublishLedger(wallet?.ledger ?? []).filter(
    (entry) => isIncome(entry) === (tab === "income"),
  );
}

function drawPiece(list: Element, tab: WalletTab, rows: Row[], position: number) {
  const piece = list.children[position] ?? list.appendChild(document.createElement("div"));
  const shown = rows.slice(position * PIECE, (position + 1) * PIECE);
  draw(
    piece,
    shown.length
      ? html`${shown.map((row) => recordRow("kind" in row ? ledgerRecord(row) : withdrawalRecord(row)))}`
      : html`<p class="empty">${wallet ? html`暂时没有相关记录<br>${howItFills[tab]}` : "正在读取…"}</p>`,
  );
}

const icons: Record<string, string> = {
  task_reward_received: "coin",
  invite_reward: "users",
  benefit_reward: "gift",
  income_to_bounty: "transfer",
  withdrawal: "withdraw",
};

function recordRow({ kind, title, meta, time, amount, status }: WalletRecord) {
  const parts = meta.map(
    (part, position) => html`<span>${part}${position < meta.length - 1 && " ·\u00a0"}</span>`,
  );
  return html`<div class="row"><i class="glyph plain">${icon(icons[kind] ?? "wallet")}</i><span><b>${title}</b><small>${parts}</small><small>${time}</small></span><span class="end"><b class="money ${amount.startsWith("-") && "out"}">${amount}元</b><small>${status}</small></span></div>`;
}
