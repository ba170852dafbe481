/*
 * Draws the forms for phone, WeChat, Alipay and identity, and holds the captcha and the SMS proof
 * that the phone form needs. The account views pass through whenRead and take their contents from
 * the profile and bindings remotes; the phone form is drawn without waiting. The ids of the fields
 * and the action names on the buttons are the link to the handlers, which read the fields by id,
 * so both sides must change together. Small helpers at the end give rows, refusals and notes one
 * shape, and the inviter's view borrows explanation.
 */
import { NO_WECHAT_PAYOUTS } from "../../contract/choices";
import { COOLING_OFF_DAYS } from "../../rules/deadlines";
import { maskAccount } from "../../rules/masks";
import { paysToWechat, profile } from "../client/account";
import { api } from "../client/api";
import { bindings } from "../client/payout-bindings";
import { remote } from "../client/remote";
import { session } from "../client/session";
import { smsProof } from "../client/sms-proof";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { isSmsCountingDown, smsButtonText } from "../demonstration/sms-countdown";
import { together, whenRead } from "../shell/lists";
import { payoutAccount } from "./payout-accounts";

/** The picture to copy characters from. Each SMS needs a new one. */
export const captcha = remote(() => api("POST /auth/captcha", { body: { purpose: "change_phone" } }), null);

/**
 * One proof shared by two presses: sendCode sends the SMS through it, and changePhone later uses
 * it and then forgets it.
 */
export const newPhoneProof = smsProof("change_phone");

/**
 * The profile's masked number comes first. Until it is there, or if it is empty, the number from
 * the session is masked here; without a session an empty string is masked.
 */
export const ownPhone = () => profile.value?.phoneMasked || maskAccount(session()?.user.phone ?? "");

/**
 * Can be drawn before the captcha has come: the picture then has no source. The offer to try again
 * appears just when there is a problem and no picture, so an older picture is not covered by it.
 */
export function phoneView(): Markup {
  return html`<section class="card">
    <header class="head"><h2>验证并更换手机号</h2></header>
    ${fact("当前手机号", ownPhone())}
    <label class="field">新手机号<input id="personalPhoneInput" type="tel" inputmode="numeric" autocomplete="tel" maxlength="11" placeholder="请输入新的11位手机号" /></label>
    <div class="field">
      <label for="personalPhoneCaptchaCode">图形验证码</label>
      <div class="control">
        <input id="personalPhoneCaptchaCode" autocomplete="off" autocapitalize="characters" maxlength="8" placeholder="请输入图中字符" />
        <button type="button" id="personalPhoneCaptchaRefresh" data-personal-action="refresh-captcha" aria-label="刷新图形验证码">${[
          html`<img id="personalPhoneCaptcha" alt="图形验证码" ${captcha.value && html`src="${captcha.value.imageDataUrl}"`} />`,
          !captcha.value && captcha.problem && html`<span>加载失败，点击重试</span>`,
        ]}</button>
      </div>
    </div>
    <div class="field">
      <label for="personalPhoneCode">短信验证码</label>
      <div class="control">
        <input id="personalPhoneCode" inputmode="numeric" autocomplete="one-time-code" maxlength="8" placeholder="请输入短信验证码" />
        <button type="button" class="link" id="personalSendCode" data-personal-action="send-code"
  ${__DEMONSTRATION__ && isSmsCountingDown() && "disabled"}>${__DEMONSTRATION__ ? smsButtonText() : "获取验证码"}</button>
      </div>
    </div>
  </section>
  <button type="button" class="btn primary wide" data-personal-action="save-phone">确认更换手机号</button>
  ${explanation("安全说明", "更换手机号需要完成图形验证码和短信验证，最终结果以服务端校验为准。")}
  <p class="fine">新手机号已注册过的，须先登录那个账号并申请注销，${COOLING_OFF_DAYS}天后才能更换。</p>`;
}

