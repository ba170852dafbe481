/*
 * Sells a publisher more slots or a higher reward for a task that exists already. The input in the
 * open dialog holds the typed figure, and a quote function turns it into a charge and a possible
 * fault. Drawing uses that quote for the bill and the button; pressing the button quotes again
 * from the same field, so the same calculation stands behind what is shown and what is sent. Both
 * ways end in `pay`, which sends the adjustment with the expected sum and then reports success.
 */
import type { OwnTask } from "../../contract/tasks";
import { plainYuan, yuan } from "../../rules/money";
import {
  type Charge,
  higherPriceCharge,
  higherPriceFault,
  moreSlotsCharge,
  moreSlotsFault,
  PRICE_INCREASES,
  priceIncreaseCents,
  roundedCents,
  unitRewardCents,
} from "../../rules/task-charges";
import { taskDisplayNo } from "../../rules/task-number";
import { membershipPlans, serviceFeeBps } from "../client/account";
import { api } from "../client/api";
import type { Action } from "../client/area";
import { byId } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { dialogButtons, typedInDialog } from "../shell/dialog";
import { notify } from "../shell/toast";
import { balanceCents, balanceText, isKnown, missingCents, wallet } from "../wallet/wallet";
import { confirmButton, figure } from "./parts";
import { onTask, openTaskDialog } from "./task-dialogs";
import { operateTask } from "./task-writes";

/** What the typed figure would cost, or what is wrong with it. */
interface Quote {
  /**
   * Present even beside a fault, because the bill is drawn either way.
   */
  charge: Charge;
  /**
   * Null when the figure can be bought. Too small a balance is no fault; `isShort` judges that
   * separately.
   */
  fault: string | null;
}

/**
 * This and the next serve twice: as the starting value of the input and as the second argument of
 * `typedInDialog`, so the first drawing is priced at the figure it is about to show.
 */
const FIRST_COUNT = "10";
const FIRST_INCREASE = "0.5";

function slotsQuote(task: OwnTask): Quote {
  // Fractions are cut off, so "12.7" means 12. An empty field gives 0 and unreadable text gives
  // NaN; neither is `>= 1`, so both end in the request to enter a number.
  const count = Math.floor(Number(typedInDialog("publisherIncreaseCount", FIRST_COUNT)));
  const fault = count >= 1 ? moreSlotsFault(task, count) : "请输入加量名额";
  // With a fault the charge is worked out for 0 slots, which keeps NaN and refused counts out of
  // the bill.
  return { charge: moreSlotsCharge(task, fault ? 0 : count), fault };
}

/** The increase is rounded to cents once: that figure is shown, sent and charged. */
function priceQuote(task: OwnTask): Quote & { increaseCents: number } {
  // The field is in yuan: "0.5" becomes 50 cents. What can't be read counts as 0 and is then held
  // against the permitted range like any other figure.
  const increaseCents = roundedCents(typedInDialog("publisherIncreasePrice", FIRST_INCREASE)) ?? 0;
  // Worked out before the range is checked, since the dialog shows how many slots a rise would
  // touch whatever has been typed.
  const charge = higherPriceCharge(task, increaseCents);
  const quote = { charge, increaseCents };
  if (increaseCents < priceIncreaseCents.least || increaseCents > priceIncreaseCents.most) {
    return { ...quote, fault: `请输入 ${PRICE_INCREASES}` };
  }
  // The order decides which fault is told: first the range, then that there is nothing to raise,
  // and last what `higherPriceFault` finds.
  return { ...quote, fault: charge.quantity ? higherPriceFault(task, increaseCents) : "当前没有可加价名额" };
}

/**
 * The dialog has to be open before its input can be found. Selecting the figure lets the first key
 * typed replace it.
 */
export function openMoreSlots(task: OwnTask) {
  openTaskDialog(task, "增加名额", slotsDialog, wallet);
  byId<HTMLInputElement>("publisherIncreaseCount").select();
}

export function openHigherPrice(task: OwnTask) {
  openTaskDialog(task, "提高赏金", priceDialog, wallet);
  byId<HTMLInputElement>("publisherIncreasePrice").select();
}

