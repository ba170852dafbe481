import { LEAST_TOP_UP_YUAN, TOP_UP_TOO_SMALL } from "../../contract/choices";
import type { Withdrawal } from "../../contract/wallet";
import { centsOfYuanText, plainYuan, yuanText } from "../../rules/money";
import { profile } from "../client/account";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import type { Action } from "../client/area";
import { keyedWrite } from "../client/keyed-writes";
import { endText, followPayments, payOutside } from "../client/payments";
import { bindings } from "../client/payout-bindings";
import { refresh } from "../client/remote";
import { statusMessage } from "../common/problem";
import { plainAmount } from "../common/typed-amounts";
import { confirmShown } from "../shell/dialog";
import { markPlace } from "../shell/place";
import { notify, showToast } from "../shell/toast";
import { needsAlipay, payoutMethod, verifiedBinding, whyNoPayout } from "./payout-methods";
import { finishPublisherRecharge, publisherRecharge } from "./publisher-recharge";
import { lists, wallet } from "./wallet";
import { type Form, type FormKind, formKinds } from "./wallet-forms";
import { finishForm, openBinding, readMoney, shownForm, verifyPerson } from "./wallet-screen";

/** What moves the user's money. */
export const walletActions: Action[] = [
  submitting("transfer", transfer),
  submitting("recharge", recharge),
  submitting("withdraw", withdraw),
  submitting("bounty-withdraw", withdraw),
  { control: "[data-payment-link]", run: confirmShown },
];

function submitting(kind: FormKind, send: (form: Form, amount: string) => Promise<void>): Action {
  async function run() {
    const form = shownForm();
    try {
      if (form) await send(form, plainAmount(form.amount.text));
    } catch (error) {
      // The balances are read after a failure: an outdated one may be its reason, or the write may have been carried
      // out.
      void readMoney();
      throw error;
    }
  }
  return { control: `[data-wallet-action="submit-${kind}"]`, run };
}

/** A top-up is paid outside the app, and its outcome is learned later. */
export function followTopUps() {
  followPayments("topup", (end, payment) => {
    const { returningToPublisher } = payment;
    if (end === "paid") return toppedUp(returningToPublisher);
    const text = endText(end, payment);
    if (text && !(returningToPublisher && finishPublisherRecharge("failed", text))) showToast(text);
  });
}

/** "¥12.00": what a form asks for */
const wishOf = ({ amount }: Form) => `¥${yuanText(centsOfYuanText(plainAmount(amount.text)) ?? 0)}`;

/** For a write whose success may be learned later. A form that asks for another amount by then stays. */
function toldAs(what: string, form: Form) {
  const wish = wishOf(form);
  return { name: `${what}（${wish}）`, tidyUp: () => finishForm(wishOf(form) === wish ? form : undefined) };
}

async function transfer(form: Form, typed: string) {
  const cents = centsOfYuanText(typed);
  if (!cents) return showToast("请输入正确的划转金额");
  const amount = plainYuan(cents);
  const moved = await keyedWrite(
    { prefix: "wallet-transfer", scope: ["income-to-bounty", amount], ...toldAs("划转", form) },
    (idempotencyKey) => api("POST /wallet/transfers/income-to-bounty", { body: { amount, idempotencyKey } }),
  );
  if (wallet.value) wallet.set({ ...wallet.value, ...moved });
  finishForm(form);
  showToast(`已划转 ¥${amount} 到悬赏钱包`);
}

/** The form from which the user has last gone to pay */
let paying: { form: Form; wish: string } | undefined;

