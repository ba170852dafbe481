/*
 * Draws the monthly boards of what workers have earned: the running one, the closed one and the
 * rules. All three views look up board type and wording through `chosen` at the moment of drawing,
 * so a tab picked on one page also holds on the others. Each view waits for its own source through
 * `whenRead`.
 */
import { yuanText } from "../../rules/money";
import { html } from "../common/markup";
import { whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import {
  activityBar,
  boards,
  closedBoard,
  closedBoards,
  hasPrizes,
  periodText,
  prizeRules,
  prizeRulesOf,
  rankingTable,
  standingNote,
  tabSwitch,
} from "./boards";
import { redrawFromTop } from "./feature-page";
import { actionButton } from "./parts";
import { boardRuleTexts, rulesCard } from "./rule-texts";

/** The monthly boards of what workers have earned. */
const rewardTabs = {
  money: { type: "task", label: "任务收入榜", headline: "做任务 · 领奖励", metricName: "任务收入" },
  game: { type: "game", label: "游戏奖励榜", headline: "试玩游戏 · 领奖励", metricName: "游戏收入" },
} as const;

/** Outlasts the closing of the page. */
let chosen: keyof typeof rewardTabs = "money";

/**
 * The choice must be stored before the redraw, which reads it.
 */
export function chooseRewardTab(tab: keyof typeof rewardTabs) {
  chosen = tab;
  redrawFromTop();
}

export const rewardView: View = {
  kind: "reward",
  title: "任务奖励",
  read: boards.read,
  // The tabs stand outside `whenRead`, so they do not depend on the boards having been read.
  draw: () => html`${tabs()}${activityBar()}${whenRead(boards, runningBoard)}`,
};

export const previousRewardsView: View = {
  kind: "previous",
  title: "任务奖励上期榜单",
  read: closedBoards.read,
  draw() {
    const { type, label, metricName } = rewardTabs[chosen];
    return html`${tabs()}${whenRead(closedBoards, () => closedBoard(type, label, metricName))}`;
  },
};

export const rewardRulesView: View = {
  kind: "rules",
  // A function, because the chosen tab can change after this object has been made.
  title: () => `${rewardTabs[chosen].label}规则`,
  read: prizeRules.read,
  draw: () => whenRead(prizeRules, rules),
};

const tabs = () =>
  tabSwitch(
    { "reward:money": rewardTabs.money.label, "reward:game": rewardTabs.game.label },
    `reward:${chosen}`,
  );

function runningBoard() {
  const { type, headline, metricName } = rewardTabs[chosen];
  const board = boards.value?.boards[type];
  // There may be no board of this type even after reading; the part below the tabs then stays
  // empty.
  if (!board) return html``;
  const { metric, rank, gap } = board.mine;
  // Three cases: rank 1 has nobody to overtake, a lower rank is told the gap to the one above, and
  // without a rank the same gap is worded as the way onto the board.
  const distance = rank === 1 ? "当前位列榜首" : `距离${rank ? "上一名" : "上榜"}还差 ${yuanText(gap)}`;
  return html`<section class="card growth-hero leader-summary">
  ${hasPrizes(board) && html`<small>${headline}</small>`}
  <h2>本期${metricName} ${yuanText(metric)}</h2>
  <strong>${rank ? `当前排名 第${rank}名` : "暂未进入榜单"}</strong>
  ${standingNote(board.mine, distance)}
  ${actionButton("hall", "立即做任务")}
</section>
${rankingTable(board, metricName)}`;
}

function rules() {
  const { type, label } = rewardTabs[chosen];
  // Without rules for this type, only the heading and the period are shown.
  const board = prizeRulesOf(type);
  return html`<section class="card growth-hero"><h2>${label}规则</h2><p>本期活动时间：${periodText()}</p></section>
${board && rulesCard(boardRuleTexts(board))}`;
}
