/*
 * Shows one official activity as a service page and returns the paid yearly membership fee to the
 * bounty balance. Opening an activity creates a remote state that the page reads and draws from;
 * the same state is kept in a module variable, so that the refund can find it without being passed
 * anything. The drawing functions change nothing: eligibility, the inviter's share and a recorded
 * refund decide which badge, note and buttons appear. A refund merges the reply into that state,
 * then has both the state and the wallet read again.
 */
import type { OfficialRefundState } from "../../contract/activities";
import { yuanText } from "../../rules/money";
import { api } from "../client/api";
import { keyedWrite } from "../client/keyed-writes";
import { type Remote, refresh, remote } from "../client/remote";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { cardHead } from "../shell/card-head";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { openService } from "../shell/service-page";
import { notify } from "../shell/toast";
import { wallet } from "../wallet/wallet";
import { activityHead, stepsCard, termsCard } from "./parts";

/** Of the activity opened last */
let shown: Remote<OfficialRefundState | null> | undefined;

export function openRefundActivity(id: string) {
  const state = remote(() => api("GET /official-activities/:id", { id }), null);
  shown = state;
  openService({
    kind: "official-activity-detail",
    id,
    title: "活动详情",
    read: state.read,
    // A reply of null draws an empty page body, since there is no activity to describe.
    draw: () => whenRead(state, () => html`${state.value && drawActivity(state.value)}`),
  });
}

export async function refundYearlyFee() {
  const state = shown;
  // Ends silently if no activity was opened, its reply has not arrived or was null, or it tells of
  // no order: without an order there is no amount to ask about.
  if (!state?.value?.order) return;
  const { activity, order } = state.value;
  const { id } = activity;
  const question = `确认将年费会员订单实付金额 ¥${yuanText(order.amountCents)} 返还至悬赏余额吗？`;
  if (!confirm(`${question}\n\n同一账号在本活动中只能返还一次。`)) return;
  try {
    // The prefix holds the activity's id and the scope is empty, so neither the order nor the
    // amount tells one attempt from another. This fits the rule of one refund per account and
    // activity.
    const refunded = await keyedWrite(
      { prefix: `official-membership-refund:${id}`, scope: [] },
      (idempotencyKey) => api("POST /official-activities/:id/refund", { id, body: { idempotencyKey } }),
    );
    // Fields in the reply replace those read before, while the ones it leaves out, such as the
    // activity itself, are kept.
    state.set({ ...state.value, ...refunded });
    // With `||` an amount of 0 counts as untold too, and the order's amount is named instead.
    notify(`费用已返还至悬赏余额 ¥${yuanText(refunded.refund?.amountCents || order.amountCents)}`);
  } finally {
    // Runs after a failure as well, because the server may have refunded although the reply was
    // lost. It is not awaited, and the error still reaches the caller.
    void refresh(state, wallet);
  }
}

/** Once the inviter has his share of a fee, it cannot be paid back. */
const BEFORE_BUYING =
  "你有邀请人，首次付费开通会员会给他带来推广奖励：平台、微信、支付宝三方实名均已完成的，开通后费用不能返还；还差微信或支付宝的，请在开通后先申请返还，再去补齐或提现。";
const ONCE_BOUGHT = "你有邀请人：还差微信或支付宝实名的，请先申请返还，再去补齐或提现，否则可能无法返还。";

