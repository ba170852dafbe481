/*
 * Draws the pages about a month's qualified friends: the running ranking, the milestone rewards
 * for the same friends, and the boards already closed. The first two hand their drawing function
 * to `ofInvitations` and get the invitation state as argument; the third reads and draws
 * `closedBoards` alone. On the ranking page the friend count and the prize come from that state,
 * while rank and gap come from `boards`, so the two sources can differ for a while. Claim buttons
 * carry what identifies the claim in a data attribute: the period for a board prize, the target
 * count for a milestone.
 */
import type { GrowthTier, InviteProgramState, PromotionReward } from "../../contract/invites";
import { leastRanked } from "../../rules/growth";
import { yuanText } from "../../rules/money";
import { paysForFriends } from "../client/invitation";
import { html } from "../common/markup";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import {
  activityBar,
  boards,
  closedBoard,
  closedBoards,
  rankingTable,
  standingNote,
  tabSwitch,
} from "./boards";
import { ofInvitations } from "./invitations";
import { actionButton, emptyCard, holdNote, lockedButton, percentOf, progressBar } from "./parts";
import { conditions } from "./rule-texts";

/** Two things that a month's qualified friends earn: a rank among all inviters, and milestones of one's own. */
export const rankingView: View = {
  kind: "ranking",
  title: "推广奖励榜单",
  ...ofInvitations(ranking, boards),
};

export const milestonesView: View = { kind: "growth", title: "裂变奖励", ...ofInvitations(milestones) };

export const previousRankingView: View = {
  kind: "previous",
  title: "邀请好友上期榜单",
  read: closedBoards.read,
  draw: () => whenRead(closedBoards, () => closedBoard("promotion", "推广奖励", "一级好友")),
};

const tabs = { "invite:promotion": "推广奖励", "invite:growth": "裂变奖励" };

/**
 * Only these two statuses replace the sentence about the user's standing. Every other status finds
 * no entry here, and the page goes on to the ordinary standing.
 */
const prizeObstacles: Partial<Record<PromotionReward["status"], string>> = {
  pending_review: "推广好友存在待核验风险，奖金暂不能入账",
  rejected: "结榜资格复核未通过，奖金不能领取",
};

/** The board may be half an hour old; the user's own count is the live one, as on the milestones. */
function ranking({ growth, promotionReward: prize }: InviteProgramState) {
  const board = boards.value?.boards.promotion;
  const { rank, gap = 0 } = board?.mine ?? {};
  // Rank 3 with a gap of 2 gives "距离上一名还差 2 人". Without a rank, or with a gap that is 0 or absent,
  // the sentence names the number of friends needed to enter the board instead.
  const distance =
    rank && gap > 0
      ? `距离上一名还差 ${gap} 人`
      : `至少${board && leastRanked(board)}名推广达标好友才进入榜单`;
  // Empty once friends no longer pay, so that nothing urges the user to climb.
  const standing = paysForFriends() ? distance : "";
  // Null without a prize and undefined for a status without an obstacle; the `??` in the markup
  // treats both alike.
  const obstacle = prize && prizeObstacles[prize.status];
  return html`${tabSwitch(tabs, "invite:promotion")}${activityBar()}
<section class="card growth-hero leader-summary">
  <small>推广达标好友人数榜</small>
  <h2>本期推广达标好友 ${growth.completedLevel1Count} 人</h2>
  <strong>${rank ? `当前排名 第${rank}名` : "暂未进入榜单"}</strong>
  ${!obstacle && board ? standingNote(board.mine, standing) : html`<p>${obstacle ?? standing}</p>`}
  ${prizeButton(prize)}
</section>
${holdNote(prize?.reason)}
${
  board?.items.length
    ? rankingTable(board, "达标好友")
    : emptyCard("榜", "本期榜单暂无数据", "榜单按真实推广达标好友统计，不使用示例账号或虚构奖金。")
}`;
}

