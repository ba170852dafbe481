/*
 * Settles which bound account a withdrawal goes to and draws the card in which the user picks it.
 * The pick is held in this module, but callers get it through payoutMethod(), which checks it
 * against the bindings at each call. So a pick whose binding is not verified gives way without
 * being erased, and counts again once the binding is verified.
 */
import { NO_WECHAT_PAYOUTS } from "../../contract/choices";
import { paysToWechat, profile } from "../client/account";
import { bindings } from "../client/payout-bindings";
import { html } from "../common/markup";
import { whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";

export type PayoutMethod = "alipay" | "wechat";

const payoutMethodNames = { alipay: "支付宝", wechat: "微信" };

/**
 * Finds a binding in whatever state it is, pending and rejected ones included. For paying out,
 * verifiedBinding is the one to ask.
 */
const bindingOf = (method: PayoutMethod) => bindings.value.find(({ type }) => type === method);

const canBePaid = (method: PayoutMethod) => method === "alipay" || paysToWechat();

/** Where the chosen method leads to, if money can go there */
export const verifiedBinding = (method: PayoutMethod) =>
  bindings.value.find(({ type, status }) => type === method && status === "verified" && canBePaid(method));

/**
 * May name a method that is not bound or cannot be paid, since chooseMethod stores it unchecked.
 * It starts anew with each page load.
 */
let chosen: PayoutMethod = "alipay";

export function chooseMethod(method: PayoutMethod) {
  chosen = method;
  redraw();
}

/** The chosen method while it is bound, else the one that is. */
export function payoutMethod(): PayoutMethod {
  if (verifiedBinding(chosen)) return chosen;
  // With "alipay" chosen but unverified and WeChat verified, the answer is "wechat". With neither
  // verified it is "alipay", so callers still have to check the binding.
  return !verifiedBinding("alipay") && verifiedBinding("wechat") ? "wechat" : "alipay";
}

/** Who has done his part has only to wait. */
export function whyNoPayout(): string {
  // Alipay is looked at first, so it is the one named when both are pending.
  const waiting = (["alipay", "wechat"] as const).find(
    (method) => bindingOf(method)?.status === "pending" && canBePaid(method),
  );
  return waiting
    ? `${payoutMethodNames[waiting]}账户正在审核，通过后即可提现`
    : `请先在个人信息中完成${payoutMethodNames[payoutMethod()]}账户核验`;
}

/** Whether only the user's Alipay account is missing, and he has yet to name it */
export const needsAlipay = () => !paysToWechat() && bindingOf("alipay")?.status !== "pending";

export const payoutMethods = () =>
  html`<section class="card rows"><header class="head"><h2>到账方式</h2></header>${whenRead(bindings, () => html`${methodRow("alipay")}${methodRow("wechat")}`)}</section>`;

function methodRow(method: PayoutMethod) {
  const isChosen = method === payoutMethod();
  const name = payoutMethodNames[method];
  const mark = html`<i class="glyph ${!canBePaid(method) && "plain"}">${name.slice(0, 1)}</i>`;
  // This has to come before the look at the binding: a verified WeChat account that cannot be paid
  // would otherwise get a radio button which payoutMethod() does not honour.
  if (!canBePaid(method))
    return html`<p class="row">${mark}<span><b>${name}</b><small>${NO_WECHAT_PAYOUTS}</small></span></p>`;
  const binding = bindingOf(method);
  if (binding?.status !== "verified") {
    const [line, hint] = waysToBind[binding?.status ?? "none"];
    return html`<button type="button" class="row" data-wallet-bind="${method}">${[
      mark,
      html`<span><b>${name}</b><small>${line || `尚未绑定${name}收款账户`}</small>${binding?.reason && html`<small>原因：${binding.reason}</small>`}</span>`,
      html`<small>${hint} ›</small>`,
    ]}</button>`;
  }
  const account =
    method === "alipay"
      ? `账号：${binding.accountMasked} · ${profile.value?.realNameMasked || "未实名"}`
      : `账户：${binding.nickname || binding.accountMasked}`;
  return html`<label class="row ${isChosen && "on"}" data-wallet-method="${method}">${[
    mark,
    html`<span><b>${name}</b><small>${account}</small></span>`,
    html`<input type="radio" class="radio" name="walletMethod" value="${method}" ${isChosen && html`checked`}>`,
  ]}</label>`;
}

/**
 * Keyed by binding status, with "none" for a method without a binding. Its empty line makes
 * methodRow write one with the method's name.
 */
const waysToBind = {
  pending: ["账户资料已提交，等待平台核验", "审核中"],
  rejected: ["账户核验未通过，请重新提交", "去修改"],
  none: ["", "去绑定"],
} as const;
