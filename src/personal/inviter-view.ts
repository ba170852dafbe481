/*
 * Turns what the server told about the invitation into the view of the user's inviter. The
 * exported view hands the invite remote and relation to whenRead, and relation draws rows, notes
 * and the binding form from invite.value. The two helpers it calls read the same value again, so
 * all parts agree within one drawing. Buttons here merely carry action names in
 * data-personal-action, and the handlers stand elsewhere.
 */
import type { CommissionReason } from "../../contract/invites";
import { invite, paysForFriends } from "../client/invitation";
import { html, type Markup } from "../common/markup";
import { whenRead } from "../shell/lists";
import { explanation } from "./personal-forms";

/** What is missing for the inviter to earn, and where the user completes it */
const missing: Partial<Record<CommissionReason, { text: string; view: string }>> = {
  PLATFORM_IDENTITY_NOT_VERIFIED: { text: "平台实名未完成", view: "payee" },
  WECHAT_REAL_NAME_NOT_VERIFIED: { text: "微信实名未完成", view: "wechat" },
  ALIPAY_IDENTITY_NOT_VERIFIED: { text: "支付宝实名未完成", view: "alipay" },
  IDENTITY_BINDINGS_MISMATCH: { text: "平台、微信和支付宝实名主体不一致", view: "payee" },
};

/** Who invited the user, whether that person earns by it, and what the user can do about it. */
export const inviterView = () => whenRead(invite, relation);

function relation(): Markup {
  // Without a value all three parts are undefined, so the code below has to reach into them with
  // question marks.
  const { invitation, commissionEligibility: commission, inviter: person } = invite.value ?? {};
  const status = invitation?.relationStatus ?? "unbound";
  const isBound = status === "bound";
  // An empty name is passed over like a missing one, down to the bare id as the last resort.
  const name = invitation?.displayInviterName || person?.displayName || invitation?.inviterId;
  // The name counts just for a bound relation: an unbound invitation that names somebody is still
  // shown as 官方.
  const inviter = (isBound && name) || "官方";
  const earns = paysForFriends();
  // Stays falsy for a reason that the table above does not list. The row then still says 分成受限, but
  // no note and no button follow.
  const restriction =
    earns && !commission?.eligible && commission?.reasonCode && missing[commission.reasonCode];
  return html`<section class="card rows">
    <header class="head"><h2>我的邀请人</h2></header>
    <p class="row"><span>邀请人</span><b>${inviter}</b></p>
    <p class="row"><span>绑定状态</span><b>${stateText()}</b></p>
    ${isBound && earns && html`<p class="row"><span>分成状态</span><b>${commission?.eligible ? "正常" : "分成受限"}</b></p>`}
  </section>
  ${
    restriction &&
    html`<p class="note"><span><b>分成受限</b><br />${restriction.text}。好友完成平台、微信、支付宝三方同主体实名后，后续有效收益才产生分成；完成前不累计、不补发。</span></p>
    <button type="button" class="btn primary wide" data-personal-action="${restriction.view}">去实名</button>`
  }
  ${invitation?.reasonCode === "DUPLICATE_REGISTRATION_DEVICE" && secondHandDevice(isBound)}
  ${
    status === "unbound" &&
    html`<section class="card"><label class="field">邀请人6位用户号<input id="personalInviterInput" inputmode="numeric" maxlength="6" autocomplete="off" placeholder="请输入6位用户号" /><small>绑定后不能更改，请先核对用户号</small></label></section>
    <button type="button" class="btn primary wide" data-personal-action="bind-inviter">确认绑定</button>`
  }
  ${explanation(
    "邀请关系说明",
    isBound
      ? `邀请关系已经建立${earns ? "，任务和游戏分成以服务端实名、设备及收益时间复核结果为准" : ""}。`
      : "当前未建立真实邀请关系，官方仅为页面显示，不会创建官方账号、上下级链路或奖励。",
  )}`;
}

/**
 * The order decides: a bound relation hides an appeal, and an appeal hides the repeated device.
 * Unbound with an open appeal and a duplicate device reads 申诉中.
 */
function stateText(): string {
  const { relationStatus, relationBindingSource, reasonCode, appealStatus } = invite.value?.invitation ?? {};
  if (relationStatus === "bound") return relationBindingSource === "appeal" ? "已绑定原邀请人" : "已绑定";
  if (isAppealing(appealStatus)) return "申诉中";
  return reasonCode === "DUPLICATE_REGISTRATION_DEVICE" ? "设备重复" : "未建立奖励关系";
}

/**
 * A status that is not listed here counts as an open appeal, which disables the button for a
 * second one. A missing status becomes the empty string and so counts as none.
 */
const isAppealing = (status = "") => !["", "resolved", "closed"].includes(status);

function secondHandDevice(isBound: boolean): Markup {
  const { appealAvailable, appealStatus } = invite.value?.invitation ?? {};
  const boundText = paysForFriends()
    ? "已建立的邀请关系因注册设备重复暂停后续分成；申诉通过后仅从通过时间恢复，限制期间不补发。"
    : "注册设备重复，邀请人此前的奖励因此暂缓；申诉通过后发放。";
  // Sharing of earnings is mentioned just where friends are paid for; otherwise the sentence ends
  // after the binding.
  const unboundText = `检测到注册设备重复，当前邀请人为官方，未建立奖励关系。申诉通过后将自动绑定原邀请人${paysForFriends() ? "，并从通过时间起计算分成" : ""}。`;
  const text = isBound ? boundText : unboundText;
  return html`<p class="note"><span><b>设备重复</b><br />${text}</span></p>
  ${
    isAppealing(appealStatus)
      ? html`<button type="button" class="btn wide" disabled>申诉中</button>`
      : appealAvailable &&
        html`<button type="button" class="btn primary wide" data-personal-action="invite-risk-appeal">去申诉</button>`
  }`;
}
