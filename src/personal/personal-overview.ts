/*
 * Draws the first personal page, with its summary and three groups of rows, and defines the
 * dialogs for nickname and avatar. The page waits for the profile alone; inviter and payout rows
 * come from other remotes and show -- until those are read. Rows are built by entry, whose action
 * name must match a key of the controls in personal-screen.ts, or a press does nothing. The
 * dialogs' buttons carry data-personal-dialog names instead, which are handled separately.
 */
import { LONGEST_NICKNAME, NO_WECHAT_PAYOUTS, SHORTEST_NICKNAME } from "../../contract/choices";
import { paysToWechat, profile } from "../client/account";
import { invite } from "../client/invitation";
import { bindings } from "../client/payout-bindings";
import { session } from "../client/session";
import { icon } from "../common/dom";
import { html, type Markup, type MarkupValue } from "../common/markup";
import { dateTimeText } from "../common/time-text";
import { type Dialog, dialogButtons } from "../shell/dialog";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { avatarOf, shownPublicId } from "../tasks/publishers";
import { payoutAccount } from "./payout-accounts";
import { ownPhone } from "./personal-forms";

/**
 * An empty name in the profile is passed over as well. The session's name stands in for it, and
 * without a session the result is an empty string.
 */
const nickname = () => profile.value?.displayName || (session()?.user.displayName ?? "");

export const personalOverview = () => whenRead(profile, summary);

/**
 * Profile and session are both read as possibly absent, which is why the fields below have
 * fallbacks.
 */
function summary(): Markup {
  const person = profile.value;
  const user = session()?.user;
  const verified = person?.realNameStatus === "verified";
  const publicId = shownPublicId({ publicId: person?.publicId ?? "" });
  // Keeps the first ten characters, the length of a date with a four-digit year, and drops the
  // time.
  const registeredOn = dateTimeText(person?.createdAt).slice(0, 10);
  const avatar = avatarOf({ id: user?.id ?? "", avatarUrl: person?.avatarUrl ?? "" });
  return html`<header class="summary middle">
    <button type="button" class="avatar large" data-personal-action="avatar" aria-label="更换头像"><img src="${avatar}" alt="当前头像" /><i class="member">更换</i></button>
    <div>${[
      html`<p class="tags"><small>榕帆集账户</small><i class="pill ${verified ? "ok" : "reviewing"}">${verified ? "已实名" : "未实名"}</i></p>`,
      html`<h2>${nickname()}</h2>`,
      html`<small>${dotted(`ID：${publicId}`, `注册于 ${registeredOn}`)}</small>`,
    ]}</div>
  </header>
  <section class="card rows">${standing(verified)}</section>
  ${group("基础资料", "完善资料，更容易建立任务信任", "榕帆集资料卡", [
    entry("nickname", "昵称", null, html`<b>${nickname()}</b>`),
    entry("phone", "登录手机", null, html`<b>${ownPhone()}</b>`),
    html`<p class="row"><span>用户ID</span><b>${publicId}</b></p>`,
    html`<p class="row"><span>注册时间</span><b>${registeredOn}</b></p>`,
  ])}
  ${group("关系与安全", "邀请关系绑定后不可自行变更", "安全保护", [
    entry(
      "inviter",
      "我的邀请人",
      "查看推广关系与奖励归属",
      html`<b>${invite.value ? invite.value.invitation.inviterId || "官方" : "--"}</b>`,
    ),
    html`<button type="button" class="row" data-phase6-security-open><span>密码与登录设备<small>修改密码、查看和撤销登录会话</small></span><b>安全管理</b>${icon("next", "small")}</button>`,
  ])}
  ${group("收款与授权", "提现账户须与实名认证信息一致", "资金安全", [
    payoutEntry("wechat", "微信账户"),
    payoutEntry("alipay", "支付宝账户"),
    entry(
      "payee",
      "实名收款人",
      person?.realNameReason ? `认证未通过：${person.realNameReason}` : "账户资金收款身份",
      html`<b>${person?.realNameMasked || "未实名"}</b>`,
    ),
  ])}
  <p class="fine">账号资料、绑定关系与提现账户均以服务端实名信息为准；敏感信息仅作脱敏展示。</p>`;
}

