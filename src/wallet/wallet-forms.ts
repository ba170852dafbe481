/*
 * Draws the wallet's four amount forms. The formKinds table leads from a kind to its drawing
 * function, which hands its texts, notes and actions to amountForm for the common layout.
 * Balances, fee terms and a waiting publisher recharge are read while drawing, so the markup shows
 * them as they were at that moment. Nothing is sent from here: the buttons carry action names, and
 * the submitting ones are answered in wallet-actions.
 */
import { LEAST_TOP_UP_YUAN } from "../../contract/choices";
import type { WalletType } from "../../contract/wallet";
import { centsOfYuanText, withdrawalFeeCents, yuanText } from "../../rules/money";
import { html, type Markup } from "../common/markup";
import { plainAmount, type TypedAmount } from "../common/typed-amounts";
import { payoutMethods } from "./payout-methods";
import { type PublisherRecharge, publisherRecharge } from "./publisher-recharge";
import { balanceText, wallet } from "./wallet";

/**
 * The name also becomes part of the submit button's action, as in "submit-bounty-withdraw". The
 * selectors that submitting() builds in wallet-actions have to match it, so a kind is renamed in
 * both places.
 */
export type FormKind = "withdraw" | "recharge" | "bounty-withdraw" | "transfer";

/** A form from its opening until it is left. Opened again, it is another one. */
export interface Form {
  /**
   * The actions compare forms by reference to learn whether the same one is still shown, so a copy
   * with equal fields would count as another form.
   */
  kind: FormKind;
  /**
   * Holds the text of the field, not a number. It is written back into the input at each drawing,
   * so what was typed survives a redraw.
   */
  amount: TypedAmount;
}

/** `type` is the wallet from which a form is opened. */
export const formKinds: Record<
  FormKind,
  { title: string; type: WalletType; isPayout?: true; draw: (form: Form) => Markup }
> = {
  withdraw: { title: "收益提现", type: "income", isPayout: true, draw: incomeWithdrawalForm },
  recharge: { title: "悬赏钱包充值", type: "bounty", draw: rechargeForm },
  "bounty-withdraw": { title: "悬赏钱包提现", type: "bounty", isPayout: true, draw: bountyWithdrawalForm },
  transfer: { title: "钱包划转", type: "bounty", draw: transferForm },
};

/**
 * What differs between the forms. The side of the balance is given apart from the type in
 * formKinds because the two can differ: the transfer belongs to the bounty wallet but takes its
 * money from the income wallet.
 */
interface AmountForm {
  label: string;
  balance: { label: string; side: WalletType };
  field: { id: string; placeholder: string };
  /**
   * Left out by the recharge, which draws on no wallet balance and so has nothing to fill in as
   * "all".
   */
  all?: { label: string; action: string };
  notes: Markup;
  /**
   * Left out by the transfer, where the money stays between the user's own two wallets.
   */
  choice?: Markup;
  rules: { title: string; lines: string[] };
  submit: string;
  back: { label: string; action: string };
}

/**
 * The rest, named `form`, is there for its notes: taken out by name, they would hide the function
 * notes() of this module.
 */
function amountForm(
  { kind, amount }: Form,
  { label, balance, field, all, choice, rules, submit, back, ...form }: AmountForm,
) {
  // Further down, isPayout selects the keypad: digits alone for withdrawals, which take whole
  // yuan, and a decimal point for recharge and transfer.
  const { id, placeholder } = field;
  return html`<form class="stack" novalidate autocomplete="off">
  <section class="card">
    <p class="head"><small>${balance.label}</small><b class="money plain">¥${balanceText(balance.side)}</b></p>
    <div class="field">${[
      html`<label for="${id}">${label}</label>`,
      html`<span class="control">${[
        html`<input id="${id}" inputmode="${formKinds[kind].isPayout ? "numeric" : "decimal"}" enterkeyhint="done" placeholder="${placeholder}" value="${amount.text}">`,
        all &&
          html`<button type="button" class="link" data-wallet-action="${all.action}">${all.label}</button>`,
      ]}</span>`,
    ]}</div>
    ${form.notes}
  </section>
  ${choice}
  <section class="card fine"><b>${rules.title}</b>${rules.lines.map((line) => html`<p>${line}</p>`)}</section>
  <button type="button" class="btn primary wide" data-wallet-action="submit-${kind}">${submit}</button>
  <button type="button" class="btn quiet wide" data-wallet-action="${back.action}">${back.label}</button>
</form>`;
}

