/*
 * Builds the instruction lists that tasks show to workers, one template per task category, filled
 * with a project name and its address. Small helpers made from step fix the type and decide which
 * of the two free fields, asset or proof, an argument lands in. The assets are still drafts:
 * drawing names or plain addresses that have to be turned into pictures before a task is created.
 */
import type { TaskCategory } from "../../../contract/common";
import type { StepDetail } from "../../../contract/tasks";

/** A step whose `asset` still names a drawing, or the address that a QR picture holds. */
export type DraftStep = StepDetail;

/**
 * Takes the type first, so that each helper below is this function with one type filled in. Asset
 * and proof fall back to empty text.
 */
export const step =
  (type: StepDetail["type"]) =>
  (instruction: string, asset = "", proof = ""): DraftStep => ({ type, instruction, proof, asset });

const open = step("url");
const scan = step("qr");
const example = step("image");
const read = step("text");
const screenshot = step("screenshot");
/**
 * Has no asset: the text to copy goes into proof, so the empty second argument must stay in place.
 * The two helpers below do the same with their hints.
 */
const copy = (instruction: string, datum: string) => step("copy")(instruction, "", datum);
const tell = (instruction: string, hint: string) => step("info")(instruction, "", hint);
const phone = (instruction: string) => step("phone")(instruction, "", "请输入11位手机号");

/** What workers do, by the kind of task. */
export const stepsOf: Record<TaskCategory, (project: string, site: string) => DraftStep[]> = {
  下载体验: (project, site) => [
    open(`打开${project}下载页，按提示安装`, site),
    example("点击红框处安装，首次打开请允许必要权限", "guide-install"),
    screenshot("注册新账号，上传注册成功的页面截图", "proof-done"),
    read("浏览各个页面3分钟以上"),
    screenshot("上传“我的”页面截图，须能看到用户ID", "proof-profile"),
    tell("填写您的用户ID", "与截图中的ID一致"),
  ],
  // The address sits in a qr step and there is no url step, so a task made from this template
  // finds no address for its taskUrl. The same holds for 游戏试玩.
  认证绑卡: (project, site) => [
    scan(`扫码进入${project}，使用本人身份完成认证`, site, "手机浏览器或相机扫码"),
    read("按页面提示完成认证。全程无需付款，请勿向任何人提供验证码"),
    phone("填写认证时使用的手机号"),
    screenshot("上传认证成功页面截图，请遮住卡号和身份证号", "proof-done"),
  ],
  电商相关: (project, site) => [
    open(`打开${project}`, site),
    copy("复制口令，在搜索框中粘贴并搜索", `${project}今日精选`),
    example("浏览搜到的商品1分钟，再点击收藏", "guide-goods"),
    screenshot("上传收藏成功的商品页截图", "guide-goods"),
  ],
  游戏试玩: (project, site) => [
    scan(`扫码下载${project}`, site, "手机相机扫码"),
    read("创建新角色，按新手引导玩到指定进度"),
    screenshot("上传通关画面截图，须能看到玩家编号", "proof-level"),
    tell("填写玩家编号", "8位数字"),
  ],
  简单帮忙: (project, site) => [
    open(`打开${project}活动页`, site),
    read("按页面提示如实填写，每人参与一次"),
    screenshot("上传提交成功页面截图", "proof-done"),
  ],
  网页注册: (project, site) => [
    open(`在浏览器中打开${project}`, site),
    example("填写资料，点击红框处完成注册", "guide-register"),
    phone("填写注册手机号"),
    screenshot("上传注册后的个人主页截图", "proof-profile"),
  ],
  后续回收: (project, site) => [
    open(`打开${project}预约页`, site),
    read("选择物品和上门时间。工作人员当面核对后付款，不收取任何费用"),
    copy("下单时填写活动码", "RONGFAN26"),
    tell("回收完成后，填写订单号", "在订单详情中查看"),
    screenshot("上传订单已完成的截图", "proof-done"),
  ],
  其他: (project, site) => [
    open(`打开${project}说明页，了解完整要求`, site),
    read("按说明完成，内容须为本人原创或实地所见"),
    screenshot("上传完成后的页面截图", "proof-done"),
    tell("用一句话写下您的感受或建议", "10个字以上"),
  ],
};
