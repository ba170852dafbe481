import type { WalletType } from "../../contract/wallet";
import { centsOfYuanText, yuanText } from "../../rules/money";
import { profile } from "../backend/account";
import type { Action } from "../backend/actions";
import { ApiError, api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { checkOutsideSteps } from "../backend/outside-steps";
import { endText, paymentEnd, payOutside } from "../backend/payments";
import { bindings } from "../backend/payout-bindings";
import { refresh } from "../backend/remote";
import { byId } from "../common/dom";
import { statusMessage } from "../common/problem";
import { notify, showToast } from "../shell/toast";
import { finishPublisherRecharge, publisherRecharge } from "./publisher-recharge";
import { syncWallet, withdrawals } from "./wallet";
import { payoutMethodNames, verifiedBinding } from "./wallet-forms";
import { payoutMethod, showTopUp, showWalletList, verifyPerson } from "./wallet-screen";

/** What moves the user's money. */
export const walletActions: Action[] = [
  { control: '[data-wallet-action="submit-transfer"]', run: transfer },
  { control: '[data-wallet-action="submit-recharge"]', run: recharge },
  { control: '[data-wallet-action="submit-withdraw"]', run: () => withdraw("income") },
  { control: '[data-wallet-action="submit-bounty-withdraw"]', run: () => withdraw("bounty") },
];

const amountIn = (id: string) => byId<HTMLInputElement>(id).value.trim();

async function transfer() {
  const cents = centsOfYuanText(amountIn("walletTransferAmount"));
  if (!cents) return showToast("请输入正确的划转金额");
  const amount = yuanText(cents);
  await keyedWrite({ prefix: "wallet-transfer", scope: [amount] }, (idempotencyKey) =>
    api("POST /wallet/transfers/income-to-bounty", { body: { amount, idempotencyKey } }),
  );
  await syncWallet();
  showWalletList("bounty");
  showToast(`已划转 ¥${amount} 到悬赏钱包`);
}

const CREDITED = __DEMONSTRATION__ ? "充值成功" : "充值已由服务端确认到账";

async function recharge() {
  const amount = amountIn("walletRechargeInput");
  if (!(Number(amount) >= 10)) return showToast("悬赏钱包最低10元起充");
  const returningToPublisher = publisherRecharge() !== null;
  const order = () =>
    keyedWrite({ prefix: "topup", scope: [amount] }, (idempotencyKey) =>
      api("POST /wallet/topups", { body: { amount, idempotencyKey } }),
    );
  try {
    if (!(await payOutside(order, "topup", { returningToPublisher }))) {
      return showToast("已打开支付宝，请完成支付后返回；到账以服务端回调为准");
    }
    await syncWallet();
    toppedUp(returningToPublisher);
  } catch (error) {
    const message = statusMessage(error);
    if (!finishPublisherRecharge("failed", message)) throw error;
    notify(`充值未完成：${message}，已返回发布页面`);
  }
}

function toppedUp(returningToPublisher: boolean) {
  if (returningToPublisher && finishPublisherRecharge("success", CREDITED)) return;
  showTopUp();
  showToast(CREDITED);
}

checkOutsideSteps("topup", async ({ paymentId, returningToPublisher }) => {
  const end = await paymentEnd(paymentId);
  if (!end) return null;
  await syncWallet();
  if (end === "paid") return () => toppedUp(returningToPublisher);
  return () => {
    if (returningToPublisher && finishPublisherRecharge("failed", endText(end))) return;
    showToast(endText(end));
  };
});

async function withdraw(walletType: WalletType) {
  // The account may have been approved since the form was opened.
  if (!verifiedBinding(payoutMethod())) await refresh(profile, bindings);
  // Without a word of the server about the user, it decides itself.
  if (profile.value && profile.value.realNameStatus !== "verified") return verifyFirst();
  const method = payoutMethod();
  const binding = verifiedBinding(method);
  if (!binding) return showToast(`请先在个人信息中完成${payoutMethodNames[method]}账户核验`);
  const amount = amountIn(walletType === "income" ? "walletWithdrawAmount" : "walletBountyWithdrawAmount");
  try {
    await keyedWrite({ prefix: "withdraw", scope: [walletType, binding.id, amount] }, (idempotencyKey) =>
      api("POST /wallet/withdrawals", {
        body: { walletType, bindingId: binding.id, amount, idempotencyKey },
      }),
    );
  } catch (error) {
    if (error instanceof ApiError && error.code === "REAL_NAME_REQUIRED") return verifyFirst();
    throw error;
  }
  await Promise.all([syncWallet(), refresh(withdrawals)]);
  showWalletList(walletType === "income" ? "withdraw" : "bountyWithdraw");
  showToast("提现申请已提交到真实后端");
}

function verifyFirst() {
  verifyPerson();
  showToast("请先完成实名认证");
}
