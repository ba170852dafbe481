import type { WalletType } from "../../contract/wallet";
import { centsOfYuanText, withdrawalFeeCents, yuanText } from "../../rules/money";
import { profile } from "../backend/account";
import { bindings } from "../backend/payout-bindings";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import type { PublisherRecharge } from "./publisher-recharge";
import { balanceText, wallet } from "./wallet";

/** What the user has typed, by the field's id: it outlives the form, so that a way to the verification loses nothing. */
export const typed: Record<string, string> = {};

export function forgetTyped() {
  for (const id of Object.keys(typed)) delete typed[id];
}

interface AmountForm {
  label: string;
  balance: { label: string; side: WalletType };
  field: { id: string; placeholder: string; wholeYuan?: boolean };
  all?: { label: string; action: string };
  notes: Markup;
  choice?: Markup;
  rules: { title: string; lines: string[] };
  submit: { label: string; action: string };
  back: { label: string; action: string };
}

function amountForm({ label, balance, field, all, choice, rules, submit, back, ...form }: AmountForm) {
  const { id, placeholder, wholeYuan } = field;
  return html`<form class="stack" novalidate autocomplete="off">
  <section class="card">
    <p class="head"><small>${balance.label}</small><b class="money plain">¥${balanceText(balance.side)}</b></p>
    <div class="field"><label for="${id}">${label}</label><span class="control"><input id="${id}" inputmode="${wholeYuan ? "numeric" : "decimal"}" placeholder="${placeholder}" value="${typed[id]}">${all && html`<button type="button" class="link" data-wallet-action="${all.action}">${all.label}</button>`}</span></div>
    ${form.notes}
  </section>
  ${choice}
  <section class="card fine"><b>${rules.title}</b>${rules.lines.map((line) => html`<p>${line}</p>`)}</section>
  <button type="submit" class="btn primary wide" data-wallet-action="${submit.action}">${submit.label}</button>
  <button type="button" class="btn quiet wide" data-wallet-action="${back.action}">${back.label}</button>
</form>`;
}

const notes = (left: string, right: string) =>
  html`<div class="bill"><div><span>${left}</span><span>${right}</span></div></div>`;

const backToBills = { label: "返回账单流水", action: "bounty-ledger" };

export const incomeWithdrawalForm = (method: PayoutMethod) =>
  amountForm({
    label: "提现金额",
    balance: { label: "收益钱包可提现", side: "income" },
    field: { id: "walletWithdrawAmount", placeholder: "请输入整数金额", wholeYuan: true },
    all: { label: "全部提现", action: "all-balance" },
    notes: notes("1元起提 · 仅支持整数", "¥0.00 · 免手续费"),
    choice: payoutMethods(method),
    rules: {
      title: "收益钱包提现说明",
      lines: [
        "1. 收益钱包1元起提，只能填写整数金额，不支持小数。",
        "2. 收益钱包提现不收取手续费，提交金额即为预计到账金额。",
        "3. 每日次数及单笔限额由后台配置；提现失败时资金自动退回。",
      ],
    },
    submit: { label: "确认提现", action: "submit-withdraw" },
    back: { label: "查看收益明细", action: "income-ledger" },
  });

export const bountyWithdrawalForm = (method: PayoutMethod) =>
  amountForm({
    label: "提现金额",
    balance: { label: "悬赏钱包可提现", side: "bounty" },
    field: { id: "walletBountyWithdrawAmount", placeholder: "请输入整数金额", wholeYuan: true },
    all: { label: "全部提现", action: "bounty-all-balance" },
    notes: html`<div id="walletBountyFeePreview"></div>`,
    choice: payoutMethods(method),
    rules: {
      title: "悬赏钱包提现说明",
      lines: [
        "1. 悬赏钱包提现只能填写整数金额，不支持小数。",
        "2. 提现手续费、最低手续费、限额和每日次数均由后台配置。",
        "3. 输入金额后实时展示手续费与预计到账金额；失败时全额退回。",
      ],
    },
    submit: { label: "确认提现", action: "submit-bounty-withdraw" },
    back: backToBills,
  });

export const rechargeForm = (publisher: PublisherRecharge | null) =>
  html`${publisher && shortFunds(publisher)}${amountForm({
    label: "充值金额",
    balance: { label: "当前悬赏钱包余额", side: "bounty" },
    field: { id: "walletRechargeInput", placeholder: "请输入充值金额" },
    notes: notes("最低充值金额", "¥10.00 起充"),
    choice: html`<section class="card rows"><header class="head"><h2>支付方式</h2></header><label class="row on"><i class="glyph">支</i><span><b>支付宝支付</b><small>支付成功后实时到账</small></span><input type="radio" class="radio" checked></label></section>`,
    rules: {
      title: "悬赏钱包充值说明",
      lines: [
        "1. 充值金额由用户自行输入，最低10元起充。",
        "2. 支付成功后实时进入悬赏钱包。",
        "3. 悬赏钱包可用于发布任务、支付赏金及购买刷新、置顶等服务。",
      ],
    },
    submit: { label: "确认充值", action: "submit-recharge" },
    back: publisher ? { label: "返回发布页面", action: "return-publisher" } : backToBills,
  })}`;

