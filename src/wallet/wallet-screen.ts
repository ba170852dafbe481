import type { WalletType } from "../../contract/wallet";
import { yuanText } from "../../rules/money";
import { profile } from "../backend/account";
import { bindings } from "../backend/payout-bindings";
import { refresh } from "../backend/remote";
import { byId, onInside } from "../common/dom";
import { draw } from "../common/draw";
import type { Markup } from "../common/markup";
import { openEntry } from "../shell/entries";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself, redrawNow } from "../shell/redraw";
import { finishPublisherRecharge, forgetPublisherRecharge, publisherRecharge } from "./publisher-recharge";
import { letFormWait, returnToForm } from "./waiting-form";
import { balanceCents, forgetBalances, syncWallet, withdrawals } from "./wallet";
import {
  bountyWithdrawalForm,
  drawAmountNotes,
  forgetTyped,
  incomeWithdrawalForm,
  type PayoutMethod,
  rechargeForm,
  transferForm,
  typed,
  usableMethod,
} from "./wallet-forms";
import { drawRecords, overview, showFirstRecords, startRecords, type WalletTab } from "./wallet-overview";

type WalletMode = "overview" | "withdraw" | "recharge" | "bounty-withdraw" | "transfer";

/** The two wallets: what is in them, where it came from, and the forms that move it. */
export function startWallet() {
  drawsItself(byId("walletPage"), drawWallet);
  byId("walletPageBack").addEventListener("click", goBack);
  const body = byId("walletPageBody");
  onInside(body, "click", "[data-wallet-tab]", ({ dataset }) => go({ tab: dataset.walletTab as WalletTab }));
  onInside(body, "click", "[data-wallet-action]", ({ dataset }) => controls[dataset.walletAction ?? ""]?.());
  onInside(body, "click", "[data-wallet-bind]", ({ dataset }) =>
    openBinding(dataset.walletBind as PayoutMethod),
  );
  onInside(body, "change", "[data-wallet-method]", ({ dataset }) => {
    view.method = dataset.walletMethod as PayoutMethod;
  });
  onInside(body, "input", "input[inputmode]", (input) => type(input as HTMLInputElement));
  startRecords(body, () => view.tab);
}

const view = {
  wallet: "income" as WalletType,
  mode: "overview" as WalletMode,
  tab: "income" as WalletTab,
  method: "alipay" as PayoutMethod,
};

/** Opens at once with what is known; the reply corrects it. */
export function openWalletPage(type: WalletType, mode: WalletMode = "overview") {
  Object.assign(view, { wallet: type, mode, tab: type });
  openLayer(byId("walletPage"));
  go({});
  void syncWallet().catch(() => {});
  void refresh(withdrawals, profile, bindings);
}

/** After money has moved: the list in which it stands. */
export function showWalletList(tab: WalletTab) {
  forgetTyped();
  go({ wallet: tab === "income" || tab === "withdraw" ? "income" : "bounty", mode: "overview", tab });
}

/** A payment may arrive at any time: whoever has gone on to something else is not disturbed. */
export function showTopUp() {
  const { wallet: type, mode } = view;
  if (type === "bounty" && (mode === "recharge" || mode === "overview")) showWalletList("bounty");
}

/** Nothing of one user's money may show to the next. */
export function forgetWallet() {
  forgetTyped();
  forgetPublisherRecharge();
  letFormWait(null);
  forgetBalances();
}

export const closeWalletPage = () => closeLayer(byId("walletPage"));

export const payoutMethod = () => view.method;

function go(next: Partial<typeof view>) {
  Object.assign(view, next);
  showFirstRecords();
  byId("walletPageBody").scrollTop = 0;
  redrawNow();
}

function goBack() {
  if (finishPublisherRecharge()) return;
  if (view.mode === "overview") closeWalletPage();
  else go({ mode: "overview", tab: view.wallet });
}

const controls: Partial<Record<string, () => unknown>> = {
  "withdraw-form": () => go({ mode: "withdraw" }),
  "recharge-form": () => go({ mode: "recharge" }),
  "bounty-withdraw-form": () => go({ mode: "bounty-withdraw" }),
  "transfer-form": () => go({ mode: "transfer" }),
  "income-ledger": () => go({ mode: "overview", tab: "income" }),
  "bounty-ledger": () => go({ mode: "overview", tab: "bounty" }),
  "return-publisher": goBack,
  "all-balance": () => fill("walletWithdrawAmount", wholeYuan("income")),
  "bounty-all-balance": () => fill("walletBountyWithdrawAmount", wholeYuan("bounty")),
  "transfer-all-balance": () => fill("walletTransferAmount", yuanText(balanceCents("income"))),
};

const wholeYuan = (side: WalletType) => String(Math.floor(balanceCents(side) / 100));

export function fill(id: string, amount: string) {
  const input = byId<HTMLInputElement>(id);
  input.value = amount;
  type(input);
}

function type(input: HTMLInputElement) {
  // Withdrawals take whole yuan only.
  if (input.inputMode === "numeric") input.value = /^\d*/.exec(input.value)?.[0] ?? "";
  typed[input.id] = input.value;
  drawAmountNotes();
}

/** An Alipay account can only be bound by a verified user. */
function openBinding(method: PayoutMethod) {
  const isVerified = profile.value?.realNameStatus === "verified";
  if (method === "alipay" && !isVerified) verifyPerson();
  else openEntry(`bind-${method}`);
}

/** Leads to the verification, and from there back to the form that is open now, with what was typed. */
export function verifyPerson() {
  letFormWait({ type: view.wallet, mode: view.mode });
  openEntry("real-name", { returnTo: returnToForm });
}

function drawWallet() {
  const { mode, tab } = view;
  const body = byId("walletPageBody");
  if (mode === "overview") {
    byId("walletPageTitle").textContent = view.wallet === "income" ? "收益钱包" : "悬赏钱包";
    const { scrollTop } = body;
    draw(body, overview(view.wallet, tab));
    drawRecords(body, tab);
    body.scrollTop = scrollTop;
  } else {
    view.method = usableMethod(view.method);
    byId("walletPageTitle").textContent = forms[mode].title;
    draw(body, forms[mode].markup());
    drawAmountNotes();
  }
}

const forms: Record<Exclude<WalletMode, "overview">, { title: string; markup: () => Markup }> = {
  withdraw: { title: "收益提现", markup: () => incomeWithdrawalForm(view.method) },
  recharge: { title: "悬赏钱包充值", markup: () => rechargeForm(publisherRecharge()) },
  "bounty-withdraw": { title: "悬赏钱包提现", markup: () => bountyWithdrawalForm(view.method) },
  transfer: { title: "钱包划转", markup: transferForm },
};
