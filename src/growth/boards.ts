import type { RewardBoard } from "../../contract/rewards";
import { chinaDay, chinaMonth } from "../../rules/china-time";
import { leastRanked } from "../../rules/growth";
import { yuanText } from "../../rules/money";
import { monthBefore, monthSpan } from "../../rules/months";
import { profile } from "../client/account";
import { api } from "../client/api";
import { remote } from "../client/remote";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { dotted } from "../shell/dotted";
import { actionButton, realNameNote } from "./parts";

export type BoardType = RewardBoard["activityType"];

export const thisMonth = () => chinaMonth(new Date(serverNow()));

export const boards = remote(() => api("GET /leaderboards/rewards"), null);

/** Open over the end of a month, a page still shows the boards of the last one. */
export const areOfLastMonth = () => boards.value !== null && boards.value.period !== thisMonth();

export const closedBoards = remote(
  () => api("GET /leaderboards/rewards", { query: { period: monthBefore(thisMonth()) } }),
  null,
);

export const prizeRules = remote(async () => (await api("GET /reward-configurations")).items, []);

export const prizeRulesOf = (type: BoardType) =>
  prizeRules.value.find(({ activityType }) => activityType === type);

/** So many qualified friends have a rank on the promotion board. */
export const leastFriends = () => leastRanked(prizeRulesOf("promotion") ?? { activityType: "promotion" });

export const prizeTiers = (type: BoardType) => prizeRulesOf(type)?.tiers ?? [];

export const prizePoolCents = (type: BoardType) =>
  prizeTiers(type).reduce(
    (sum, { rankFrom, rankTo, rewardCents }) => sum + Math.max(1, rankTo - rankFrom + 1) * rewardCents,
    0,
  );

/** "2026-08-01—2026-08-31" */
export function periodText(month = thisMonth()): string {
  const { start, end } = monthSpan(month);
  return `${chinaDay(start)}—${chinaDay(new Date(end.getTime() - 1))}`;
}

/** The server's boards are never older. */
export const REFRESH_MINUTES = 30;

/** `tabs`: the label of each, by what it has as `data-feature-tab` */
export function tabSwitch(tabs: Record<string, string>, chosen: string) {
  const button = ([tab, label]: [string, string]) =>
    html`<button type="button" class="${tab === chosen && "on"}" aria-pressed="${String(tab === chosen)}" data-feature-tab="${tab}">${label}</button>`;
  return html`<nav class="tabs" aria-label="榜单切换">${Object.entries(tabs).map(button)}</nav>`;
}

export function activityBar({ hasPrevious = true } = {}) {
  return html`<div class="growth-period">${[
    html`<small>活动时间：<b>${periodText(boards.value?.period)}</b></small>`,
    hasPrevious && actionButton("open-previous-ranking", "上期榜单", "link"),
    actionButton("open-rules", "规则", "link"),
  ]}</div>`;
}

/** How far the user is from the next rank, or why he has none although he has earned enough for one */
export function standingNote({ rank, gap, needsRealName }: RewardBoard["mine"], distance: string) {
  // He may have been verified since the boards were read.
  const isUnverified = needsRealName && profile.value?.realNameStatus !== "verified";
  const isDue = rank === null && gap === 0;
  const standing = isDue ? !isUnverified && "已达上榜门槛，榜单刷新后显示排名" : distance;
  return html`${standing && html`<p>${standing}</p>`}${isUnverified && realNameNote("完成实名认证后才会进入榜单")}`;
}

/** Our server names a time to claim them only where there are any. Another may have some and name none. */
export const hasPrizes = ({ claimWindow, items }: RewardBoard) =>
  claimWindow !== "" || items.some(({ prizeCents }) => prizeCents > 0);

const medals = ["🥇", "🥈", "🥉"];

export function rankingTable(board: RewardBoard, metricName: string, { isSettled = false } = {}) {
  const { activityType, items, tieBreak, claimWindow } = board;
  const metricText = (metric: number) =>
    activityType === "promotion"
      ? metric.toLocaleString("zh-CN")
      : (metric / 100).toLocaleString("zh-CN", { minimumFractionDigits: 2 });
  const withPrizes = hasPrizes(board);
  const row = (
    { displayName, publicId, metric, prizeCents }: RewardBoard["items"][number],
    position: number,
  ) =>
    html`<tr>${[
      html`<td aria-label="第${position + 1}名">${medals[position] ?? position + 1}</td>`,
      html`<td>${displayName || `用户 ${publicId || "------"}`}</td>`,
      html`<td>${metricText(metric)}</td>`,
      withPrizes && html`<td class="${prizeCents > 0 && "money"}">${yuanText(prizeCents)}</td>`,
    ]}</tr>`;
  return html`<section class="card growth-board">
  <small>${dotted(isSettled ? "上期榜单已结算" : `每${REFRESH_MINUTES}分钟刷新`, tieBreak, claimWindow && `奖励领取：${claimWindow}`)}</small>
  <table><thead><tr><th colspan="2">排名</th><th>${metricName}</th>${withPrizes && html`<th>奖金</th>`}</tr></thead><tbody>${items.map(row)}</tbody></table>
  ${items.length === 0 && html`<p class="empty">${isSettled ? "上期无人上榜" : "本期还没有人上榜，达到上榜门槛后会显示在这里"}</p>`}
</section>`;
}

/** Last month's board as it was closed */
export function closedBoard(type: BoardType, label: string, metricName: string) {
  const board = closedBoards.value?.boards[type];
  if (!board) return html``;
  return html`<section class="card growth-hero"><h2>${label} · 上期榜单</h2><p>统计周期：${periodText(board.period)}\u3000<span>榜单已结算</span></p></section>
${rankingTable(board, metricName, { isSettled: true })}`;
}