const shortFunds = ({ requiredAmount, currentBalance }: PublisherRecharge) =>
  html`<section class="card"><h2>发布资金不足</h2><p class="fine">本次提交审核预计需要 ¥${requiredAmount.toFixed(2)}，当前悬赏钱包余额 ¥${currentBalance.toFixed(2)}。充值成功、失败或返回后，都会回到刚才的发布步骤页面。</p></section>`;

export const transferForm = () =>
  amountForm({
    label: "收益划转到悬赏钱包",
    balance: { label: "收益钱包可划转", side: "income" },
    field: { id: "walletTransferAmount", placeholder: "请输入划转金额" },
    all: { label: "全部划转", action: "transfer-all-balance" },
    notes: notes("划转手续费", "¥0.00"),
    rules: {
      title: "划转说明",
      lines: [
        "收益钱包可免手续费划转至悬赏钱包，到账后可用于发布任务、支付赏金及购买刷新、置顶；划转成功后不可反向转回收益钱包。",
      ],
    },
    submit: { label: "确认划转", action: "submit-transfer" },
    back: backToBills,
  });

/** What follows from the amount while it is typed. */
export function drawAmountNotes() {
  const preview = document.getElementById("walletBountyFeePreview");
  if (preview) draw(preview, feePreview(typed.walletBountyWithdrawAmount ?? ""));
  const recharge = document.querySelector('[data-wallet-action="submit-recharge"]');
  const rechargeCents = centsOfYuanText(typed.walletRechargeInput ?? "") ?? 0;
  if (recharge) draw(recharge, html`确认充值${rechargeCents >= 1_000 && ` ¥${yuanText(rechargeCents)}`}`);
}

function feePreview(amount: string) {
  if (!wallet) return notes("仅支持整数", "手续费以服务端结算为准");
  const { bounty_withdraw_fee_bps: bps, bounty_withdraw_minimum_fee_cents: minimumCents } = wallet.account;
  if (!amount) {
    const rate = (bps / 100).toFixed(1);
    return notes("仅支持整数 · 手续费后台配置", `当前 ${rate}% · 最低¥${yuanText(minimumCents)}`);
  }
  const amountCents = centsOfYuanText(amount) ?? 0;
  const feeCents = withdrawalFeeCents("bounty", amountCents, { bps, minimumCents });
  return notes(`手续费 ¥${yuanText(feeCents)}`, `预计到账 ¥${yuanText(amountCents - feeCents)}`);
}

export type PayoutMethod = "alipay" | "wechat";

export const payoutMethodNames = { alipay: "支付宝", wechat: "微信" };

const bindingOf = (method: PayoutMethod) => bindings.value.find(({ type }) => type === method);

export const verifiedBinding = (method: PayoutMethod) =>
  bindings.value.find(({ type, status }) => type === method && status === "verified");

/** The chosen method while it is bound, else the one that is. */
export function usableMethod(chosen: PayoutMethod): PayoutMethod {
  if (verifiedBinding(chosen)) return chosen;
  return !verifiedBinding("alipay") && verifiedBinding("wechat") ? "wechat" : "alipay";
}

const payoutMethods = (chosen: PayoutMethod) =>
  html`<section class="card rows"><header class="head"><h2>到账方式</h2></header>${methodRow("alipay", chosen)}${methodRow("wechat", chosen)}</section>`;

function methodRow(method: PayoutMethod, chosen: PayoutMethod) {
  const name = payoutMethodNames[method];
  const mark = html`<i class="glyph">${name.slice(0, 1)}</i>`;
  const binding = bindingOf(method);
  if (binding?.status !== "verified") {
    const [line, hint] = waysToBind[binding?.status ?? "none"];
    return html`<button type="button" class="row" data-wallet-bind="${method}">${mark}<span><b>${name}</b><small>${line || `尚未绑定${name}收款账户`}</small></span><small>${hint} ›</small></button>`;
  }
  const account =
    method === "alipay"
      ? `账号：${binding.accountMasked} · ${profile.value?.realNameMasked || "未实名"}`
      : `账户：${binding.nickname || binding.accountMasked}`;
  return html`<label class="row ${method === chosen && "on"}" data-wallet-method="${method}">${mark}<span><b>${name}</b><small>${account}</small></span><input type="radio" class="radio" name="walletMethod" value="${method}" ${method === chosen && html`checked`}></label>`;
}

const waysToBind = {
  pending: ["账户资料已提交，等待平台核验", "审核中"],
  rejected: ["账户核验未通过，请重新提交", "去修改"],
  none: ["", "去绑定"],
} as const;