function prizeButton(prize: PromotionReward | null) {
  // With nothing to collect, the place goes to the share button, and only while inviting still
  // pays.
  if (!prize || prize.status === "expired") return paysForFriends() && actionButton("share", "继续邀请");
  // The prize belongs to last month's board, not to the one drawn below it, hence the period key
  // on the button.
  if (prize.status === "claimable") {
    return html`<button type="button" class="btn primary wide" data-real-promotion-claim="${prize.periodKey}">领取上月榜单奖金 ${yuanText(prize.rewardCents)}元</button>`;
  }
  // Three statuses are left after the returns above. A status added to the contract needs either a
  // text here or a branch of its own.
  const texts = { claimed: "上月奖金已领取", pending_review: "风险待核验", rejected: "资格未通过" };
  return lockedButton(texts[prize.status], "btn wide");
}

/** Those that can still be reached, or have been */
export const shownTiers = ({ growth }: InviteProgramState) =>
  growth.tiers
    .filter(({ enabled, status }) => enabled && (paysForFriends() || status !== "in_progress"))
    .sort((one, other) => one.sortOrder - other.sortOrder);

function milestones(state: InviteProgramState) {
  const count = state.growth.completedLevel1Count;
  const tiers = shownTiers(state);
  // Only claimed tiers count: 500 and 800 cents claimed beside 2000 claimable give 1300, and the
  // 2000 join once they are claimed.
  const claimedCents = tiers.reduce(
    (sum, tier) => sum + (tier.status === "claimed" ? tier.rewardCents : 0),
    0,
  );
  return html`${tabSwitch(tabs, "invite:growth")}${activityBar({ hasPrevious: false })}
<section class="card growth-hero">
  <h2>本期推广达标好友阶梯奖励</h2>
  <div class="growth-cells">${[
    html`<span><small>本期推广达标好友</small><b class="money plain"><em>${count}</em>人</b></span>`,
    html`<span><small>当前裂变收益</small><b class="money"><em>${yuanText(claimedCents)}</em>元</b></span>`,
  ]}</div>
  ${paysForFriends() && actionButton("share", "立即邀请")}
</section>
${tiers.length > 0 ? tierList(tiers, count) : emptyCard("阶", "本期没有裂变奖励", "已达成的奖励会显示在这里。")}`;
}

const tierList = (tiers: GrowthTier[], count: number) =>
  html`<section class="card rows">
  <header class="head"><span><h3>裂变奖励按当前活动规则结算</h3><small>与推广榜共用本期同一达标好友名单和人数</small></span></header>
  <ol class="growth-goals">${tiers.map((tier) => milestoneRow(tier, count))}</ol>
</section>
<p class="growth-footnote">进度按月重置；当月逐档领取，${conditions.milestoneEnd}</p>`;

const standings: Record<GrowthTier["status"], string> = {
  in_progress: "",
  claimable: "可领取",
  claimed: "已到账",
  pending_review: "风险待核验",
  expired: "已过期",
};

/**
 * The numerator is capped at the target, so 12 friends against a target of 10 read 10/10. A tier
 * in progress has an empty standing, because the numbers before it already tell its state.
 */
function milestoneRow(tier: GrowthTier, count: number) {
  const { targetCount: target, rewardCents, status, reason } = tier;
  return html`<li class="growth-milestone" data-target="${target}">
  <div>
    <h4>推广达标好友${target}人</h4>${progressBar(count, target)}
    <small>${dotted(`进度 ${Math.min(count, target)}/${target}`, `${percentOf(count, target)}%`, standings[status])}</small>
    ${reason && html`<p class="growth-missing">${reason}</p>`}
  </div>
  <div><b class="money">${yuanText(rewardCents)}元</b>${milestoneButton(tier)}</div>
</li>`;
}

/**
 * `shownTiers` drops tiers in progress once friends no longer pay, so the share button cannot
 * appear here after that. The claim button names its tier by target count.
 */
function milestoneButton({ status, targetCount }: GrowthTier) {
  if (status === "in_progress") return actionButton("share", "去完成", "btn small");
  if (status === "claimable") {
    return html`<button type="button" class="btn small soft" data-real-growth="${targetCount}">立即领取</button>`;
  }
  return lockedButton({ claimed: "已领取", pending_review: "风险待核验", expired: "已过期" }[status]);
}
