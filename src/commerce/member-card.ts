/*
 * Draws the user's membership and stock as buttons whose `data-mine-action` names what a press
 * opens. Everything is taken from the held state at the moment of drawing, so it needs a redraw to
 * follow a purchase.
 */
import { plainPlanId } from "../../rules/memberships";
import { liveMembership, ownCommerce } from "../client/account";
import { icon } from "../common/dom";
import { html } from "../common/markup";
import { activePlanId, activePlanName, expiryText, usableText } from "./holdings";

/**
 * Keyed by what `plainPlanId` makes of the id; any other plan goes by its own name.
 */
const cardNames: Record<string, string> = {
  monthly: "月卡会员",
  quarterly: "季卡会员",
  halfyear: "半年卡会员",
  yearly: "年卡会员",
};

/** Membership and stock on the tab 我的 */
export function memberCard() {
  const live = liveMembership();
  const name = cardNames[plainPlanId(activePlanId())] ?? activePlanName();
  // Until the server has answered, a member must not read that he is none.
  const [title, note] = ownCommerce.isRead ? [name, "开通后享发布与推广权益"] : ["--", "--"];
  // Stock that has not been read shows as "--" too, through `usableText`. The refresh figure adds
  // today's free ones to those bought, and 5400 seconds of top time read "1.5".
  return html`<button type="button" class="row" data-mine-action="membership">${[
    html`<i class="glyph">${icon("crown")}</i>`,
    html`<span>${[
      html`<small id="mineMemberEyebrow">${live ? "会员生效中" : "榕帆集会员"}</small>`,
      html`<b id="mineMemberName">${title}</b>`,
      html`<small id="mineMemberExpire">${live ? `有效期至 ${expiryText(live.expiresAt)}` : note}</small>`,
    ]}</span>`,
    html`<em id="mineMemberCta">${live ? "续费/权益 ›" : "查看权益 ›"}</em>`,
  ]}</button>
<p class="pair">${[
    html`<button type="button" data-mine-action="refresh-pack">刷新包<small>库存 <b id="mineRefreshCount">${usableText("refresh")}</b> 次</small></button>`,
    html`<button type="button" data-mine-action="top-pack">置顶包<small>库存 <b id="mineTopHours">${usableText("top")}</b> 小时</small></button>`,
  ]}</p>`;
}
