/*
 * Draws the page of daily missions and keeps it current while it is open. The missions are read
 * when the page is, and a tick then redraws it for the countdown to midnight in China. When the
 * day has turned, the same tick asks for the new missions, held back by the time of the last
 * request.
 */
import type { Benefit } from "../../contract/benefits";
import { nextChinaDay } from "../../rules/china-time";
import { yuanText } from "../../rules/money";
import { refresh } from "../client/remote";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { countdownText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";
import type { View } from "../shell/views";
import { featurePage } from "./feature-page";
import {
  areOfYesterday,
  dailyMissions,
  missionButton,
  missions,
  progressText,
  rewardsCents,
} from "./missions";
import { emptyCard, progressBar, realNameNote } from "./parts";
import { conditions } from "./rule-texts";

/**
 * `tickDailyView` recognises the open page by comparing with this very object, so a copy of it
 * would stand still.
 */
export const dailyView: View = {
  kind: "daily",
  title: "每日福利",
  read: missions.read,
  draw: () => whenRead(missions, dailyPage),
};

const ASK_AGAIN_MS = 5000;
/**
 * Starts at 0, so the first request after midnight goes out at once.
 */
let askedAt = 0;

/** Runs each second: counts down, and at midnight asks for the new day until it has it. */
export function tickDailyView() {
  if (featurePage.shown() !== dailyView) return;
  redraw();
  // Comes after the redraw, so the countdown moves even while no request is due. With a tick each
  // second, about every fifth one asks until the new list has arrived.
  if (!areOfYesterday() || Date.now() - askedAt < ASK_AGAIN_MS) return;
  // Set before the request and not after its reply, so a slow or failing one is not repeated by
  // the next tick.
  askedAt = Date.now();
  void refresh(missions);
}

function dailyPage() {
  const all = dailyMissions();
  if (all.length === 0) return emptyCard("福", "今日没有福利任务", "开放新的每日福利后，会显示在这里。");
  // Goes by progress alone, whether or not the reward has been claimed. What is left from
  // yesterday is no part of today's progress.
  const done = all.filter((mission) => mission.progress >= mission.target && !mission.leftOver);
  return html`<section class="card growth-hero">
  <small>每天00:00自动刷新</small>
  <h2>每日福利</h2>
  <p>${dotted("领取状态、进度和奖励以服务端当前生效配置为准", `今日最高${yuanText(rewardsCents(all))}元`)}</p>
  ${all.some(({ needsRealName }) => needsRealName) && realNameNote("完成实名认证后才能领取每日福利")}
  ${countdown()}
  <p>任务按审核通过的日期计入。当天的奖励可领取至次日12:00，逾期作废</p>
</section>
<section class="card rows">
  <header class="head"><h3>今日进度</h3><small>已完成 ${done.length}/${all.length}</small></header>
  <ol class="growth-goals">${all.map(missionRow)}</ol>
</section>
<p class="growth-footnote">任务、奖励和领取状态均直接读取真实后端，每日状态由服务端重置。${conditions.countedTasks}</p>`;
}

function countdown() {
  // Splits the text into numbers that each keep the one character after them: 12分09秒 gives 12分 and
  // 09秒. Below, the last character is set apart as the unit. Midnight is taken from the server's
  // time, so a wrong device clock does not choose the wrong day. A text without numbers gives an
  // empty countdown.
  const parts = countdownText(nextChinaDay(new Date(serverNow())).getTime()).match(/\d+\D/g) ?? [];
  return html`<p class="growth-countdown" role="timer" data-daily-countdown>${parts.map((part) => html`<b>${part.slice(0, -1)}</b>${part.slice(-1)}`)}</p>`;
}

/**
 * A reward left from yesterday is marked 昨日 beside its progress, since it may stand next to
 * today's mission of the same title.
 */
function missionRow(mission: Benefit) {
  const { id, title, endsAt, leftOver, rewardCents, progress, target } = mission;
  return html`<li data-mission-id="${id}">
  <div><h4>${title}${endsAt && " · 限时"}</h4>${progressBar(progress, target)}<small>${leftOver && "昨日"}进度 ${progressText(mission)}</small></div>
  <div><b class="money">+${yuanText(rewardCents)}元</b>${missionButton(mission)}</div>
</li>`;
}