function drawActivity(state: OfficialRefundState): Markup {
  const { eligible, refunded, needsRealName } = state.eligibility;
  // Someone who merely lacks the real-name check has paid already, so he gets the note for buyers
  // and the softer button.
  const hasBought = eligible || needsRealName;
  // The order of the cases matters: a refund already made outranks eligibility. An inviter's paid
  // share shows "不可返还" only where neither holds.
  const [mark, tone] = refunded
    ? ["已返还", "success ok"]
    : eligible
      ? ["可返还", "eligible active"]
      : [state.inviterShare === "paid" ? "不可返还" : "待满足", ""];
  return html`${activityHead(state.activity, "年费会员专属活动")}
${stepsCard("参与流程", "仅当前有效的年费会员可参与", {
  开通年费会员权益: "从活动详情进入会员权益页面完成年费会员开通",
  读取年费会员支付订单: "平台核验当前账号的年费会员状态和真实实付订单",
  返还至悬赏余额: "用户确认返还后，订单实付金额一次性进入悬赏余额",
})}
${termsCard(
  "只有当前有效的年费会员可以参与；每个账号在本活动中只能返还一次。",
  "会员订单必须为平台已支付的真实年费会员订单，返还后会员权益继续有效。",
  "已为邀请人产生推广奖励的订单不参与返还。",
  "返还前须完成实名认证。",
)}
${state.inviterShare === "possible" && !refunded && html`<p class="note">${hasBought ? ONCE_BOUGHT : BEFORE_BUYING}</p>`}
<button type="button" class="btn wide ${hasBought || refunded ? "soft" : "primary"}" data-kvl-official-membership>立即开通年费会员</button>
<section class="card stack">
  ${cardHead("费用返还", "读取当前账号的年费会员支付订单", html`<i class="pill ${tone}" id="kvlOfficialRefundBadge">${mark}</i>`)}
  <div class="stack" id="kvlOfficialRefundContent">${refundBlock(state)}</div>
</section>`;
}

/**
 * The first case that fits wins: refunded, refundable, blocked by the inviter's share, lacking the
 * real-name check, and last not a member. The confirming button is drawn in the second case alone.
 */
function refundBlock({
  eligibility,
  inviterShare,
  order,
  refund,
  bountyBalanceCents,
}: OfficialRefundState): Markup {
  // Either sign is enough, as the flag may be set without a record of the refund. The order is
  // then taken from the refund, else from the state, else from placeholders such as "------" and
  // 0.
  if (refund || eligibility.refunded) {
    const { orderNo = "------", paidAt = "", amountCents = 0 } = refund?.order ?? order ?? {};
    return html`${standing("success", "费用已返还", eligibility.message)}
${orderLine({ orderNo, paidAt, amountCents: refund?.amountCents || amountCents }, "已返还悬赏余额")}
<small>${dotted(`返还时间：${secondText(refund?.completedAt ?? "") || "--"}`, `当前悬赏余额 ¥${yuanText(bountyBalanceCents)}`)}</small>`;
  }
  // Eligibility without an order falls through to the cases below, as there would be no amount to
  // show.
  if (eligibility.eligible && order) {
    return html`${standing("eligible", "已找到可返还订单", "仅年费会员支付订单可参与，每个账号限返一次")}
${orderLine(order, "可返还至悬赏余额")}
<button type="button" class="btn primary wide" data-kvl-official-refund-confirm>确认返还至悬赏余额</button>`;
  }
  // Stands before the real-name case: whoever can no longer be refunded is not to be sent off to
  // verify himself for it.
  if (inviterShare === "paid") return standing("locked", "该订单不能返还", eligibility.message);
  if (eligibility.needsRealName) {
    return html`${standing("locked", "还差实名认证", eligibility.message)}
<button type="button" class="btn primary wide" data-mine-action="real-name">去实名认证</button>`;
  }
  return html`${standing("locked", "仅年费会员可参与", eligibility.message)}
<p class="fine">开通年费会员并产生真实支付订单后，系统会自动读取可返还金额。</p>
<button type="button" class="btn wide" data-kvl-official-membership>查看年费会员</button>`;
}

function standing(kind: "success" | "eligible" | "locked", title: string, text: string): Markup {
  const isDone = kind === "success";
  return html`<div class="summary middle ${kind}"><i class="glyph ${isDone && "ok"}" aria-hidden="true">${isDone ? "✓" : "年"}</i><div><b>${title}</b><small>${text}</small></div></div>`;
}

function orderLine(
  { orderNo, paidAt, amountCents }: NonNullable<OfficialRefundState["order"]>,
  label: string,
): Markup {
  return html`<div class="boxed activity-order">
  <span><b>年费会员订单</b><small>订单号 ${orderNo}</small><small>${secondText(paidAt) || "--"}</small></span>
  <span><small>${label}</small><b class="money">¥<em>${yuanText(amountCents)}</em></b></span>
</div>`;
}
