/*
 * Presents the invitation programme's rewards for publishers as an official activity, with an
 * entry for the list, an announcement and a page of its own. The figures come from rewardTexts,
 * which takes them from the programme's configuration, so entry, announcement and page agree.
 * Whether the programme still pays is asked of paysForFriends and not of the activity, whose
 * status is fixed.
 */
import type { OfficialActivity } from "../../contract/activities";
import { invite, paysForFriends, wechatProof } from "../client/invitation";
import { html, type Markup } from "../common/markup";
import { cardHead } from "../shell/card-head";
import { openService } from "../shell/service-page";
import { activityHead, stepsCard, termsCard } from "./parts";

export const REFERRAL_ID = "publisher-membership-referral-reward";

/** What the invitation programme pays; until that is read, what it began with. */
function rewardTexts() {
  // The defaults apply field by field, so a configuration that lacks one figure keeps the others.
  // They stand in for undefined only; a null would come through and show as 0.
  const {
    publisherMembershipLevel1Bps = 9000,
    publisherFirstBountyLevel1Cents = 500,
    publisherRefreshLevel1Bps = 1000,
  } = invite.value?.programConfiguration.configuration ?? {};
  // Basis points and cents are both divided by 100: 9,000 becomes 90%, 500 becomes 5元. Nothing is
  // rounded, so 1,250 would read 12.5%.
  return {
    membership: `${publisherMembershipLevel1Bps / 100}%`,
    firstBounty: `${publisherFirstBountyLevel1Cents / 100}元`,
    refresh: `${publisherRefreshLevel1Bps / 100}%`,
  };
}

/** The part of the invitation programme that concerns publishers, told as an activity */
export function referralActivity(): OfficialActivity {
  const { membership, firstBounty, refresh } = rewardTexts();
  // The status is active whatever the programme does, so callers have to ask paysForFriends before
  // they show it. It is built anew at each call and thereby picks up figures read in the meantime.
  return {
    id: REFERRAL_ID,
    title: "邀请悬赏主奖励",
    status: "active",
    summary: "仅限一级好友，包含会员购买、首赏上架和刷新包三层奖励。",
    entryEnabled: true,
    categoryLabel: "邀请推广活动",
    announcement: {
      title: "邀请悬赏主奖励活动公告",
      publisher: "榕帆集运营团队",
      statusLabel: "",
      items: [
        { label: "参与对象", value: "已建立有效邀请关系的一级好友，二级好友不参与" },
        { label: "会员奖励", value: `首次购买会员奖励实付金额的${membership}，每位好友一次` },
        { label: "上架奖励", value: `首次发布的悬赏上架且有报名通过审核后奖励${firstBounty}，每位好友一次` },
        { label: "刷新包奖励", value: `每次购买刷新包奖励实付金额的${refresh}，长期结算` },
      ],
      footer: "奖励标准以活动详情中的当前配置为准。",
    },
  };
}

export function openReferral() {
  openService({
    kind: "official-activity-detail",
    id: REFERRAL_ID,
    title: "活动详情",
    read: invite.read,
    draw: drawReferral,
    // The button has no handler here: startActivities listens for its data attribute on the
    // service page.
    foot: () =>
      html`<button type="button" class="btn primary wide" data-kvl-official-invite>立即邀请好友</button>`,
  });
}

function drawReferral(): Markup {
  // The programme may turn out to have ended once it is read, even though the list still offered
  // the activity.
  if (!paysForFriends()) return html`<p class="kvl-real-empty">活动已结束</p>`;
  const { membership, firstBounty, refresh } = rewardTexts();
  const reward = (name: string, figure: string, note: string) =>
    html`<p class="row"><span><b>${name}</b><small>${note}</small></span><b class="money"><em>${figure}</em></b></p>`;
  // The figures appear twice, in the reward rows and in the steps, both from the one call above.
  // The limits, such as once for each friend, are plain text and do not follow the configuration.
  return html`${activityHead(referralActivity(), "邀请推广活动")}
<section class="card">
  ${cardHead("当前奖励方案", "仅一级好友参与，三层奖励分别配置")}
  ${reward("会员购买奖励", membership, "每位好友仅一次")}
  ${reward("首赏上架奖励", firstBounty, "每位好友仅一次")}
  ${reward("刷新包奖励", refresh, "永久管道收益")}
  <small>仅统计直接邀请的一级好友，二级好友不参与上述三项奖励。</small>
</section>
<p class="note">好友完成平台、微信、支付宝三方实名后才发放，微信实名须${wechatProof()}；在此之前购买的刷新包不计奖励。</p>
${stepsCard("结算流程", "邀请关系、订单和悬赏状态由平台核验", {
  建立一级邀请关系: "好友通过你的专属链接或二维码注册，一级关系以平台记录为准",
  好友首次购买会员: `按首笔真实实付金额的${membership}奖励，每位好友只奖励一次`,
  好友首个悬赏审核上架: `首个悬赏上架且有报名通过审核后奖励${firstBounty}，每位好友只奖励一次`,
  好友购买刷新包: `每笔真实购买按实付金额的${refresh}长期结算至推广收益`,
})}
${termsCard(
  "本活动仅支持一级好友，二级好友不参与。",
  "会员购买奖励和首赏上架奖励，每位一级好友分别仅结算一次。",
  "刷新包奖励按一级好友每笔真实购买长期结算，形成永久管道收益。",
)}`;
}