const notes = (left: string, right: string) =>
  html`<div class="bill"><div><span>${left}</span><span>${right}</span></div></div>`;

const backToBills = { label: "返回账单流水", action: "bounty-ledger" };

function incomeWithdrawalForm(form: Form) {
  return amountForm(form, {
    label: "提现金额",
    balance: { label: "收益钱包可提现", side: "income" },
    field: { id: "walletWithdrawAmount", placeholder: "请输入整数金额" },
    all: { label: "全部提现", action: "all-balance" },
    notes: notes("1元起提 · 仅支持整数", "¥0.00 · 免手续费"),
    choice: payoutMethods(),
    rules: {
      title: "收益钱包提现说明",
      lines: [
        "1. 收益钱包1元起提，只能填写整数金额，不支持小数。",
        "2. 收益钱包提现不收取手续费，提交金额即为预计到账金额。",
        "3. 每日次数及单笔限额由后台配置；提现失败时资金自动退回。",
      ],
    },
    submit: "确认提现",
    back: { label: "查看收益明细", action: "income-ledger" },
  });
}

/**
 * Unlike the income withdrawal, this one can cost a fee, so its notes are worked out from the
 * amount in the field.
 */
function bountyWithdrawalForm(form: Form) {
  return amountForm(form, {
    label: "提现金额",
    balance: { label: "悬赏钱包可提现", side: "bounty" },
    field: { id: "walletBountyWithdrawAmount", placeholder: "请输入整数金额" },
    all: { label: "全部提现", action: "bounty-all-balance" },
    notes: html`<div id="walletBountyFeePreview">${feePreview(form.amount.text)}</div>`,
    choice: payoutMethods(),
    rules: {
      title: "悬赏钱包提现说明",
      lines: [
        "1. 悬赏钱包提现只能填写整数金额，不支持小数。",
        "2. 提现手续费、最低手续费、限额和每日次数均由后台配置。",
        "3. 输入金额后实时展示手续费与预计到账金额；失败时全额退回。",
      ],
    },
    submit: "确认提现",
    back: backToBills,
  });
}

function rechargeForm(form: Form) {
  // While a publisher waits, the card about the missing funds is put on top and the way back leads
  // to the publish form. Once that recharge is ended or forgotten, the next drawing is an ordinary
  // one.
  const publisher = publisherRecharge();
  // Text that gives no amount counts as 0. The button names the sum only from the minimum upwards,
  // compared in cents: 1250 would appear as ¥12.50. Below that it can still be pressed, and
  // recharge() answers with the reason.
  const cents = centsOfYuanText(plainAmount(form.amount.text)) ?? 0;
  return html`${publisher && shortFunds(publisher)}${amountForm(form, {
    label: "充值金额",
    balance: { label: "当前悬赏钱包余额", side: "bounty" },
    field: { id: "walletRechargeInput", placeholder: "请输入充值金额" },
    notes: notes("最低充值金额", `¥${LEAST_TOP_UP_YUAN}.00 起充`),
    choice: html`<section class="card rows">${[
      html`<header class="head"><h2>支付方式</h2></header>`,
      html`<label class="row on"><i class="glyph">支</i><span><b>支付宝支付</b><small>支付成功后实时到账</small></span><input type="radio" class="radio" checked></label>`,
    ]}</section>`,
    rules: {
      title: "悬赏钱包充值说明",
      lines: [
        `1. 充值金额由用户自行输入，最低${LEAST_TOP_UP_YUAN}元起充。`,
        "2. 支付成功后实时进入悬赏钱包。",
        "3. 悬赏钱包可用于发布任务、支付赏金及购买刷新、置顶等服务。",
        `4. 从悬赏钱包提现收取${bountyFee()}手续费，请按需充值。`,
      ],
    },
    submit: cents >= LEAST_TOP_UP_YUAN * 100 ? `确认充值 ¥${yuanText(cents)}` : "确认充值",
    back: publisher ? { label: "返回发布页面", action: "return-publisher" } : backToBills,
  })}`;
}