/**
 * Both cases show the same facts. Until the user is verified the row is a button that leads to the
 * identity form; afterwards there is nothing to complete, so it is a plain row.
 */
function standing(verified: boolean): Markup {
  const facts = html`<i class="glyph">${icon("shield")}</i>${[
    html`<span><b>${verified ? "账户资料已核验" : "账户资料待完善"}</b><small>重要资料变更需要安全验证</small></span>`,
    html`<b>${verified ? "安全" : "待认证"}</b>`,
  ]}`;
  if (verified) return html`<p class="row">${facts}</p>`;
  return html`<button type="button" class="row" data-personal-action="complete-profile">${facts}${icon("next", "small")}</button>`;
}

/**
 * Keeps the rows in the order given. They may be buttons or plain paragraphs.
 */
function group(title: string, purpose: string, tag: string, rows: Markup[]): Markup {
  return html`<section class="card rows">
    <header class="head"><div><h3>${title}</h3><small>${purpose}</small></div><i class="tag">${tag}</i></header>
    ${rows}
  </section>`;
}

/**
 * With null as the note, the small second line is left out altogether.
 */
function entry(action: string, name: string, note: MarkupValue, value: Markup): Markup {
  return html`<button type="button" class="row" data-personal-action="${action}"><span>${name}${note && html`<small>${note}</small>`}</span>${value}${icon("next", "small")}</button>`;
}

/**
 * The type serves as the action name too, so a press on the WeChat row runs the control called
 * wechat.
 */
function payoutEntry(type: "wechat" | "alipay", name: string): Markup {
  // Before the accounts are read, 未绑定 would claim something not yet known.
  if (!bindings.isRead) return entry(type, name, null, html`<b>--</b>`);
  const account = payoutAccount(type);
  // Where WeChat cannot be paid to, the note says so, and the account's name joins it just when
  // the account is verified.
  const isBound = account.status === "verified";
  // Whoever has just bound a WeChat is asked to look whether it is his.
  const note =
    type === "wechat" && !paysToWechat() ? dotted(isBound && account.name, NO_WECHAT_PAYOUTS) : account.name;
  // A reason for refusal takes the place of the note. A rejected account and a missing one end in
  // the same 未绑定, so this reason is what tells them apart.
  return entry(
    type,
    name,
    account.reason ? `核验未通过：${account.reason}` : note,
    account.status === "verified"
      ? html`<i class="pill ok">已绑定</i>`
      : account.status === "pending"
        ? html`<i class="pill reviewing">待核验</i>`
        : html`<b>未绑定</b>`,
  );
}

/**
 * Its save button is served by saveNickname, which finds the field by its id and closes this frame
 * after a successful write.
 */
export const nicknameDialog: Dialog = {
  frame: "personalDialog",
  title: "修改昵称",
  // A function, so that the field starts with the nickname known when the dialog is drawn, not
  // when the module was loaded.
  draw: () => html`<p>昵称为${SHORTEST_NICKNAME}—${LONGEST_NICKNAME}个字符，不得含有联系方式、违规内容或冒充平台身份。</p>
  <label class="field">新昵称<input id="personalNicknameInput" maxlength="${LONGEST_NICKNAME}" value="${nickname()}" /></label>
  ${dialogButtons(html`<button type="button" class="btn primary" data-personal-dialog="save-nickname">保存昵称</button>`, "取消", "personal")}`,
};

const rules = [
  "禁止使用未经授权的平台或第三方品牌Logo。",
  "禁止展示手机号、微信号、群号、二维码等联系方式。",
  "禁止使用涉黄、过度裸露、违法违规或令人不适的图片。",
  "禁止使用“官方”“客服”“管理员”等容易造成身份误认的头像。",
  "头像修改次数、审核策略及违规处理标准由后台配置。",
];

export const avatarRules: Dialog = {
  frame: "personalDialog",
  title: "头像使用规范",
  // The rules come before the file picker: the button here opens it, and the picked file then goes
  // to saveAvatar.
  draw: () => html`<ol class="steps">${rules.map((rule) => html`<li>${rule}</li>`)}</ol>
  ${dialogButtons(html`<button type="button" class="btn primary" data-personal-dialog="choose-avatar">我已了解，选择头像</button>`, "取消", "personal")}`,
};
