/*
 * Draws a leader's assessment progress and monthly subsidy from the invitation state. `subsidyOf`
 * picks the period to show and is shared with the invitation page, so both agree on whether there
 * is a subsidy at all. The cards then turn a status into words and a button, with fallbacks for a
 * status that the tables do not know. Times of the assessment are measured against the server's
 * clock, not the phone's.
 */
import type { InviteProgramState, LeaderApplication, LeaderSubsidyPeriod } from "../../contract/invites";
import { chinaMinute } from "../../rules/china-time";
import { yuanText } from "../../rules/money";
import { CLAIM_WINDOW } from "../../rules/months";
import { paysForFriends } from "../client/invitation";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { dateTimeText } from "../common/time-text";
import { holdNote, lockedButton, percentOf } from "./parts";

/** How far the user has come as a leader, and what there is to claim. */
export function leaderCards(state: InviteProgramState) {
  const { leaderApplication } = state;
  const period = subsidyOf(state);
  // While inviting pays, a user without a period sees the empty card that explains the claim. Once
  // it no longer pays, the progress and the empty card both go, and a period that `subsidyOf` lets
  // through is all that can remain.
  return html`${paysForFriends() && leaderApplication.status !== "not_applied" && progressCard(leaderApplication)}
${period ? subsidyCard(period) : paysForFriends() && noSubsidyYet()}`;
}

/** Once inviting earns nothing more, only leaders who already have a place on the board are paid one. */
export function subsidyOf({
  leaderSubsidyPeriods: [period],
  leaderPromotionQualification,
}: InviteProgramState) {
  // While inviting pays, the first period is returned whatever its status, or undefined if the
  // list is empty.
  if (!period || paysForFriends()) return period;
  // A period still under way has no result yet, so the user's present qualification decides:
  // "waiting" is kept for a qualified user and dropped for another. A later status speaks for
  // itself: "claimable" or "expired" is kept, "unavailable" is dropped.
  const isComing = period.status === "waiting" || period.status === "settling";
  const isEarned = isComing ? leaderPromotionQualification.qualified : period.status !== "unavailable";
  return isEarned ? period : undefined;
}

const buttons = {
  not_applied: "申请掌门人",
  assessing: "考核进行中",
  qualified: "立即开通掌门人",
  active: "已开通掌门人",
  expired: "重新申请掌门人",
};

export function leaderButton({ status }: LeaderApplication) {
  // Besides "qualified", which activates, all statuses carry the apply action, so "expired"
  // applies anew. The two locked ones carry it as well, but the button is disabled.
  const action = status === "qualified" ? "leader-activate" : "leader-apply";
  const isLocked = status === "assessing" || status === "active";
  return html`<button type="button" class="btn primary wide" data-feature-action="${action}" ${isLocked && "disabled"}>${buttons[status] ?? buttons.not_applied}</button>`;
}

function progressCard(application: LeaderApplication) {
  const { status, rewardQualifiedLevel1Count: count, targetLevel1Count: target } = application;
  const [heading, progress, time] = progressTexts(application);
  // The share is capped, the count in the text is not: 12 friends of 10 read as "12 / 10" with a
  // bar at 100%. `aria-valuenow` is capped separately so that it stays within `aria-valuemax`.
  const percent = percentOf(count, target);
  return html`<section class="card stack" data-leader-status="${status}">
  <header class="head"><span><small>考核进度</small><h3>${heading}</h3></span><strong>${percent}%</strong></header>
  <p class="head"><span><strong>${count}</strong> / ${target} 人</span><span class="fine">${progress}</span></p>
  <i class="progress" style="--done: ${percent}%" role="progressbar" aria-label="掌门人考核进度" aria-valuemin="0" aria-valuemax="${target}" aria-valuenow="${Math.min(count, target)}"></i>
  <small>${time}<br>仅统计考核期内满足推广榜完整条件的达标好友</small>
</section>`;
}

const DAY_MS = 86_400_000;