async function recharge(form: Form, amount: string) {
  if (!(Number(amount) >= LEAST_TOP_UP_YUAN)) return showToast(TOP_UP_TOO_SMALL);
  if (!/^\d+(\.\d{1,2})?$/.test(amount)) return showToast("请输入正确的充值金额，最多两位小数");
  if (!isMeantUnverified()) return;
  const returningToPublisher = publisherRecharge() !== null;
  let isOrdered = false;
  function order() {
    isOrdered = true;
    paying = { form, wish: wishOf(form) };
    return keyedWrite({ prefix: "topup", scope: [amount], name: null }, (idempotencyKey) =>
      api("POST /wallet/topups", { body: { amount, idempotencyKey } }),
    );
  }
  try {
    const outcome = await payOutside(order, "topup", { what: `充值${wishOf(form)}`, returningToPublisher });
    if (outcome === "paid")
      // If nothing was ordered, an earlier recharge has turned out to be paid, perhaps of another amount.
      toppedUp(returningToPublisher, isOrdered ? undefined : "此前的充值已到账，这次没有再付款");
    else if (outcome === "opened") showToast("已打开支付宝，请完成支付后返回；到账以服务端回调为准");
  } catch (error) {
    const message = statusMessage(error);
    if (form !== shownForm() || !finishPublisherRecharge("failed", message)) throw error;
    notify(`充值未完成：${message}，已返回发布页面`);
  }
}

/** Somebody whose identity serves another account could neither spend the money here nor withdraw it. */
function isMeantUnverified(): boolean {
  const realName = __DEMONSTRATION__ ? undefined : profile.value?.realNameStatus;
  return (
    !realName ||
    realName === "verified" ||
    confirm(
      "你还没有完成实名认证，充值的钱要在认证后才能用来发布任务或提现。\n\n如果你的身份已在其他账号认证，请登录那个账号充值。确定继续充值吗？",
    )
  );
}

function toppedUp(
  returningToPublisher: boolean,
  credited = __DEMONSTRATION__ ? `充值成功 ${paying?.wish}` : "充值已由服务端确认到账",
) {
  if (returningToPublisher && finishPublisherRecharge("success", credited)) return void readMoney();
  finishForm(paying && wishOf(paying.form) === paying.wish ? paying.form : undefined);
  showToast(credited);
}

async function withdraw(form: Form, amount: string) {
  const isStillHere = markPlace();
  const told = toldAs("提现申请", form);
  const verifyFirst = (text = "请先完成实名认证") => {
    if (isStillHere()) verifyPerson();
    showToast(text);
  };
  // The account may have been approved since the form was opened.
  if (!verifiedBinding(payoutMethod())) await Promise.all([refresh(profile), bindings.read()]);
  // If the profile could not be read, the server decides when the request arrives. The demonstration asks for no real
  // name.
  const realName = __DEMONSTRATION__ ? undefined : profile.value?.realNameStatus;
  if (realName === "pending") return verifyFirst("实名认证正在审核，通过后即可提现");
  if (realName && realName !== "verified") return verifyFirst();
  const binding = verifiedBinding(payoutMethod());
  if (!binding) {
    if (needsAlipay() && isStillHere()) openBinding("alipay");
    return showToast(whyNoPayout());
  }
  const walletType = formKinds[form.kind].type;
  try {
    const { withdrawal } = await keyedWrite(
      { prefix: "withdraw", scope: [walletType, binding.id, amount], ...told },
      (idempotencyKey) =>
        api("POST /wallet/withdrawals", {
          body: { walletType, bindingId: binding.id, amount, idempotencyKey },
        }),
    );
    const { withdrawals } = lists[walletType];
    withdrawals.rewind();
    if (withdrawal)
      withdrawals.change((known) => [withdrawal, ...known.filter(({ id }) => id !== withdrawal.id)]);
    finishForm(form);
    showToast(__DEMONSTRATION__ ? withdrawnText(withdrawal) : "提现申请已提交到真实后端");
  } catch (error) {
    if (error instanceof ApiError && error.code === "REAL_NAME_REQUIRED") return verifyFirst();
    throw error;
  }
}

function withdrawnText({ walletType, amountCents, feeCents }: Withdrawal): string {
  return walletType === "income"
    ? "提现申请已提交，本次免手续费"
    : `已提交，预计到账 ¥${yuanText(amountCents - feeCents)}`;
}
