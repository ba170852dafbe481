import type { Payment } from "../../contract/wallet";
import { MINUTES_TO_PAY } from "../../rules/deadlines";
import { html } from "../common/markup";
import { copyText } from "../shell/copy";
import { closeDialog, dialogButtons, openDialog, shownDialog } from "../shell/dialog";
import { api } from "./api";
import { isRefusal } from "./api-error";
import {
  addOutsideStep,
  checkOutsideSteps,
  dropOutsideStep,
  type Payment as OpenPayment,
  openPayments,
} from "./outside-steps";
import { isOnThisDevice, parsedAddress } from "./server-address";
import { isInsideWechat, isWebView } from "./web-view";

interface PaidFor {
  /** "充值¥20.00" */
  what: string;
  productId?: string;
  returningToPublisher?: boolean;
}

/**
 * Opens a payment and leads the user to the provider's page. "paid" when nothing is left to pay; else its outcome
 * is looked for once the user is back, and told to who follows payments of its `kind`.
 */
export async function payOutside(
  order: () => Promise<{ payment?: Payment; order?: { status: string } }>,
  kind: "topup" | "product",
  { what, productId = "", returningToPublisher = false }: PaidFor,
): Promise<"paid" | "opened" | "link offered"> {
  // Popup blockers allow a window only during the tap, so it is opened before the request.
  const provider = isInsideWechat() ? null : openBlankWindow();
  try {
    if (await wasPaidUnheard(kind, productId)) {
      provider?.close();
      return "paid";
    }
    const { payment, order: ordered } = await order();
    if (endOf(payment ?? ordered) === "paid") {
      provider?.close();
      return "paid";
    }
    if (!payment) throw new Error("支付服务未返回支付订单");
    const address = trustedAddress(payment.paymentUrl, "支付宝");
    if (!payment.id) throw new Error("支付服务未返回可追踪订单");
    addOutsideStep({ kind, paymentId: payment.id, what, productId, returningToPublisher });
    if (isInsideWechat()) {
      offerLink(address, what, linkFor({ kind, productId }));
      return "link offered";
    }
    if (provider && !provider.closed) provider.location.replace(address);
    else location.assign(address);
    return "opened";
  } catch (error) {
    provider?.close();
    throw error;
  }
}

/** WeChat opens no page of Alipay. Its address serves in every other browser, where nobody has to sign in. */
function offerLink(address: string, what: string, about: string) {
  openDialog({
    about,
    title: "请用浏览器付款",
    draw: () => html`<p>微信里打不开支付宝。请复制付款链接，粘贴到浏览器中打开付款，无需登录。</p>
<div class="field">${what}<div class="control whole">${address}</div></div>
<p class="fine">链接${MINUTES_TO_PAY}分钟内有效。付款后回到这里，到账后会自动显示。</p>
${dialogButtons(html`<button type="button" class="btn primary" data-payment-link>复制付款链接</button>`)}`,
    confirm: () => copyText(address, "付款链接已复制，请到浏览器中粘贴打开"),
  });
}

const linkFor = ({ kind, productId }: Pick<OpenPayment, "kind" | "productId">) => `link ${kind} ${productId}`;

/** Tells how payments have ended, once the user is back. */
export function followPayments(
  kind: OpenPayment["kind"],
  tell: (end: PaymentEnd, payment: OpenPayment) => void,
) {
  checkOutsideSteps(kind, async (payment) => {
    const end = await paymentEnd(payment.paymentId);
    if (!end) return null;
    return () => {
      const dialog = shownDialog();
      // Whoever has copied two links and paid by the first must not be asked for the second.
      const isSettled = end === "paid" || !payment.isReplaced;
      if (isSettled && dialog?.about === linkFor(payment)) closeDialog(dialog);
      tell(end, payment);
    };
  });
}

/** Who came back and saw no outcome presses again. While it cannot be asked for, nothing new is ordered. */
export async function wasPaidUnheard(kind: "topup" | "product", productId: string): Promise<boolean> {
  for (const step of openPayments(kind, productId)) {
    const end = await paymentEnd(step.paymentId).catch((error) => {
      if (!isRefusal(error)) throw error;
    });
    if (end !== "paid") continue;
    dropOutsideStep(step);
    return true;
  }
  return false;
}

type PaymentEnd = "paid" | "failed" | "closed" | "refunded";

/** How a payment has ended; null while it is open. */
async function paymentEnd(id: string): Promise<PaymentEnd | null> {
  return endOf((await api("POST /payments/:id/reconcile", { id })).payment);
}

/** Providers have words of their own. Under any other a payment is open. */
function endOf(payment: { status: string } | undefined): PaymentEnd | null {
  const status = `${payment?.status}`.toLowerCase();
  if (/^(paid|succeeded|completed)$/.test(status)) return "paid";
  if (/^(failed|cancell?ed)$/.test(status)) return "failed";
  return status === "closed" || status === "refunded" ? status : null;
}

/** What is to be told of a payment that did not bring what it was for; nothing where another has brought it. */
export function endText(end: PaymentEnd, { what, isReplaced }: { what?: string; isReplaced?: true }): string {
  const order = what ? `${what}的支付订单` : "支付订单";
  if (end === "refunded") return `${order}已失效，款项已存入悬赏钱包`;
  return isReplaced ? "" : `${order}已${end === "closed" ? "关闭" : "失败"}`;
}

/** Null where the address has to take the app's place. */
export function openBlankWindow(): Window | null {
  if (isWebView()) return null;
  const opened = window.open("about:blank", "_blank");
  // The provider's page must not be able to lead the app elsewhere.
  if (opened) opened.opener = null;
  return opened;
}

/** Redirects go only to https, or to this device. */
export function trustedAddress(address: string | undefined, provider: string, base = location.href): string {
  const parsed = address && parsedAddress(address, base);
  if (!parsed) throw new Error(`${provider}未返回可用地址`);
  const { protocol, href } = parsed;
  if (protocol === "https:" || (protocol === "http:" && isOnThisDevice(parsed))) return href;
  throw new Error(`${provider}返回了不安全的跳转地址`);
}
