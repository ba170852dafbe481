/**
 * All that an SMS can tell, besides codes: carriers let only 35 letters of news into an approved text, and refuse what
 * sounds like paid clicks (任务, 红包, 裂变). So it says what has happened, and the app has the rest. Nothing here comes
 * from users, who could send links under the platform's name.
 */
export const smsNews = [
  // Of type "security"
  "账号在新设备上登录",
  "登录密码已更改",
  "登录密码已更改，注销申请已撤销",
  "账号有了新的收款账户",
  "账号有了新的第三方账户",
  "账号安全短信已关闭",
  "已申请注销账号，冷静期内可撤销",
  "注销申请已自动撤销",
  "注销暂缓执行，请处理未了结的事项",
  "账号收到平台警告",
  "账号已被暂停使用，余额保留，已提交的报名照常结算",
  "账号已被封禁，余额保留，已提交的报名照常结算",
  "账号已恢复正常，如有被驳回的报名或申诉请尽快处理",
  "信誉分已调整",
  // Of all other types
  "提现已到账",
  "提现已退回",
  "有奖励待领取，逾期失效",
  "提交未通过审核，请按时修改或申诉",
  "收到订单申诉",
  "订单申诉有新的答辩",
  "订单申诉由平台处理",
  "订单申诉已结束",
  "申诉成立，订单重新审核",
  "申诉成立，请按时重新审核订单",
  "发布的内容已被下架，请按时申诉",
  "整改未通过，请按时处理",
  "验证码短信用量异常，请尽快检查",
] as const;

export type SmsNews = (typeof smsNews)[number] | ReturnType<typeof newPhoneNews>;

/** For the old number, too: support finds the account by its user number, and by the old number no longer. */
export const newPhoneNews = (publicId: string, phone: string) =>
  `账号${publicId}的登录手机号已换成尾号${phone.slice(-4)}的号码` as const;