function progressTexts(application: LeaderApplication): [heading: string, progress: string, time: string] {
  const { status, rewardQualifiedLevel1Count: count, targetLevel1Count: target } = application;
  const { activatedAt, qualifiedAt, assessmentEndsAt } = application;
  const end = dateTimeText(assessmentEndsAt);
  // A missing time gives the `untold` sentence instead of a caption with nothing after it.
  const when = (caption: string, time: string | null, untold: string) =>
    time ? `${caption} ${dateTimeText(time)}` : untold;
  // The three settled statuses return early; whatever is left, an unknown status included, is told
  // as an assessment under way.
  if (status === "active")
    return ["掌门人已开通", "补贴从开通时开始计算", when("开通时间", activatedAt, "掌门人资格已开通")];
  if (status === "qualified")
    return ["考核已达标，待开通", "请点击开通掌门人", when("达标时间", qualifiedAt, "已达到考核目标")];
  if (status === "expired") {
    const last = when("截止时间", assessmentEndsAt, "本期考核已结束");
    return ["本期考核已结束", `最终完成 ${count}/${target} 人`, last];
  }
  // We know the server's clock only to a second or two, which must not turn 30 days into 31.
  const leftMs = Date.parse(assessmentEndsAt ?? "") - serverNow() - 2000;
  // A part of a day counts as a whole one: with 2.3 days left it says 3, and past the end it says
  // 0 rather than a negative number. The count may reach the target while the status is still
  // "assessing"; the text then says that the platform's check is awaited.
  return [
    "考核进行中",
    count < target ? `还差 ${target - count} 人达标` : "等待平台核验",
    end ? `剩余 ${Math.max(0, Math.ceil(leftMs / DAY_MS))} 天 · 截止 ${end}` : "考核截止时间以服务端为准",
  ];
}

/** Another server may have more of them. */
const subsidyStates: Partial<Record<string, string>> = {
  waiting: "等待领取期",
  settling: "资格核验中",
  claimable: "可领取",
  claimed: "已领取到账",
  settled: "已领取到账",
  expired: "已过期",
  unavailable: "暂不可领取",
  pending_review: "风险待核验",
} satisfies Record<LeaderSubsidyPeriod["status"], string> & Record<string, string>;

/**
 * The expiry is treated as the first moment outside the window, so a second is taken off before it
 * is shown: an end at 00:00 on the 6th reads as 23:59 on the 5th. An unreadable time parses to
 * NaN, which is falsy and becomes an empty text; with both empty, the phrase about the window is
 * left out.
 */
function subsidyCard(period: LeaderSubsidyPeriod) {
  const { periodKey, status, amountCents, withdrawalCount, newcomerCount, availableAt, expiresAt } = period;
  // The window is days of China's calendar, wherever the phone is.
  const [from, to] = [Date.parse(availableAt), Date.parse(expiresAt) - 1000].map((time) =>
    time ? chinaMinute(new Date(time)) : "",
  );
  // Only "claimable" gets a live button, and `periodKey` on it tells which month is claimed. For
  // the others the status text serves as both heading and label of a disabled button, with
  // different fallbacks for an unknown status.
  return html`<section class="card stack invite-leader-subsidies" data-claim-status="${status}">
  <header class="head"><span><small>${periodKey}月补贴</small><h3>${subsidyStates[status] ?? "领取状态"}</h3></span><b class="money"><em>${yuanText(amountCents)}</em>元</b></header>
  <p class="growth-cells fine"><span>提现人数补贴 ${withdrawalCount}笔</span><span>新人福利补贴 ${newcomerCount}笔</span></p>
  <p class="fine">${(from || to) && `领取时间：${from}—${to}；`}须进入该月推广榜最终榜单，领取成功后存入收益钱包。</p>
  ${holdNote(period.reason)}
  ${
    status === "claimable"
      ? html`<button type="button" class="btn soft" data-real-leader-subsidy="${periodKey}">立即领取</button>`
      : lockedButton(subsidyStates[status] ?? "暂不可领取", "btn")
  }
</section>`;
}

function noSubsidyYet() {
  return html`<section class="card stack invite-leader-subsidies">
  <header class="head"><span><small>补贴领取</small><h3>${CLAIM_WINDOW}手动领取</h3></span><span class="pill">逾期失效</span></header>
  <p class="fine">当月符合条件的两项补贴会在这里累计；进入当月推广榜最终榜单后，须在${CLAIM_WINDOW}主动领取。</p>
  <p class="boxed fine">暂无已累计的掌门人补贴</p>
</section>`;
}