/** Its first payout tells whose a WeChat account is. Where none can go there, any payout of its user does. */
const nameCheck = () =>
  paysToWechat()
    ? {
        done: "已通过微信支付校验",
        waiting: "待首笔微信提现校验",
        howChecked:
          "将在微信提现时由微信支付使用平台实名姓名进行一致性校验。实际到账还需商户“商家转账”通道已开通。",
      }
    : {
        done: "已确认",
        waiting: "提现到账后确认",
        howChecked: `以你的提现到账为准。${NO_WECHAT_PAYOUTS}。`,
      };

export const wechatView = () => whenRead(bindings, wechatAccount);

/**
 * Nickname, identity and payout rows belong to a verified account. In the other states the user
 * sees the binding state, the reason if one was given, and the button to authorise.
 */
function wechatAccount(): Markup {
  const account = payoutAccount("wechat");
  const isBound = account.status === "verified";
  // An account without a status is looked up as rejected, so somebody who never bound one reads
  // 未绑定 as well.
  const states = { verified: "已绑定", pending: "待授权", rejected: "未绑定" };
  const { done, waiting, howChecked } = nameCheck();
  // Holds the two decided results. Any other value, or none, falls back to the waiting text:
  // pending gives 待首笔微信提现校验 where WeChat is paid to, and 提现到账后确认 elsewhere.
  const nameStates: Record<string, string> = { verified: done, rejected: "与平台实名不一致" };
  return html`${refusal("账户核验未通过", account.reason)}<section class="card rows">
    <header class="head"><h2>微信账户</h2></header>
    ${account.avatarUrl && html`<p class="row"><span>微信授权头像</span><i class="avatar"><img src="${account.avatarUrl}" alt="微信头像" referrerpolicy="no-referrer" /></i></p>`}
    ${fact("绑定状态", states[account.status ?? "rejected"])}
    ${
      isBound && [
        fact("微信昵称", account.nickname || "微信授权账户"),
        fact("微信实名", nameStates[account.externalRealNameStatus ?? ""] ?? waiting),
        paysToWechat() && fact("微信提现", account.payoutEligible ? "已具备申请条件" : "需先完成平台实名"),
      ]
    }
  </section>
  ${!__DEMONSTRATION__ && isBound && paysToWechat() && html`<p class="fine">换成其他微信后，处理中的微信提现可能退回，微信实名须重新校验</p>`}
  <button type="button" class="btn primary wide" data-personal-action="start-wechat-oauth">${
    !isBound ? "微信授权绑定" : account.nickname ? "重新授权微信" : "授权获取头像和昵称"
  }</button>
  ${explanation("绑定说明", `公众号授权会获取本人微信账号、昵称和头像；微信实名不由公众号返回，${howChecked}`)}`;
}

/**
 * The Alipay view shows the payee's name from the profile beside the account from the bindings, so
 * it depends on both.
 */
const payee = together(profile, bindings);

export const alipayView = () => whenRead(payee, alipayAccount);

function alipayAccount(): Markup {
  // The name has its fallbacks already: nickname, then masked account, then 未绑定.
  const { status, name, reason } = payoutAccount("alipay");
  const states = { verified: "已绑定", pending: "待核验", rejected: "未绑定" };
  return html`${refusal("账户核验未通过", reason)}<section class="card">
    <header class="head"><h2>支付宝账户</h2></header>
    ${fact("收款人", profile.value?.realNameMasked || "未实名")}
    ${fact("当前状态", states[status ?? "rejected"])}
    ${fact("当前账户", name)}
    <label class="field">新的支付宝账号<input id="personalAlipayInput" autocomplete="off" autocapitalize="none" placeholder="请输入手机号或邮箱" /></label>
  </section>
  ${!__DEMONSTRATION__ && status === "verified" && html`<p class="fine">换绑后，新账户核验通过前不能提现到支付宝；处理中的提现可能退回</p>`}
  <button type="button" class="btn primary wide" data-personal-action="save-alipay">${status === "verified" ? "确认换绑" : "提交绑定资料"}</button>
  ${explanation("账户一致性校验", "提交后状态为待核验，不会在前端直接显示认证成功；提现资格由服务端最终校验。")}`;
}

