/*
 * Shows one benefit in full, with its terms, its settlement and a button for the next step. The
 * benefit is looked up by id in the list built from the invitations, so its texts follow the state
 * being drawn. The leader benefit also gets its own cards.
 */
import type { InviteProgramState } from "../../contract/invites";
import { paysForFriends } from "../client/invitation";
import { html } from "../common/markup";
import type { View } from "../shell/views";
import { inviteBenefits } from "./benefits";
import { prizeRules } from "./boards";
import { ofInvitations } from "./invitations";
import { leaderButton, leaderCards } from "./leader-cards";
import { actionButton, glyph, numberedList } from "./parts";
import { NO_REWARDS } from "./rule-texts";

/**
 * `prizeRules` is handed over along with the page because the ranking texts and the prize pool are
 * computed from its value and not from the invitation state.
 */
export const benefitView = (id: string): View => ({
  kind: "benefit",
  id,
  title: "福利详情",
  ...ofInvitations((state) => benefitPage(id, state), prizeRules),
});

function benefitPage(id: string, state: InviteProgramState) {
  // Where friends earn nothing, the note replaces the terms and the button. The leader's cards
  // stay, but without a way to apply from `nextStep`.
  if (!paysForFriends())
    return html`<p class="note">${NO_REWARDS}</p>${id === "leader" && leaderCards(state)}`;
  const benefit = inviteBenefits(state).find((one) => one.id === id);
  // An id that is not in the list draws an empty page instead of failing.
  if (!benefit) return html``;
  return html`<section class="card growth-hero">
  <header class="tags">${glyph(benefit.icon)}<span class="pill">${benefit.status}</span></header>
  <small>${benefit.target}</small>
  <h2>${benefit.title}</h2>
  <p>${benefit.summary}</p>
  <p class="row boxed"><strong>${benefit.reward}</strong></p>
</section>
<section class="card stack">
  <header><small>参与与结算</small><h3>满足条件后自动核验</h3></header>
  ${numberedList(benefit.conditions)}
  <p class="boxed fine"><b>结算说明</b><br>${benefit.settlement}</p>
</section>
${id === "leader" && leaderCards(state)}
<section class="card"><h3>活动配置说明</h3><p class="fine">该福利的入口开关、适用层级、奖励比例或固定金额、有效期、人数上限及发放方式均由后台独立配置。</p></section>
${nextStep(id, state)}`;
}

/**
 * Each benefit without a page or form of its own ends in the invitation button, as more friends
 * are what moves it forward.
 */
function nextStep(id: string, { leaderApplication }: InviteProgramState) {
  if (id === "milestone") return actionButton("invite-growth", "查看裂变阶梯");
  if (id === "ranking") return actionButton("invite-ranking", "查看推广榜单");
  if (id === "leader") return leaderButton(leaderApplication);
  return actionButton("share", "立即邀请好友");
}
