import { yuanText } from "../../rules/money";
import type { Payment } from "./payments";

const CHOICE = `<a class="main" href="?result=paid">支付成功</a><a href="?result=closed">取消支付</a>`;
// Closes the window that the app has opened for the payment; where the app itself came here, the link leads back.
const WAY_BACK = `<a class="main" href="/" onclick="window.close()">返回榕帆集</a>`;

/** What the payer sees on the way back from the provider. */
export function paymentPage({ status, amountCents }: Payment): string {
  const amount = `¥${yuanText(amountCents)}`;
  if (status === "paid") return page("支付成功", `${amount} 已存入悬赏钱包`, WAY_BACK);
  if (status === "created" || status === "pending") {
    return page(`支付 ${amount}`, "测试环境未接入支付机构，请选择这笔支付的结果", CHOICE);
  }
  return page(status === "failed" ? "支付失败" : "支付已取消", "没有扣款，可返回应用重新发起", WAY_BACK);
}

/** Takes only texts of this file and figures: nothing here is escaped. */
function page(title: string, text: string, links: string): string {
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>
body { display: grid; place-content: center; gap: 12px; min-height: 90vh; margin: 0 24px; background: #f7f5f2; color: #211b18; font: 15px/1.5 system-ui, sans-serif; text-align: center }
h1 { margin: 0; font-size: 28px }
p { margin: 0 0 12px; color: #6f655e }
a { padding: 12px 32px; border-radius: 12px; background: #fff; color: inherit; text-decoration: none }
.main { background: #c4411d; color: #fff; font-weight: 600 }
</style>
<h1>${title}</h1>
<p>${text}</p>
${links}
</html>
`;
}
