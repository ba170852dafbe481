/** What an administrator has decided. The audit's codes end with it: "withdrawal-mark_paid". */
export const decisionTexts: Partial<Record<string, string>> = {
  approve: "审核通过",
  reject: "驳回",
  resolved: "判定成立",
  rejected: "判定不成立",
  mark_paid: "标记为已打款",
  "take-down": "违规下架",
};
