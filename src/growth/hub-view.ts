/*
 * Draws the invitation page and the page of its rules. The hero stands outside the part that waits
 * for the server, while the figures and rewards below it are drawn from the state that
 * `ofInvitations` hands over once it is read. `paysForFriends()` splits the page in two: either it
 * shows all that inviting earns, or it narrows to the rewards a user may still have from before.
 * It is asked at each drawing, so the page follows a change of that setting when next drawn.
 */
import type { InviteProgramState } from "../../contract/invites";
import { yuanText } from "../../rules/money";
import { CLAIM_WINDOW } from "../../rules/months";
import { paysForFriends } from "../client/invitation";
import { icon } from "../common/dom";
import { html } from "../common/markup";
import type { View } from "../shell/views";
import { benefitCards } from "./benefit-cards";
import { inviteBenefits } from "./benefits";
import { prizeRules } from "./boards";
import { inviteCode, ofInvitations } from "./invitations";
import { subsidyOf } from "./leader-cards";
import { actionButton, glyph } from "./parts";
import { shownTiers } from "./promotion-views";
import { invitationRules, NO_REWARDS, rulesCard } from "./rule-texts";

/**
 * The prize rules are read along with the invitation state, because the parts below quote prizes
 * as well as the user's own figures.
 */
const programme = ofInvitations(
  (state) => html`${figures(state)}${paysForFriends() ? whatInvitingEarns(state) : whatIsLeft(state)}`,
  prizeRules,
);

export const hubView: View = {
  kind: "invite",
  title: "邀请好友",
  read: programme.read,
  headButton: () =>
    html`<button type="button" id="featurePageHeadAction" data-feature-action="open-rules">邀请规则</button>`,
  // The hero needs no answer from the server: `inviteCode()` falls back to dashes. Moving it
  // inside `programme` would hide the code and the share button until the reading is done.
  draw: () => html`${hero()}${programme.draw()}`,
};

export const invitationRulesView: View = {
  kind: "rules",
  title: "邀请规则",
  ...ofInvitations((state) => rulesCard(invitationRules(state)), prizeRules),
};

function hero() {
  // One answer decides both the wording and the `growth-welcome` look, so that the two cannot
  // disagree within one drawing.
  const earns = paysForFriends();
  const promise = html`<small>榕帆集推广福利中心</small>
  <h2>邀好友<br>享十重奖励</h2>
  <p>邀请好友加入榕帆集，好友完成对应条件后，你可获得多重推广奖励。</p>`;
  return html`<section class="card growth-hero ${earns && "growth-welcome"}">
  ${earns ? promise : html`<h2>邀请好友一起做任务</h2><p>好友注册时填写你的邀请码，就会与你绑定。${NO_REWARDS}</p>`}
  <p class="row boxed"><span><small>我的邀请码</small><b>${inviteCode()}</b></span>${actionButton("copy-code", "复制", "btn small")}</p>
  ${actionButton("share", "立即邀请好友")}
</section>`;
}

function figures({ stats }: InviteProgramState) {
  const { totalCount, rewardCents, level1Count, level2Count } = stats;
  return html`<section class="card stats">
  <span><b>${totalCount}</b><small>已邀请好友</small></span>
  <span><b class="money">¥${yuanText(rewardCents)}</b><small>累计奖励</small></span>
  <span><b>${level1Count}/${level2Count}</b><small>一级/二级</small></span>
</section>`;
}

/** The way to the friends, and to each reward that is there although inviting earns nothing now */
function whatIsLeft(state: InviteProgramState) {
  // A reward already on record keeps the way to the board open even if the user no longer
  // qualifies, for otherwise there would be no row leading to it.
  const hasRank = state.leaderPromotionQualification.qualified || state.promotionReward !== null;
  // `benefit` matters just for rows that open one particular benefit: the subsidy row passes
  // "leader", and the others leave the attribute empty.
  const way = (action: string, character: string, title: string, line: string, benefit = "") =>
    html`<button type="button" class="row" data-feature-action="${action}" data-benefit-id="${benefit}">${glyph(character)}<span><b>${title}</b><small>${line}</small></span>${icon("next", "small")}</button>`;
  // Each row but the first has its own condition. With no tiers, no rank, no subsidy and no
  // pending packet, the friends row stands alone and the ball is gone.
  return html`<nav class="card rows" aria-label="我的邀请">
  ${way("invite-records", "友", "我的推广好友", "查看邀请记录和累计收益")}
  ${shownTiers(state).length > 0 && way("invite-growth", "阶", "裂变奖励", "已达成的档位须在当月领取")}
  ${hasRank && way("invite-ranking", "榜", "推广榜单", `上榜奖金在${CLAIM_WINDOW}领取`)}
  ${subsidyOf(state) && way("invite-benefit", "掌", "掌门人补贴", `${CLAIM_WINDOW}领取`, "leader")}
</nav>
${state.loginRedPacket.pendingCount > 0 && redPacketBall(state)}`;
}

function whatInvitingEarns(state: InviteProgramState) {
  // The short list and the cards under it are drawn from the same array, so they agree in order
  // and reward. The terms below speak of benefits 1—9 and 10 by number, so reordering what
  // `inviteBenefits` returns changes what those numbers point to.
  const benefits = inviteBenefits(state);
  return html`<section class="card rows">
  <header class="head"><span><h3>邀请奖励</h3><small>十重福利，一次看清</small></span><button type="button" class="link" data-feature-action="invite-records">查看我的推广好友${icon("next", "small")}</button></header>
  <ol class="growth-ranked">${benefits.map(({ title, reward }) => html`<li>${title}<b>${reward}</b></li>`)}</ol>
  <p class="growth-terms">邀请层级仍按一级、二级关系确定；福利1—9的完整有效好友须满足一机一人一号和同一实名主体，福利10按首登实名微信专属规则核验。任务、游戏分成也须好友完成平台、微信、支付宝三方同主体实名及注册设备核验，仅从全部条件通过后的新收益开始计算，之前不累计、不补发。</p>
  <p class="fine">一人多号等违规作弊将封号处理，具体请看${actionButton("open-rules", "《邀请规则》", "link")}</p>
</section>
${benefitCards(benefits, state)}
<div class="pair">${reading("invite-guide", "攻", "推广攻略", "渠道、步骤与玩法汇总")}${reading("invite-cases", "例", "推广案例", "三类人群实操参考")}</div>
${redPacketBall(state)}`;
}

/**
 * The ball itself does not depend on the count; only its badge does. `whatIsLeft` therefore makes
 * its own check before showing it, while `whatInvitingEarns` shows it even at zero.
 */
const redPacketBall = ({ loginRedPacket: { pendingCount } }: InviteProgramState) =>
  html`<button type="button" class="float-ball" data-feature-action="open-login-packet" aria-label="打开好友首登微信红包"><b>¥</b>拆红包${pendingCount > 0 && html`<i class="badge">${pendingCount}个</i>`}</button>`;

const reading = (action: string, character: string, title: string, line: string) =>
  html`<button type="button" class="card" data-feature-action="${action}">${glyph(character)}<span><b>${title}</b><small>${line}</small></span></button>`;