function slotsDialog(task: OwnTask): Markup {
  // One quote per drawing goes to the field's head, the bill and the button, so the three can't
  // disagree.
  const quote = slotsQuote(task);
  return html`<div class="stack publisher-increase-dialog">
  ${taskLine(task)}
  <div class="stats boxed">${figure("现有总名额", `${task.totalSlots} 个`)}${figure("剩余名额", `${task.availableSlots} 个`)}</div>
  <div class="field">${[
    fieldHead("publisherIncreaseCount", "增加名额", quote),
    html`<input id="publisherIncreaseCount" type="number" inputmode="numeric" min="1" step="1" value="${FIRST_COUNT}" data-task-id="${task.id}">`,
    html`<small>输入正整数，提交后同步增加总名额和剩余名额</small>`,
  ]}</div>
  ${bill(task, quote, "publisherIncrease", html`新增赏金`)}
  <small>支付成功后立即写入同一任务：总名额和剩余名额同步增加，赏金及服务费由悬赏钱包支付；未消耗部分按下架退款规则退回。</small>
</div>${payButtons(task, quote, "increase")}`;
}

function priceDialog(task: OwnTask): Markup {
  const quote = priceQuote(task);
  const { increaseCents, charge } = quote;
  // The last two serve only to decide whether the closing sentence about orders in re-review or
  // appeal is shown. By the note in the dialog, 3 slots left, 2 in progress and 1 pending make 6
  // raised slots; that wording has to keep in step with `higherPriceCharge`.
  const { doing, pending, member_rejected, appealed } = task.applicationCounts;
  return html`<div class="stack publisher-increase-dialog">
  ${taskLine(task)}
  <div class="stats boxed">${figure("剩余名额", task.availableSlots)}${figure("进行中", doing)}${figure("待审核", pending)}${figure("加价名额", html`<i id="publisherPriceAffected">${charge.quantity} 份</i>`)}</div>
  <div class="field">${[
    fieldHead("publisherIncreasePrice", "每份增加金额", quote),
    html`<input id="publisherIncreasePrice" type="number" inputmode="decimal" min="${priceIncreaseCents.least / 100}"
  max="${priceIncreaseCents.most / 100}" step="0.1" value="${FIRST_INCREASE}" data-task-id="${task.id}">`,
    html`<small>单次加价 ${PRICE_INCREASES}</small>`,
  ]}</div>
  <div class="fine"><span>当前单价 <b id="publisherPriceOld">${yuan(unitRewardCents(task))}</b> →</span>
    <span>加价后单价 <b class="money" id="publisherPriceNew">${yuan(unitRewardCents(task) + increaseCents)}</b></span></div>
  ${bill(task, quote, "publisherPrice", html`加价赏金 <small>${charge.quantity}份 × ${yuan(increaseCents)}</small>`)}
  <small>加价名额＝当前剩余名额＋进行中＋待审核。已释放订单本身不再补差价，但其释放回剩余名额的名额会正常参与本次加价；已通过订单仍按原单价结算。${member_rejected + appealed > 0 && "复审、申诉中的订单不加价；如未通过而关闭，其名额不再开放，资金在任务结束时退回。"}</small>
</div>${payButtons(task, quote, "increase-price")}`;
}

/**
 * The price shown is today's, before any rise, in both dialogs.
 */
function taskLine(task: OwnTask): Markup {
  return html`<div class="summary middle">${[
    html`<span><small>当前任务</small><b>${task.bountyName || task.title}</b><small>任务编号 ${taskDisplayNo(task.id)}</small></span>`,
    html`<b class="money">${yuan(unitRewardCents(task))}<i class="fine">/份</i></b>`,
  ]}</div>`;
}

/**
 * A figure with a fault is never short: nobody should be sent to top up for something that can't
 * be bought.
 */
const isShort = ({ charge, fault }: Quote) => !fault && missingCents(charge.totalCents) > 0;

/** The way to more money stands where a keyboard leaves it in sight: right above the field in use. */
function fieldHead(fieldId: string, name: string, quote: Quote): Markup {
  return html`<div class="head"><label for="${fieldId}">${name}</label>${
    isShort(quote) &&
    html`<button type="button" class="link" data-mine-action="bounty-wallet">还差 ${yuan(missingCents(quote.charge.totalCents))} 去充值</button>`
  }</div>`;
}

/**
 * `ids` is the prefix that keeps the element ids of the two dialogs apart, as in
 * publisherIncreaseTotal and publisherPriceTotal.
 */
