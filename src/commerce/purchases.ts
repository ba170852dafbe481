import type { BuyProduct } from "../../contract/commerce";
import type { Body } from "../../contract/endpoint";
import { membershipPlans, ownCommerce, syncOwnUser } from "../client/account";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import { checkRepetition, keyedWrite } from "../client/keyed-writes";
import { replacePayments } from "../client/outside-steps";
import { endText, followPayments, payOutside, wasPaidUnheard } from "../client/payments";
import { refresh } from "../client/remote";
import { closeDialog, type Dialog, shownDialog } from "../shell/dialog";
import { notify } from "../shell/toast";
import { syncPublicTasks } from "../tasks/tasks";
import { wallet } from "../wallet/wallet";
import { paidPlans, products } from "./offers";

type Purchase = Omit<Body<typeof BuyProduct>, "idempotencyKey">;

/** Until its answer is there, whoever tries another way of paying, or another product, would buy twice. */
let isBuying = false;

/** Buys what a dialog offers, "月度会员". When the offer has changed meanwhile, `askAgain` shows it as it is now. */
export async function purchase(dialog: Dialog, offer: string, wanted: Purchase, askAgain: () => void) {
  if (isBuying) throw new Error("刚才的购买还在处理，请稍候");
  const isOutside = wanted.paymentMethod === "external";
  const { productId } = wanted;
  const what = `购买${offer}`;
  const tidyUp = () => closeDialogAbout(productId);
  // Any purchase in doubt stands in the way of the next: a membership that was paid from the wallet, told as failed, is
  // paid again by Alipay.
  const write = {
    prefix: "product",
    scope: ["purchase", wanted],
    aim: productId,
    ...(isOutside ? { name: null } : { name: what, tidyUp }),
  };
  if (isOutside) checkRepetition(write);
  isBuying = true;
  const send = () =>
    keyedWrite(write, (idempotencyKey) =>
      api("POST /product-orders", { body: { ...wanted, idempotencyKey } }),
    );
  try {
    if (isOutside) {
      const outcome = await payOutside(send, "product", { what, productId });
      if (outcome === "opened") notify("已打开支付宝，请完成支付后返回；结果以服务端回调为准");
      if (outcome !== "paid") return;
    } else if (!(await wasPaidUnheard("product", productId))) await send();
  } catch (error) {
    void readWhatIsOwned();
    if (error instanceof ApiError && ["VERSION_CONFLICT", "PRODUCT_UNAVAILABLE"].includes(error.code)) {
      void refresh(products, membershipPlans).then(() => {
        if (shownDialog("commerceDialog") !== dialog) return;
        closeDialog(dialog);
        askAgain();
      });
    }
    throw error;
  } finally {
    isBuying = false;
  }
  replacePayments("product", productId);
  closeDialogAbout(productId);
  // Told before anything is read: who sees no answer pays again.
  notify(boughtText(wanted));
  void readWhatIsOwned();
}

/** Closes the dialog about a product that has been bought meanwhile. */
export function closeDialogAbout(id: string) {
  const dialog = shownDialog("commerceDialog");
  if (dialog?.about === id) closeDialog(dialog);
}

function boughtText({ productId, paymentMethod }: Purchase): string {
  const isOutside = paymentMethod === "external";
  if (!__DEMONSTRATION__)
    return `${isOutside ? "支付已由服务端确认" : "购买成功"}，真实权益与任务价格已经同步`;
  if (!paidPlans().some((plan) => plan.productId === productId)) return "购买成功，库存已入账";
  return isOutside ? "会员已开通" : "会员已开通，悬赏钱包已扣款";
}

/** The prices that a worker sees follow his membership. */
export const readWhatIsOwned = () =>
  refresh(ownCommerce, wallet, { read: syncOwnUser }, { read: syncPublicTasks });

/** The outcome of a purchase that is paid outside the app is learned later. */
export function followPurchases() {
  followPayments("product", (end, payment) => {
    void readWhatIsOwned();
    if (end === "paid") closeDialogAbout(payment.productId);
    const text = end === "paid" ? "支付已由服务端确认，权益与任务价格已同步" : endText(end, payment);
    if (text) notify(text);
  });
}
