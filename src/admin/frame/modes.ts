/** What the context bar says about each part of the console */
export const modes = {
  overview: ["总览工作台", "真实队列与系统接入状态"],
  users: ["用户与认证", "用户检索、身份与违规处置"],
  tasks: ["任务与审核", "任务上架审核与批量处理"],
  appeals: ["报名与申诉", "报名争议与申诉复核"],
  finance: ["资金与提现", "提现申请与资金风险复核"],
  products: ["商品套餐", "套餐版本、价格与上下架"],
  benefits: ["会员权益", "收益比例、服务费与推广权益"],
  inventory: ["推广库存", "库存策略与发放管理"],
  content: ["内容与公告", "公告、规则与内容运营"],
  compliance: ["举报与违规", "举报工单、用户与任务违规"],
  support: ["消息与客服", "站内消息与客服工作台"],
  system: ["运行状态", "服务、数据库与后台作业实时状态"],
  configuration: ["系统配置", "平台展示字段与业务开关版本管理"],
  audit: ["操作审计", "配置版本与管理员操作记录"],
} satisfies Record<string, [title: string, subtitle: string]>;

export type Mode = keyof typeof modes;

/** The sidebar's groups. A button is called as its page's title unless it has a label of its own. */
export const sidebarGroups: Record<string, [Mode, icon: string, label?: string][]> = {
  工作台: [["overview", "◫"]],
  业务管理: [
    ["users", "人"],
    ["tasks", "任"],
    ["appeals", "申", "报名 / 申诉"],
    ["finance", "资"],
  ],
  商业配置: [
    ["products", "商"],
    ["benefits", "会"],
    ["inventory", "推"],
  ],
  平台治理: [
    ["content", "文"],
    ["compliance", "盾"],
    ["support", "讯", "消息 / 客服"],
    ["system", "态"],
    ["configuration", "配"],
    ["audit", "审"],
  ],
};
