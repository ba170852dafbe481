/*
 * Turns the list of benefits into the hub's markup. The first three share one section as small
 * buttons, and each later one gets a card whose middle part is chosen by its id. The place in the
 * list decides both this split and the numeral on the card, so reordering the benefits renumbers
 * them. Nothing is handled here: the buttons only carry the action and the benefit's id as data
 * attributes.
 */
import type { InviteProgramState, LeaderApplication } from "../../contract/invites";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import type { InviteBenefit } from "./benefits";
import { glyph, promisedText, rateText } from "./parts";

/**
 * Used for the slice and for the test on `position`, so that each benefit appears exactly once.
 * The section's heading names the numbers one to three and has to change with it.
 */
const STARTERS = 3;

/** The hub's cards. Each is one button, and leads to its benefit's page. */
export function benefitCards(benefits: InviteBenefit[], state: InviteProgramState) {
  // The second map runs over the whole list and not over a slice, so `card` receives the true
  // position: the fourth benefit has position 3. The earlier ones yield false, which is relied on
  // to draw nothing.
  return html`<section class="card stack">
  <header class="head"><h3>福利一至三</h3><small>邀请新好友 · 三重奖励</small></header>
  <div class="growth-cells">${benefits.slice(0, STARTERS).map(starterCard)}</div>
  <small>好友完成关键成长节点，奖励依次解锁</small>
</section>
${benefits.map((benefit, position) => position >= STARTERS && card(benefit, position, state))}`;
}

const opens = (id: string) =>
  html`type="button" data-feature-action="invite-benefit" data-benefit-id="${id}"`;

/**
 * The parameter `icon` hides the imported function of that name here; it is the benefit's own
 * sign.
 */
const starterCard = ({ id, icon, title, reward }: InviteBenefit) =>
  html`<button ${opens(id)}>${glyph(icon)}<span class="fine">${title}</span><b class="money">${reward}</b></button>`;

function card(benefit: InviteBenefit, position: number, state: InviteProgramState) {
  // `icon` is left out on purpose of use: the imported function draws the arrow below.
  const { id, title } = benefit;
  const { leaderAssessmentDays } = state.programConfiguration.configuration;
  // Before an application the card says that the assessment has not begun. In any other state it
  // shows the benefit's usual summary.
  const summary =
    id === "leader" && state.leaderApplication.status === "not_applied"
      ? `主动申请成功后才开始${leaderAssessmentDays}天考核，未申请不计入`
      : benefit.summary;
  // The numeral is picked by position, 3 giving 四, and there are numerals for positions 0 to 9.
  // Cards whose id ends in "-share" omit the link line but are buttons all the same.
  return html`<button class="card stack growth-benefit" ${opens(id)}>
  <span class="tags"><i class="flag pin">福利${"一二三四五六七八九十"[position]}</i><b>${title}</b></span>
  ${content(benefit, state)}
  <span class="fine">${summary}</span>
  ${!id.endsWith("-share") && html`<span class="link">查看福利${icon("next", "small")}</span>`}
</button>`;
}

/**
 * The result sits inside a button, where HTML permits only phrasing content, hence spans instead
 * of paragraphs or lists. The default branch draws the red packet, so a new id without its own
 * case would be shown as one.
 */
function content({ id, title, reward }: InviteBenefit, state: InviteProgramState): Markup {
  const offer = state.programConfiguration.configuration;
  const rates = (first: number, second: number) =>
    html`<span class="growth-cells">${figure("一级好友", rateText(first), title)}${figure("二级好友", rateText(second), title)}</span>`;
  switch (id) {
    case "task-share":
      return rates(offer.taskCommissionLevel1Bps, offer.taskCommissionLevel2Bps);
    case "game-share":
      return rates(offer.gameCommissionLevel1Bps, offer.gameCommissionLevel2Bps);
    case "first-bounty":
      return html`${[
        ["下级好友购买会员奖励对应金额的", rateText(offer.publisherMembershipLevel1Bps), "每位好友一次"],
        [
          "下级好友首次审核通过任务单奖励",
          promisedText(offer.publisherFirstBountyLevel1Cents),
          "每位好友一次",
        ],
        ["下级好友购买刷新包奖励对应金额的", rateText(offer.publisherRefreshLevel1Bps), "永久管道收益"],
      ].map(
        ([what, amount, howOften], index) =>
          html`<span class="row boxed"><i>${index + 1}</i><span class="fine">${what} <strong class="money">${amount}</strong><small>${howOften}</small></span></span>`,
      )}`;
    case "ranking":
      // Reuses the finished `reward` text, so the card and the benefit's page name the same
      // amount.
      return prize("榜单奖", figure("本期排行榜奖励总金额", reward, "奖励总额按当前榜单档位自动汇总"));
    case "milestone":
      return prize("奖", figure("本期裂变奖励总金额", reward, "奖励总额以当前活动配置为准"));
    case "leader":
      return html`<span class="tags">${leaderState(state.leaderApplication, offer.leaderAssessmentDays)}</span>
<span class="growth-cells">${["提现人数补贴", "新人福利补贴"].map((name) => html`<span><b>${name}</b><small>当月新增一级好友</small></span>`)}</span>`;
    default:
      return html`<span>好友首登并绑定实名微信<br><small>您可获得以下拆红包机会，多邀多得</small></span>
${prize("领", figure("单个最高", promisedText(offer.loginPacketMaximumCents)))}`;
  }
}

/**
 * Without `below` the last expression is an empty string, and no empty element is left behind.
 */
const figure = (above: string, amount: string, below = "") =>
  html`<span><small>${above}</small><b class="money"><em>${amount}</em></b>${below && html`<small>${below}</small>`}</span>`;

const prize = (badge: string, amount: Markup) =>
  html`<span class="row boxed">${amount}<i class="pill active">${badge}</i></span>`;

/**
 * The last line takes every status besides the three above, so an assessment that ended without
 * success also reads as not applied.
 */
function leaderState({ status }: LeaderApplication, days: number) {
  if (status === "assessing") return html`<i class="pill reviewing">考核中 · ${days}天</i>`;
  if (status === "qualified") return html`<i class="pill active">考核达标 · 待开通</i>`;
  if (status === "active") return html`<i class="pill ok">已开通掌门人</i>`;
  return html`<i class="pill">未申请 · 不计入考核</i>`;
}