/**
 * Waits for the profile alone. The bindings matter just to a verified user, and verifiedPerson
 * waits for them in its own row.
 */
export const realNameView = () => whenRead(profile, realName);

/**
 * Chooses among three bodies: the result for verified, the waiting card for pending, and the form
 * for everything else. A rejected or failed user therefore gets the form again, under the reason
 * if there is one.
 */
function realName(): Markup {
  const status = profile.value?.realNameStatus;
  const isDone = status === "verified";
  return html`${!isDone && html`<p class="fine">为保证账户和资金安全，请先完成实名认证</p>`}
  <ol class="card personal-steps"><li class="${!isDone && "on"}">证件信息</li><li class="${isDone && "on"}">完成认证</li></ol>
  ${refusal("实名认证未通过", profile.value?.realNameReason)}
  ${isDone ? verifiedPerson() : status === "pending" ? waitingPerson : personForm}
  ${explanation("实名须知", "支付宝账户、实名姓名和身份证信息须为同一人；身份信息只提交至服务端和实名认证服务，不保存在浏览器。实名认证仅需完成一次，支付宝账户提交后按平台核验结果显示。")}`;
}

/**
 * A constant, since nothing in it depends on the user. verifyRealName finds the three fields by
 * these ids.
 */
const personForm = html`<section class="card">
    <header class="head"><h2>实名信息</h2></header>
    <label class="field">姓名<input id="personalRealNameInput" maxlength="40" autocomplete="off" placeholder="请输入本人真实姓名" /></label>
    <label class="field">身份证号码<input id="personalIdNumberInput" maxlength="18" autocomplete="off" autocapitalize="characters" placeholder="请输入本人18位身份证号" /></label>
    <label class="field">支付宝账号<input id="personalIdentityAlipayInput" autocomplete="off" autocapitalize="none" placeholder="请输入本人支付宝手机号或邮箱" /></label>
  </section>
  <button type="button" class="btn primary wide" data-personal-action="real-name">下一步</button>`;

/**
 * The button reads the status again and submits nothing, so it can be pressed repeatedly.
 */
const waitingPerson = html`<section class="card empty"><i class="glyph">审</i><b>认证处理中</b>认证结果以阿里云实人认证回调为准</section>
  <button type="button" class="btn primary wide" data-personal-action="sync-real-name">刷新认证结果</button>`;

/**
 * The identity is settled here, but the Alipay account may still be under way or refused, and so
 * has its own state and reason.
 */
function verifiedPerson(): Markup {
  // Without an account the row reads 未绑定 · 待提交: the name comes from payoutAccount's fallback, the
  // second half from the missing status.
  const alipay = payoutAccount("alipay");
  const states = { verified: "已绑定", pending: "审核中", rejected: "审核未通过" };
  return html`<section class="card rows">
    <div class="empty"><i class="glyph ok">${icon("check")}</i><b>认证成功</b>身份信息已通过服务端核验</div>
    ${fact("实名收款人", profile.value?.realNameMasked)}
    ${whenRead(bindings, () => fact("支付宝账户", `${alipay.name} · ${alipay.status ? states[alipay.status] : "待提交"}`))}
  </section>
  ${refusal("支付宝账户核验未通过", alipay.reason)}
  <button type="button" class="btn primary wide" data-personal-action="finish-real-name">返回</button>`;
}

const fact = (name: string, value: string | undefined) =>
  html`<p class="row"><span>${name}</span><b>${value}</b></p>`;

/**
 * Without a reason it returns that empty value instead of markup, so the views can place it
 * without a condition of their own.
 */
const refusal = (title: string, reason: string | undefined) =>
  reason &&
  html`<p class="note personal-refusal">${icon("info", "small")}<span><b>${title}</b><br />原因：${reason}</span></p>`;

export const explanation = (title: string, text: string) =>
  html`<p class="note info">${icon("info", "small")}<span><b>${title}</b><br />${text}</span></p>`;
