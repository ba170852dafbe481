/*
 * Draws the dialogs for refreshing and topping a task by hand, and carries out what they confirm.
 * Opening one starts a new read of the stock, and the offer is drawn from `ownCommerce` once that
 * is read. The confirm buttons lead back, through the actions in `area.ts`, to `refreshTask` and
 * `topTask`, which pay through `boostTask`. The typed hours live in the dialog's field, so both
 * the drawing and the confirmation read them with `typedHours`.
 */
import { MOST_TOP_HOURS, TOP_HOURS_FAULT } from "../../contract/choices";
import type { OwnTask } from "../../contract/tasks";
import { areTopHours, TOP_TIME_RUNS_ON } from "../../rules/promotion";
import { ownCommerce } from "../client/account";
import { boostTask, isShortOfStock } from "../commerce/boosts";
import { activePlanName, freeRefreshesLeft, stockOf, usable, usableText } from "../commerce/holdings";
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { promotionProblem } from "../publisher/own-tasks";
import { confirmButton } from "../publisher/parts";
import { dialogButtons, typedInDialog } from "../shell/dialog";
import { whenRead } from "../shell/lists";
import { notify } from "../shell/toast";
import { readOrTell } from "../shell/views";
import { isTopped } from "../tasks/tasks";
import { openBoostDialog, rule, taskLine, tip } from "./parts";

/**
 * Unlike topping, this opens for a task that is not active too; the button's label then asks to
 * open the task first.
 */
export const openRefreshDialog = (task: OwnTask) => openWithStock(task, "刷新任务", refreshOffer);

export function openTopDialog(task: OwnTask) {
  if (task.status !== "active") return notify("只有展示中的任务可以置顶");
  openWithStock(task, "置顶任务", topOffer);
}

/** Plans and other phones use the same stock, so it is read anew. */
function openWithStock(task: OwnTask, title: string, offer: (task: OwnTask) => Markup) {
  // The offer brings its own row of buttons. Until the stock is read there is no offer, so a row
  // without a main button takes its place.
  openBoostDialog(
    task,
    title,
    (now) => html`${whenRead(ownCommerce, () => offer(now))}${!ownCommerce.isRead && dialogButtons(html``)}`,
  );
  // Not awaited: the dialog is already open while the stock is on its way.
  void readOrTell(ownCommerce);
}

const entitlement = (title: string, figures: string, note: string, cost: string) =>
  html`<div class="row boxed compact"><span><small>${title}</small><b>${figures}</b><small>${note}</small></span><em class="promotion-cost">${cost}</em></div>`;

const obstacleNote = (obstacle: string | null) => obstacle && html`<p class="note">${obstacle}</p>`;

/**
 * `name` must be one of the buy names that `startPromotion` listens for, or the link does nothing.
 */
const buyLink = (name: string, label: string) =>
  html`<button type="button" class="link" data-publisher-dialog="${name}">${label} ›</button>`;

function refreshOffer(task: OwnTask) {
  // Without benefits both figures fall to 0, and the texts below speak of no daily refresh.
  const { freeRefreshLimit: limit = 0, freeRefreshRemaining: free = 0 } =
    ownCommerce.value?.dailyBenefits ?? {};
  const bought = stockOf("refresh");
  // The order is that of spending: free refreshes first, then packs. With 0 free and 3 bought, the
  // line reads "刷新包 -1次" and the button "使用 1 次刷新".
  const [source, cost, label] =
    free > 0
      ? [`今日免费 ${free}/${limit}`, "免费", "免费刷新"]
      : bought > 0
        ? ["刷新包 -1次", "-1次", "使用 1 次刷新"]
        : ["暂无刷新次数", "0次", "请先购买刷新包"];
  // Used is the limit less what remains: 5 a day with 2 left gives 3.
  const daily =
    limit > 0
      ? `${activePlanName()}每日配置 ${limit} 次，当前已用 ${limit - free} 次`
      : "当前权益不包含每日免费刷新";
  const obstacle = promotionProblem(task);
  return html`${taskLine(task, source)}
${task.refreshedAt && tip(`上次刷新：${shortTimeText(task.refreshedAt)}`)}
${entitlement(`${activePlanName()} · 当前刷新权益`, `今日免费剩余 ${free}/${limit} 次 · 刷新包 ${bought} 次`, daily, cost)}
${buyLink("refresh-buy-pack", "购买刷新包")}
${rule("刷", "每日免费次数按自然日重置，不叠加", "当天未使用的免费次数不会累积到次日；系统依次使用今日免费次数、刷新包，刷新不直接扣除悬赏钱包余额。")}
${tip("刷新成功后，任务会按本次刷新时间重新参与大厅排序，并同步写入刷新时间、消耗来源和操作记录。")}
${obstacleNote(obstacle)}
${dialogButtons(confirmButton(task, "refresh-confirm", task.status === "active" ? label : "请先开启任务", !obstacle && usable("refresh") > 0))}`;
}

