/*
 * Walks through the app's screens as a visitor, a new member and the sample worker, and has every
 * screen on the way checked by walkThrough. An entry of a walk begins with a text of the screen to
 * be reached, followed by the presses and functions that lead there. Entries build on each other,
 * so moving or dropping one changes where the next begins.
 */
import type { Page } from "@playwright/test";
import { phones } from "../server/starting-data/sample";
import { goBack as back, test } from "./helpers/journey";
import { keepSession, personAt } from "./helpers/people";
import { choosePicture } from "./helpers/pictures";
import { type Walk, walkThrough } from "./helpers/usable";

const visitor: Walk = [
  ["登录即代表你已阅读并同意"],
  ["榕帆集用户协议", "《用户协议》"],
  ["我已阅读并同意", back, "注册"],
];

const newcomer: Walk = [
  ["暂无相关任务", "我的", /^我的报名/],
  ["暂时没有相关记录", back, /^收益余额/],
  ["暂无任务会话", back, /^消息中心/],
  ["还没有收藏任务", back, /^我的收藏/],
  ["做任务只需三步", back, "任务大厅", /浏览商品领任务/],
  ["报名前看完全部要求", "新手须知"],
  ["特殊任务提示", back, "开始任务", /^立即报名/],
];

const hall: Walk = [
  ["推荐任务"],
  ["查看全文", /^查看系统公告/],
  ["公告详情", /^查看全文/],
  ["待处理中心", back, back, "待处理"],
  ["屏蔽已做", back, "任务大厅"],
  ["认证绑卡", "类型"],
  ["请先报名", /给菜谱提意见/, "开始任务"],
  ["取消收藏", "更多操作"],
  ["举报原因", "举报任务"],
  ["接单前确认", back, "更多操作", "接单规则"],
  ["平台服务范围", back, "更多操作", "免责声明"],
  ["屏蔽后该任务将不再出现", back, "更多操作", "屏蔽任务"],
  ["橘子汽水的店铺", back, "进入发布者店铺"],
];

const signUps: Walk = [
  ["任务进行中", "我的", /^我的报名/],
  ["确定取消报名吗", "取消报名"],
  ["审核剩余", back, /^审核中/],
  ["奖励已结算", /^已完成/],
  ["整体评分", "评价"],
  ["申诉处理中", back, /^未通过/],
  ["悬赏主驳回理由", "查看原因"],
  ["补充证据截图", back, "发起申诉"],
  ["浏览任务记录", back, "浏览记录"],
  ["用户主动取消", "取消报名记录"],
  ["点击选择图片", back, /^进行中/, "继续任务", "开始任务"],
  ["第5步图片", /^放大查看第5步/],
  ["提交提示", back, completeProof, /^提交任务/],
];

const account: Walk = [
  ["常用服务", "我的"],
  ["基础资料", "个人信息"],
  ["头像使用规范", "更换头像"],
  ["保存昵称", back, /^昵称/],
  ["确认更换手机号", back, /^登录手机/],
  [/邀请人/, back, /^我的邀请人/],
  [/微信/, back, /^微信账户/],
  [/支付宝/, back, /^支付宝账户/],
  [/实名/, back, /^实名收款人/],
  ["收益明细", back, back, /^收益余额/],
  ["预计到账", /^提现$/],
  ["账单流水", back, back, /^悬赏余额/],
  ["悬赏钱包充值说明", "充值"],
  ["悬赏钱包提现说明", back, /^提现$/],
  ["划转说明", back, "划转"],
];

const people: Walk = [
  ["我的在线任务", "我的", "我的店铺"],
  ["稍后继续处理", back, /^我的收藏/],
  ["旧手机上门回收", back, /^消息中心/],
  ["站内任务沟通会话", /旧手机上门回收/],
  ["举报类型", "举报"],
  ["榕帆集社区", back, back, back, "发现"],
  ["文章相关任务", "阅读全文"],
  ["发表评论", back, /^评论/],
];

// `as const` keeps the third element a literal type, without which it could not index the table of
// accounts below.
for (const [title, walk, who] of [
  ["the gate", visitor, "visitor"],
  ["an account without anything", newcomer, "newcomer"],
  ["the hall and a task", hall, "worker"],
  ["sign-ups and their proofs", signUps, "worker"],
  ["the account and its wallets", account, "worker"],
  ["other people", people, "worker"],
] as const) {
  test(`everybody can use every screen of ${title}`, async ({ page, newMember, baseURL }) => {
    // Functions rather than values, so that only the account this walk needs is made or signed in.
    const person = {
      visitor: () => null,
      newcomer: () => newMember(),
      worker: () => personAt(`${baseURL}`, phones.worker),
    };
    const session = (await person[who]())?.session;
    // Has to come before the page is opened. A visitor has no session and so starts at the gate.
    if (session) await keepSession(page, session);
    await page.goto("/");
    await walkThrough(page, walk);
  });
}

/**
 * Fills in what the task asks for, the text and the picture of step 5, so that the walk can go on
 * to 提交任务. Being a function declaration it is hoisted, and the walk above can name it.
 */
async function completeProof(page: Page) {
  await page.getByLabel(/需要填写的信息$/).fill("83026417");
  await choosePicture(page, 5);
}
