/*
 * Holds the wording and the current status line for each type of step in a task. The table is
 * keyed by the contract's own step types, so the compiler rejects a missing or an unknown type.
 * Most entries are fixed text. The `state` functions work from the step passed in, so a card's
 * status follows its content without anything being stored.
 */
import type { StepDetail } from "../../contract/tasks";

interface StepType {
  label: string;
  description: string;
  help: string;
  /** Placeholder of the instruction */
  example: string;
  /** What its picture is called, if it has one */
  picture?: string;
  /** The field for `proof`, if it has one */
  extra?: { label: string; example: string };
  /** On its card: while it has no instruction, and under it */
  prompt: string;
  /**
   * `stepCard` splits the result at " · " and hands the pieces to `dotted`, so that exact
   * separator, spaces included, must be kept between two facts.
   */
  state: (step: StepDetail) => string;
}

export const stepTypes: Record<StepDetail["type"], StepType> = {
  url: {
    label: "输入网址",
    description: "填写网页地址，引导会员打开页面",
    help: "适合需要点击链接访问网页的操作。填写要做什么，并提供实际网址。",
    example: "例如：打开页面后点击注册，按提示完成操作",
    prompt: "点击填写步骤说明和网址",
    state: ({ asset }) => (asset ? "网址已填写" : "待填写网址"),
  },
  qr: {
    label: "传二维码",
    description: "上传二维码，报名后才展示原图",
    help: "适合需要扫码完成的操作。二维码报名成功后才展示原图。",
    example: "详细说明扫码后的操作和注意事项",
    picture: "二维码图",
    extra: { label: "推荐扫码方式", example: "例如：微信、支付宝或浏览器" },
    prompt: "点击填写扫码说明并上传二维码",
    // With an asset this gives two pieces on the card, "二维码已上传" and "报名后展示"; without one it gives
    // a single piece.
    state: ({ asset }) => (asset ? "二维码已上传 · 报名后展示" : "待上传二维码"),
  },
  image: {
    label: "图文说明",
    description: "用图片和文字教会员如何操作",
    help: "用图片配合文字教会员怎么操作；此类型只做说明，不收集结果。",
    example: "说明图片所示位置、操作方法和注意事项",
    picture: "图片说明",
    prompt: "点击填写图文说明",
    state: ({ asset }) => (asset ? "说明图片已上传 · 不收集结果" : "待上传说明图片"),
  },
  text: {
    label: "文字说明",
    description: "只展示一段文字步骤说明",
    help: "适合纯文字说明，可用于介绍任务情况、规则或补充备注。",
    example: "输入会员需要阅读的文字内容",
    prompt: "点击填写文字说明",
    state: () => "仅展示文字说明",
  },
  copy: {
    label: "复制数据",
    description: "展示数据并提供一键复制按钮",
    help: "适合邀请码、口令、钱包地址等需要会员一键复制的数据。",
    example: "例如：复制下方邀请码并粘贴到活动页面",
    extra: { label: "填写数据", example: "输入需要会员复制的完整数据" },
    prompt: "点击填写说明和复制数据",
    // What gets copied is kept in `proof`, so this type asks for that field and not for an asset.
    state: ({ proof }) => (proof ? "任务详情支持一键复制" : "待填写复制数据"),
  },
  screenshot: {
    label: "收集截图",
    description: "要求会员上传完成结果截图",
    help: "用于收集会员完成任务后的截图。必须上传一张验证图示例，说明截图要求。",
    example: "说明要截哪个页面、必须显示哪些信息",
    picture: "验证图示例",
    prompt: "点击填写截图收集要求",
    state: ({ asset }) => (asset ? "用户需上传截图 · 已有演示例图" : "用户需上传截图"),
  },
  info: {
    label: "收集信息",
    description: "显示文字输入框，收集用户ID等信息",
    help: "用于收集用户ID、用户名、订单号等文字信息；不要收集密码、验证码等敏感信息。",
    example: "例如：填写本次注册成功后的用户ID",
    extra: { label: "输入框提示", example: "例如：请输入用户ID" },
    prompt: "点击填写信息收集要求",
    state: ({ proof }) => (proof ? `输入提示：${proof}` : "用户需填写文字信息"),
  },
  phone: {
    label: "收集手机号",
    description: "收集11位手机号，提交后自动脱敏",
    help: "用于收集11位手机号。提交后由平台自动隐藏中间四位，审核与导出均只显示脱敏号码。",
    example: "例如：填写本次任务使用的联系手机号",
    extra: { label: "输入框提示", example: "请输入11位手机号" },
    prompt: "点击填写手机号收集要求",
    state: () => "用户需填写手机号 · 审核与导出均脱敏",
  },
};

/**
 * Looks at the table's own keys only, so an inherited name such as "toString" is refused. A
 * missing value becomes the text "undefined", which is no key either.
 */
export const isStepType = (name: unknown): name is StepDetail["type"] =>
  Object.keys(stepTypes).includes(String(name));
