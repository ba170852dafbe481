import { yuanText } from "../../rules/money";
import type { payments, users } from "../database/schema";
import { outsidePage, WAY_BACK } from "../outside/page";

const CHOICE = `<a class="main" href="?result=paid">支付成功</a><a href="?result=closed">取消支付</a>`;

/** What the payer sees on the way back from the provider. */
export function paymentPage(
  { status, amountCents, orderId }: typeof payments.$inferSelect,
  payer: Pick<typeof users.$inferSelect, "status" | "publicId">,
): string {
  const amount = `¥${yuanText(amountCents)}`;
  if (payer.status === "deleted" && (status === "paid" || status === "refunded")) {
    return outsidePage(
      "账号已注销",
      `${amount} 已支付，但账号已注销，无法使用。请重新注册后联系客服退款，并提供原用户号 ${payer.publicId}`,
      WAY_BACK,
    );
  }
  if (status === "paid") {
    return outsidePage(
      "支付成功",
      `${amount} ${orderId ? "已支付，所购权益已生效" : "已存入悬赏钱包"}`,
      WAY_BACK,
    );
  }
  if (status === "refunded") return outsidePage("订单已失效", `${amount} 已存入悬赏钱包`, WAY_BACK);
  if (status === "created" || status === "pending") {
    return outsidePage(`支付 ${amount}`, "测试环境未接入支付机构，请选择这笔支付的结果", CHOICE);
  }
  const title = status === "failed" ? "支付失败" : "支付已取消";
  return outsidePage(title, "没有扣款，可返回应用重新发起", WAY_BACK);
}
