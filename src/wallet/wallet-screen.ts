import type { WalletType } from "../../contract/wallet";
import { plainYuan } from "../../rules/money";
import { profile } from "../client/account";
import { settleDoubts } from "../client/keyed-writes";
import { bindings } from "../client/payout-bindings";
import { refresh } from "../client/remote";
import { byId, onInside } from "../common/dom";
import { wholeYuan } from "../common/typed-amounts";
import { openEntry } from "../shell/entries";
import { topLayer } from "../shell/layers";
import { readTogether } from "../shell/lists";
import { drawsItself, redrawNow } from "../shell/redraw";
import { showToast } from "../shell/toast";
import type { View } from "../shell/views";
import { chooseMethod, type PayoutMethod } from "./payout-methods";
import { awaitPublisherRecharge, finishPublisherRecharge, type GivenSums } from "./publisher-recharge";
import { letFormWait, waitingForm } from "./waiting-form";
import { balanceCents, type ListName, lists, wallet, walletRows } from "./wallet";
import { type Form, type FormKind, formKinds } from "./wallet-forms";
import { walletOverview, walletTabs } from "./wallet-overview";
import { walletPage } from "./wallet-page";

export function startWalletPage() {
  walletPage.start();
  const body = byId("walletPageBody");
  drawsItself(byId("walletPage"), () => walletRows.fill(body));
  body.addEventListener("scroll", () => walletRows.follow(body), { passive: true });
  onInside(body, "click", "[data-wallet-tab]", ({ dataset }) => {
    const tab = walletTabs.find(({ name }) => name === dataset.walletTab);
    if (tab) openWalletPage(tab.type, tab.list);
  });
  onInside(body, "click", "[data-wallet-action]", ({ dataset }) => controls[dataset.walletAction ?? ""]?.());
  onInside(body, "click", "[data-wallet-bind]", ({ dataset }) =>
    openBinding(dataset.walletBind as PayoutMethod),
  );
  onInside(body, "change", "[data-wallet-method]", ({ dataset }) =>
    chooseMethod(dataset.walletMethod as PayoutMethod),
  );
  // The keyboard covers the payee and the button: its own key only closes it.
  onInside(body, "submit", "form", (_form, event) => {
    event.preventDefault();
    amountField().blur();
  });
  onInside(body, "input", "input[inputmode]", (_field, event) => takeAmount((event as InputEvent).data));
}

let shownList: ListName = "ledger";

/** Opens at once with what is known; the reply corrects it. */
export function openWalletPage(type: WalletType, list: ListName = "ledger") {
  turnTo(type, list);
  walletPage.open(overviewOf(type));
}

function turnTo(type: WalletType, list: ListName) {
  shownList = list;
  lists[type][list].rewind();
}

const overviewOf = (type: WalletType): View => ({
  kind: "overview",
  id: type,
  title: type === "income" ? "收益钱包" : "悬赏钱包",
  draw: () => walletOverview(type, shownList),
  read: () => readTogether(wallet, lists[type][shownList], doubts),
});

/**
 * Read together with lists and balances: if these show a write that was told as failed, the user is also told that it
 * succeeded.
 */
const doubts = { read: settleDoubts };

/** Reads the balances anew, and what else of the wallet is in sight. Never fails. */
export const readMoney = () => refresh(walletPage.shown() ?? wallet);

let form: Form | undefined;

export const shownForm = () => (walletPage.shown()?.kind === form?.kind ? form : undefined);

function openWalletForm(kind: FormKind, amount = "") {
  const { title, draw, isPayout } = formKinds[kind];
  const opened: Form = { kind, amount: { text: amount } };
  const view: View = {
    kind,
    title,
    draw: () => draw(opened),
    read: () => readTogether(wallet, doubts, profile, ...(isPayout ? [bindings] : [])),
    takesBack: () => kind === "recharge" && finishPublisherRecharge(),
  };
  shownList = "ledger";
  if (shownForm()) walletPage.replace(view);
  else walletPage.open(view);
  form = opened;
}

/** Opens the recharge form for a publisher, with the missing amount filled in. */
export function openPublisherRecharge({
  requiredAmount = 0,
  currentBalance = balanceCents("bounty") / 100,
}: GivenSums = {}) {
  const sums = awaitPublisherRecharge({ requiredAmount, currentBalance });
  // Less than a thousandth of a cent is an error of the subtraction, not money.
  const missingCents = Math.ceil((sums.requiredAmount - sums.currentBalance) * 100 - 0.001);
  openWalletForm("recharge", (Math.max(1_000, missingCents) / 100).toFixed(2));
}

/** What a form asked for is done: it gives way to the list that shows it, unless the user has gone on. */
export function finishForm(sent: Form | undefined) {
  if (sent && sent === shownForm()) {
    const { type, isPayout } = formKinds[sent.kind];
    fill("");
    if (topLayer() === byId("walletPage")) {
      turnTo(type, isPayout ? "withdrawals" : "ledger");
      return walletPage.replace(overviewOf(type));
    }
  }
  void readMoney();
}

const allYuan = (type: WalletType) => String(Math.floor(balanceCents(type) / 100));

const controls: Partial<Record<string, () => unknown>> = {
  "withdraw-form": () => openWalletForm("withdraw"),
  "recharge-form": () => openWalletForm("recharge"),
  "bounty-withdraw-form": () => openWalletForm("bounty-withdraw"),
  "transfer-form": () => openWalletForm("transfer"),
  "income-ledger": () => walletPage.replace(overviewOf("income")),
  "bounty-ledger": () => walletPage.replace(overviewOf("bounty")),
  "return-publisher": () => finishPublisherRecharge() || walletPage.back(),
  "all-balance": () => fill(allYuan("income")),
  "bounty-all-balance": () => fill(allYuan("bounty")),
  "transfer-all-balance": () => fill(plainYuan(balanceCents("income"))),
};

const amountField = () => byId("walletPageBody").querySelector("input[inputmode]") as HTMLInputElement;

function fill(amount: string) {
  amountField().value = amount;
  takeAmount(null);
}

function takeAmount(inserted: string | null) {
  if (!form) return;
  const field = amountField();
  const { value } = field;
  form.amount = formKinds[form.kind].isPayout ? wholeYuan(form.amount, value, inserted) : { text: value };
  if (value !== form.amount.text) field.value = form.amount.text;
  if (form.amount.isPastYuan) showToast("提现仅支持整数金额");
  redrawNow();
}

/** An Alipay account can only be bound by a verified user. */
export function openBinding(method: PayoutMethod) {
  const isVerified = profile.value?.realNameStatus === "verified";
  if (method === "alipay" && !isVerified) verifyPerson();
  else openEntry(`bind-${method}`);
}

/** The verification opens over the form, which waits with what was typed. */
export function verifyPerson() {
  if (form) letFormWait({ type: formKinds[form.kind].type, mode: form.kind });
  openEntry("real-name");
}

export function returnToForm() {
  const waiting = waitingForm();
  letFormWait(null);
  // The form is gone from under the verification only if the page was reloaded meanwhile: then it is opened again.
  if (!waiting || walletPage.shown()) return;
  openWalletPage(waiting.type);
  if (waiting.mode !== "overview") openWalletForm(waiting.mode);
}
