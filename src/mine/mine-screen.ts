/*
 * Draws the Mine tab from shared state: session, profile, membership and wallet. drawMine fills
 * separate containers of the page, so their ids must exist there. Opening the tab asks for the
 * wallet again, and the buttons carry data-mine-action names instead of handlers of their own.
 */
import { liveMembership, profile } from "../client/account";
import { paysForFriends } from "../client/invitation";
import { refresh } from "../client/remote";
import { session } from "../client/session";
import { memberCard } from "../commerce/member-card";
import { byId, icon } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { drawsItself } from "../shell/redraw";
import { whenTabOpens } from "../shell/tabs";
import { avatarOf, memberBadge, shownPublicId } from "../tasks/publishers";
import { balanceText, wallet } from "../wallet/wallet";

/** The user's home: who I am, what I have earned, and the way to everything that is mine. */
export function startMineTab() {
  drawsItself(byId("mine"), drawMine);
  // A reward may have arrived since the balance was read.
  whenTabOpens((tab) => tab === "mine" && refresh(wallet));
}

function drawMine() {
  draw(byId("mineHeader"), whoIAm());
  draw(
    byId("mineWallets"),
    html`${walletCard("income", "收益余额", "任务、推广及活动收益")}${walletCard("bounty", "悬赏余额", "发布任务与推广服务支出")}`,
  );
  // Measured in characters: "99,999.99" has nine and still fits, "100,000.00" has ten and is long.
  // One long balance sets the class on the common container, so both cards change together.
  const isLong = (["income", "bounty"] as const).some(
    (side) => balanceText(side).length > "99,999.99".length,
  );
  byId("mineWallets").classList.toggle("long", isLong);
  draw(byId("mineClub"), memberCard());
  draw(
    byId("minePromotion"),
    html`${paysForFriends() ? "好友持续完成任务，持续获得推广奖励" : "邀请好友，查看邀请记录"}`,
  );
}

/**
 * The profile's name goes before the session's, and an empty one falls through to it. Without a
 * session the id and names become empty strings, so the header can still be drawn.
 */
function whoIAm() {
  const user = session()?.user;
  const { displayName = "", publicId = "" } = user ?? {};
  const avatar = avatarOf({ id: user?.id ?? "", avatarUrl: profile.value?.avatarUrl ?? "" });
  return html`<button type="button" class="avatar large" data-mine-action="profile" aria-label="个人信息">${[
    html`<img id="mineAvatar" src="${avatar}" alt="">`,
    memberBadge(liveMembership()?.planId ?? null, "mineMemberBadge"),
  ]}</button>
<div><h2 id="mineNickname">${profile.value?.displayName || displayName}</h2><small>ID：${shownPublicId({ publicId })}</small></div>
<button type="button" class="btn small" data-mine-action="my-store">${icon("store", "small")}我的店铺</button>`;
}

/**
 * The side picks the balance and also forms the action name, such as income-wallet or
 * bounty-wallet. Those names are keys in the entries of the Mine tab, so a new spelling must be
 * made in both places.
 */
function walletCard(side: "income" | "bounty", name: string, purpose: string) {
  const isIncome = side === "income";
  return html`<button type="button" class="${isIncome ? "task-wallet" : "bounty-wallet"}" data-mine-action="${side}-wallet">${[
    html`<small>${name}</small>`,
    html`<b class="money ${isIncome || "plain"}">¥<em>${balanceText(side)}</em></b>`,
    html`<small>${purpose}</small>`,
    html`<span class="link">查看明细${icon("next", "small")}</span>`,
  ]}</button>`;
}
