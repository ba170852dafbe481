import type { notices } from "../database/schema";

/** What every new account finds among its official messages. */
export const officialMessages: Pick<typeof notices.$inferInsert, "channel" | "type" | "title" | "body">[] = [
  {
    channel: "official",
    type: "system",
    title: "欢迎来到榕帆集",
    body: "完成实名认证并绑定支付宝后即可提现。赏金只通过平台钱包结算，请勿私下交易，也不要向任何人提供验证码。",
  },
];