export async function refreshTask(task: OwnTask) {
  const word = refreshedText();
  await boostTask(task, { type: "refresh", isFree: freeRefreshesLeft() > 0 });
  notify(word);
}

/** Call it before the refresh: afterwards the free one is used up, and the text would be wrong. */
function refreshedText(): string {
  if (!__DEMONSTRATION__) return "刷新库存已真实扣减并生效";
  return freeRefreshesLeft() > 0 ? "已使用今日会员免费刷新" : "已使用 1 次刷新包";
}

/** One and a half count as one. The demonstration refuses them. */
export function typedHours(): number {
  // Text that is no number becomes NaN, and `Math.trunc` leaves it so. Callers must reckon with
  // that.
  const hours = Number(typedInDialog("publisherManualTopHours", "1"));
  return __DEMONSTRATION__ ? hours : Math.trunc(hours);
}

function topOffer(task: OwnTask) {
  // Made fit for display: 2.7 gives 2, while -3 and NaN give 0. It truncates again because the
  // demonstration's hours come untruncated.
  const hours = Math.max(0, Math.trunc(typedHours()) || 0);
  // One usable hour is enough for the offer to top. Whether the typed hours are covered is not
  // compared here but shows when `topTask` runs.
  const hasTime = usable("top") >= 1;
  const cost = hasTime && hours > 0 ? `-${hours}小时` : "0小时";
  const obstacle = promotionProblem(task);
  const main = hasTime
    ? confirmButton(task, "manual-top-confirm", `使用 ${hours} 小时置顶`, !obstacle)
    : confirmButton(task, "manual-top-buy", "购买置顶包");
  // For 3 hours the mark is the cost, "-3小时"; a single hour is spelled out instead.
  return html`${taskLine(task, hasTime ? (hours === 1 ? "置顶1小时" : cost) : "暂无置顶时长")}
${isTopped(task) && html`<p class="note">已置顶至 ${shortTimeText(task.toppedUntil)}，本次时长从那时算起</p>`}
${entitlement("当前置顶权益", `可用置顶 ${usableText("top")} 小时`, "置顶按实际小时扣减，到期后自动结束", cost)}
${buyLink("manual-top-buy", "购买置顶包")}
${hoursField("publisherManualTopHours", 1)}
${rule("顶", "置顶生效后同步提升曝光", "首页、大厅和任务详情同步显示置顶状态，并按置顶规则参与排序。")}
${tip(`确认后立即扣除对应置顶时长，并写入置顶状态、到期时间和操作记录。${TOP_TIME_RUNS_ON}`)}
${obstacleNote(obstacle)}
${dialogButtons(main)}`;
}

/**
 * Also used by the planner's form. `min` and `max` guide the browser's input but do not stop a
 * click handler, so `topTask` checks the hours itself.
 */
export const hoursField = (id: string, hours: number) =>
  html`<label class="field">置顶时长<span class="control"><input type="number" inputmode="numeric" id="${id}" min="1" max="${MOST_TOP_HOURS}" step="1" value="${hours}">小时</span></label>`;

export async function topTask(task: OwnTask, durationHours: number) {
  if (!areTopHours(durationHours)) throw new Error(TOP_HOURS_FAULT);
  try {
    await boostTask(task, { type: "top", durationHours });
  } catch (error) {
    // Hours that were spent elsewhere are still counted here until they are read.
    if (!isShortOfStock(error) || usable("top") >= durationHours) throw error;
    // Reached when the write was refused for lack of stock and the known stock is short as well: 2
    // left for 5 wanted names the 2. If the known figure still seemed enough, naming it would
    // contradict the refusal, so the original error goes on.
    throw new Error(`可用置顶仅 ${usable("top")} 小时，请缩短时长或先购买置顶包`);
  }
  notify(`任务已真实置顶 ${durationHours} 小时`);
}