function bill(task: OwnTask, quote: Quote, ids: string, rewardName: Markup): Markup {
  const { rewardCents, feeCents, totalCents } = quote.charge;
  // An unknown balance shows as "--" and not as zero. The rest is held at 0: with 2000 cents in
  // the wallet and 5650 to pay it reads as nothing left, not as a debt.
  const after = isKnown("bounty") ? yuan(Math.max(0, balanceCents("bounty") - totalCents)) : "--";
  return html`<dl class="bill">
  <div><dt>${rewardName}</dt><dd id="${ids}Reward">${yuan(rewardCents)}</dd></div>
  <div><dt>平台服务费 <small>${frozenRate(task)}</small></dt><dd id="${ids}Service">${yuan(feeCents)}</dd></div>
  <div class="total"><dt>本次合计支付</dt><dd id="${ids}Total">${yuan(totalCents)}</dd></div>
</dl>
<div class="stats boxed publisher-payment ${isShort(quote) && "insufficient"}">
  <span><small>支付方式</small><b>悬赏钱包</b></span>
  <span><small>可用余额</small><b id="${ids}Wallet">¥${balanceText("bounty")}</b><small id="${ids}After">支付后 ${after}</small></span>
</div>`;
}

/** "月度会员 · 13%（沿用发布时费率）": the rate at which the task was paid, whatever its publisher's plan is today. */
function frozenRate({ publisherBenefitPlanId, publisherServiceFeeBps }: OwnTask): Markup {
  // The plan is looked up by the id kept on the task. If the list doesn't have it, because it is
  // not read yet or the plan is gone, a general name stands in.
  const plan = membershipPlans.value.find(({ planId }) => planId === publisherBenefitPlanId);
  const name = plan?.name ?? (publisherBenefitPlanId === "free" ? "普通用户" : "当前会员");
  const today = serviceFeeBps();
  // The remark appears only when today's rate is known and differs. Rates are in basis points, so
  // 1300 is written as 13%.
  const isKept = today !== undefined && today !== publisherServiceFeeBps;
  return html`${name} · ${(publisherServiceFeeBps ?? 0) / 100}%${isKept && html`<span>（沿用发布时费率）</span>`}`;
}

/**
 * Whatever stands in the way replaces the price as the button's label and disables it, so the
 * reason is read where one would press.
 */
function payButtons(task: OwnTask, quote: Quote, action: string): Markup {
  const obstacle = isShort(quote) ? "悬赏钱包余额不足" : quote.fault;
  const label = obstacle ?? `确认支付 ${yuan(quote.charge.totalCents)}`;
  return dialogButtons(confirmButton(task, action, label, !obstacle));
}

/**
 * The names in these selectors belong with the action names that the two dialogs pass to
 * `payButtons`; change them together.
 */
export const increaseActions: Action[] = [
  { control: '[data-publisher-dialog="increase"]', run: onTask(addSlots) },
  { control: '[data-publisher-dialog="increase-price"]', run: onTask(raisePrice) },
];

function addSlots(task: OwnTask) {
  // Count and sum are taken from the same charge, so the number of slots ordered always matches
  // the price sent with it.
  const { quantity, totalCents } = slotsQuote(task).charge;
  const bought = { additionalSlots: quantity, expectedChargeCents: totalCents };
  return pay(task, `加量（${quantity} 份）`, bought, `加量 ${quantity} 份`);
}

function raisePrice(task: OwnTask) {
  const { charge, increaseCents } = priceQuote(task);
  // The server is told the new price of a slot, not the rise: 200 cents raised by 50 is sent as
  // 250 cents written in yuan.
  const newUnitReward = plainYuan(unitRewardCents(task) + increaseCents);
  const bought = { newUnitReward, expectedChargeCents: charge.totalCents };
  const done = `${charge.quantity} 份统一提高 ${yuan(increaseCents)}`;
  return pay(task, `加价（每份 ${yuan(increaseCents)}）`, bought, done);
}

/** The sum on the button travels along: where it no longer holds, nothing is charged. */
async function pay(task: OwnTask, name: string, bought: { expectedChargeCents: number }, done: string) {
  // `name` contains the figure, so buying 10 slots and buying 20 have different scopes. `asSeen`
  // comes from `operateTask` and travels in the body beside the purchase.
  await operateTask(task, { prefix: "task-adjust", scope: [name], name }, (asSeen) =>
    api("POST /publisher/tasks/:id/adjust", { id: task.id, body: { ...asSeen, ...bought } }),
  );
  // Reached only once the write has come through; if it rejects, no success is reported.
  notify(`操作成功：${done}，已支付 ${yuan(bought.expectedChargeCents)}`);
}
