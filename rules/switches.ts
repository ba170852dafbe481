/** Four writes that the platform can switch off. The app asks before it sends them, the server refuses all the same. */
export const switches = {
  registrationEnabled: { code: "REGISTRATION_DISABLED", message: "注册功能当前已暂停" },
  taskPublishingEnabled: { code: "TASK_PUBLISHING_DISABLED", message: "任务发布功能当前已暂停" },
  withdrawalsEnabled: { code: "WITHDRAWALS_DISABLED", message: "提现申请当前已暂停" },
  supportEnabled: { code: "SUPPORT_DISABLED", message: "客服工单功能当前已暂停" },
} as const;

export type Switch = keyof typeof switches;