/**
 * These sums are in yuan, unlike the cents elsewhere in these forms, hence toFixed and not
 * yuanText.
 */
const shortFunds = ({ requiredAmount, currentBalance }: PublisherRecharge) =>
  html`<section class="card"><h2>发布资金不足</h2><p class="fine">本次提交审核预计需要 ¥${requiredAmount.toFixed(2)}，当前悬赏钱包余额 ¥${currentBalance.toFixed(2)}。充值成功、失败或返回后，都会回到刚才的发布步骤页面。</p></section>`;

function transferForm(form: Form) {
  return amountForm(form, {
    label: "收益划转到悬赏钱包",
    balance: { label: "收益钱包可划转", side: "income" },
    field: { id: "walletTransferAmount", placeholder: "请输入划转金额" },
    all: { label: "全部划转", action: "transfer-all-balance" },
    notes: notes("划转手续费", "¥0.00"),
    rules: {
      title: "划转说明",
      lines: [
        "收益钱包可免手续费划转至悬赏钱包，到账后可用于发布任务、支付赏金及购买刷新、置顶；划转成功后不可反向转回收益钱包。",
        `从收益钱包提现免手续费，从悬赏钱包提现收取${bountyFee()}手续费：要提现的金额请勿划转。`,
      ],
    },
    submit: "确认划转",
    back: backToBills,
  });
}

/** "1%、最低1元的"; nothing where the server does not tell it */
function bountyFee() {
  const { bps, minimumCents } = feeTerms();
  // The sentences around it still read well with nothing inserted. With 100 basis points and a
  // minimum of 100 cents the result is "1%、最低1元的".
  if (bps === undefined) return "";
  return minimumCents > 0 ? `${bps / 100}%、最低${minimumCents / 100}元的` : `${bps / 100}%的`;
}

/**
 * The rate stays undefined until the wallet is read, or if the account does not tell it. It must
 * not default to 0, which would promise a withdrawal without a fee; a missing minimum does count
 * as 0.
 */
function feeTerms() {
  const { bounty_withdraw_fee_bps: bps, bounty_withdraw_minimum_fee_cents: minimumCents = 0 } =
    wallet.value?.account ?? {};
  return { bps, minimumCents };
}

function feePreview(amount: string) {
  const { bps, minimumCents } = feeTerms();
  if (bps === undefined) return notes("仅支持整数", "手续费以服务端结算为准");
  // Before anything is typed the terms themselves are shown: 100 basis points appear as 1.0%.
  if (!amount) {
    const rate = (bps / 100).toFixed(1);
    return notes("仅支持整数 · 手续费后台配置", `当前 ${rate}% · 最低¥${yuanText(minimumCents)}`);
  }
  const amountCents = centsOfYuanText(amount) ?? 0;
  // The minimum goes in along with the rate, so the preview follows both. Should the fee come to
  // 100 cents on 5000, the notes show ¥1.00 and ¥49.00.
  const feeCents = withdrawalFeeCents("bounty", amountCents, { bps, minimumCents });
  return notes(`手续费 ¥${yuanText(feeCents)}`, `预计到账 ¥${yuanText(amountCents - feeCents)}`);
}
