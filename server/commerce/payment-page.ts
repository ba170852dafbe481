/*
 * Builds the words of the page a payer returns to, and the line naming the account that benefits.
 * The payment's stored status picks the text; the payer's own status matters only where money has
 * come in for a deleted account.
 */
import { html } from "../../rules/markup";
import { maskAccount } from "../../rules/masks";
import { yuanText } from "../../rules/money";
import type { payments, users } from "../database/schema";
import type { PageWords } from "../outside/page";

type Payment = typeof payments.$inferSelect;
type Payer = Pick<typeof users.$inferSelect, "status" | "publicId" | "phone">;

/**
 * Both links hold only a query, so they lead back to the page's own address with the chosen
 * result.
 */
const CHOICE = html`<a class="main" href="?result=paid">支付成功</a><a href="?result=closed">取消支付</a>`;

/** Whom the money is for. Somebody may have been sent the link, and must not take the account for his own. */
export function beneficiary({ type }: Pick<Payment, "type">, { publicId, phone }: Omit<Payer, "status">) {
  const purpose = type === "wallet_topup" ? "充值到" : "购买的权益属于";
  return `${purpose}榕帆集账号 ${publicId}（${maskAccount(phone ?? "")}）`;
}

/** What the payer sees on the way back from the provider. */
export function paymentPage(payment: Payment, payer: Payer): PageWords {
  const { status, amountCents, orderId, provider } = payment;
  const amount = `¥${yuanText(amountCents)}`;
  // Tested before the ordinary paid and refunded texts, which would otherwise promise a deleted
  // account its benefits or balance.
  if (payer.status === "deleted" && (status === "paid" || status === "refunded")) {
    return [
      "账号已注销",
      `${amount} 已支付，但账号已注销，无法使用。请重新注册后联系客服退款，并提供原用户号 ${payer.publicId}`,
    ];
  }
  const whose = beneficiary(payment, payer);
  if (status === "paid") {
    return ["支付成功", html`${amount} ${orderId ? "已支付，所购权益已生效" : "已存入悬赏钱包"}<br>${whose}`];
  }
  if (status === "refunded") return ["订单已失效", `${amount} 已存入悬赏钱包`];
  if (status === "created" || status === "pending") {
    if (provider !== "stand-in")
      return [`支付 ${amount}`, "尚未收到付款。如已付款，请勿重复支付，到账后会通知你"];
    return [
      `支付 ${amount}`,
      html`${whose}<br>如果这不是你的账号，请不要支付。<br>测试环境未接入支付机构，请选择这笔支付的结果`,
      CHOICE,
    ];
  }
  return [status === "failed" ? "支付失败" : "支付已取消", "没有扣款，可返回应用重新发起"];
}
