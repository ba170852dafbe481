import { liveMembership, ownCommerce, profile } from "../backend/account";
import { refresh } from "../backend/remote";
import { session } from "../backend/session";
import { byId, icon } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { localDayKey } from "../common/time-text";
import { drawsItself } from "../shell/redraw";
import { whenTabOpens } from "../shell/tabs";
import { avatarOf, memberBadge, shownPublicId } from "../tasks/publishers";
import { balanceText, wallet } from "../wallet/wallet";

/** The user's home: who I am, what I have earned, and the way to everything that is mine. */
export function startMineTab() {
  drawsItself(byId("mine"), drawMine);
  // A reward may have arrived since.
  whenTabOpens((tab) => tab === "mine" && refresh(wallet));
}

function drawMine() {
  draw(byId("mineHeader"), whoIAm());
  draw(
    byId("mineWallets"),
    html`${walletCard("income", "收益余额", "任务、推广及活动收益")}${walletCard("bounty", "悬赏余额", "发布任务与推广服务支出")}`,
  );
  draw(byId("mineClub"), membership());
}

function whoIAm() {
  const user = session()?.user;
  const { displayName = "", publicId = "" } = user ?? {};
  const avatar = avatarOf({ id: user?.id ?? "", avatarUrl: profile.value?.avatarUrl ?? "" });
  return html`<button type="button" class="avatar large" data-mine-action="profile" aria-label="个人信息"><img id="mineAvatar" src="${avatar}" alt="">${memberBadge(livePlan(), "mineMemberBadge")}</button>
<div><h2 id="mineNickname">${profile.value?.displayName ?? displayName}</h2><small>ID：${shownPublicId({ publicId })}</small></div>
<button type="button" class="btn small" data-mine-action="my-store">${icon("store", "small")}我的店铺</button>`;
}

function walletCard(side: "income" | "bounty", name: string, purpose: string) {
  const isIncome = side === "income";
  const balance = balanceText(side);
  const isLong = balance.length > "99999.99".length;
  return html`<button type="button" class="${isIncome ? "task-wallet" : "bounty-wallet"}" data-mine-action="${side}-wallet"><small>${name}</small><b class="money ${isIncome || "plain"} ${isLong && "long"}">¥<em>${balance}</em></b><small>${purpose}</small><span class="link">查看明细${icon("next", "small")}</span></button>`;
}

function livePlan(): string | null {
  const planId = liveMembership()?.planId ?? "free";
  return planId === "free" ? null : planId;
}

const planNames: Record<string, string> = {
  monthly: "月卡会员",
  quarterly: "季卡会员",
  halfyear: "半年卡会员",
  yearly: "年卡会员",
};

function membership() {
  const plan = livePlan();
  const commerce = ownCommerce.value;
  const stock = (type: string) => commerce?.inventory.find((row) => row.type === type)?.quantity ?? 0;
  const refreshes = stock("refresh") + (commerce?.dailyBenefits.freeRefreshRemaining ?? 0);
  const name = plan ? (planNames[plan] ?? "会员") : "普通用户";
  const expiry = plan && localDayKey(new Date(commerce?.membership.expiresAt ?? ""));
  return html`<button type="button" class="row" data-mine-action="membership"><i class="glyph">${icon("crown")}</i><span><small id="mineMemberEyebrow">${plan ? "会员生效中" : "榕帆集会员"}</small><b id="mineMemberName">${name}</b><small id="mineMemberExpire">${expiry ? `有效期至 ${expiry}` : "开通后享发布与推广权益"}</small></span><em id="mineMemberCta">${plan ? "续费/权益 ›" : "查看权益 ›"}</em></button>
<p class="pair"><button type="button" data-mine-action="refresh-pack">刷新包<small>库存 <b id="mineRefreshCount">${refreshes}</b> 次</small></button><button type="button" data-mine-action="top-pack">置顶包<small>库存 <b id="mineTopHours">${stock("top")}</b> 小时</small></button></p>`;
}
