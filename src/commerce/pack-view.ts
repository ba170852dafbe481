/*
 * Draws the page on which a refresh or top pack is bought and used on the member's own tasks.
 * `packView` ties its parts to shared sources: stock to `ownCommerce`, offers to `products`, the
 * task list to `activeTasks`. The tiles and the buy button both ask `chosenPack`, so the marked
 * tile and the price on the button belong to the same product. Buttons carry data attributes that
 * name the action, the product or the task.
 */
import type { Product } from "../../contract/commerce";
import type { OwnTask } from "../../contract/tasks";
import { yuanText } from "../../rules/money";
import { taskDisplayNo } from "../../rules/task-number";
import { ownCommerce } from "../client/account";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { html } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import {
  hiddenText,
  isHidden,
  ownTask,
  promotionProblem,
  readOwnTasks,
  statusText,
} from "../publisher/own-tasks";
import { dotted } from "../shell/dotted";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { isTopped } from "../tasks/tasks";
import { balanceText, wallet } from "../wallet/wallet";
import { activePlanName, type PackKind, packWords, usableText } from "./holdings";
import {
  choiceAttributes,
  chosenPack,
  offerNotices,
  packPriceCents,
  packsOf,
  price,
  products,
  recordButton,
} from "./offers";

/** The own tasks on which a pack can be used at once */
const activeTasks = paged(({ before }) =>
  readOwnTasks(
    api("GET /publisher/tasks", { query: { status: "active", before, limit: 20 } }),
    ({ items }) => items,
  ),
);

/**
 * The pages of both kinds share the one `activeTasks` list, since it is made outside this
 * function; its `rewind` is handed over as `left`.
 */
export const packView = (kind: PackKind): View => ({
  kind,
  title: packWords[kind].pack,
  headButton: recordButton("使用记录"),
  // Each `whenRead` names the one source its part needs. The wallet row stands outside them and is
  // drawn whatever the state of the others.
  draw: () => html`${whenRead(ownCommerce, () => stock(kind))}
<section class="card rows"><div class="row">${[
    html`<span><small>悬赏钱包余额</small><b>¥${balanceText("bounty")}</b></span>`,
    html`<button type="button" class="btn small" data-commerce-action="open-bounty-wallet">查看流水</button>`,
  ]}</div></section>
${whenRead(products, () => offer(kind))}${whenRead(activeTasks, () => ownTasks(kind))}`,
  foot: () => buyButton(kind),
  read: () => readTogether(products, ownCommerce, wallet, activeTasks),
  left: activeTasks.rewind,
});

function stock(kind: PackKind) {
  const { measure, unit } = packWords[kind];
  return html`<section class="card commerce-hero">${[
    html`<header class="head"><div><small>当前可用${measure}</small><b>${usableText(kind)} ${unit}</b></div><span class="pill">${activePlanName()}</span></header>`,
    html`<p>${offerNotices[kind]}</p>`,
  ]}</section>`;
}

function offer(kind: PackKind) {
  const { measure, unit, pack } = packWords[kind];
  const packs = packsOf(kind);
  // The chosen tile is found by identity, not by id. This works because `packsOf` filters the same
  // `products.value` on each call and so returns the same objects; copying products there would
  // leave no tile marked.
  const card = (product: Product) =>
    html`<button type="button" ${choiceAttributes(product === chosenPack(kind))} data-${kind}-package="${product.id}">${[
      html`<b>${product.quantity}${unit}</b>`,
      price(packPriceCents(product)),
      html`<small>平台售价</small>`,
      __DEMONSTRATION__ && savingMark(product),
    ]}</button>`;
  return html`<section class="card"><header class="head"><h2>选择${measure}</h2><small>价格以平台在售商品为准</small></header>
${packs.length > 0 ? html`<div class="tiles commerce-packs">${packs.map(card)}</div>` : html`<p class="empty">暂无在售的${pack}</p>`}</section>
<p class="fine">${offerNotices[kind]} 购买款从悬赏钱包扣除，扣款与库存入账在同一笔事务中完成。</p>`;
}

/**
 * A price of 1000 cents sold at 800 gives a badge for 200 saved cents. With no saving the result
 * is false instead of a badge.
 */
function savingMark(pack: Product) {
  const savedCents = pack.priceCents - packPriceCents(pack);
  return savedCents > 0 && html`<i class="flag pin">省¥${yuanText(savedCents)}</i>`;
}

function buyButton(kind: PackKind) {
  const pack = chosenPack(kind);
  // Until the products are read there is no pack, and a price of ¥0 would look like a real offer,
  // so the label leaves the amount out. In both cases the button is disabled while no pack is
  // found.
  const label = products.isRead ? `确认购买 · ¥${yuanText(pack ? packPriceCents(pack) : 0)}` : "确认购买";
  return html`<button type="button" class="btn primary wide" data-commerce-action="buy-${kind}" ${!pack && html`disabled`}>${label}</button>`;
}

function ownTasks(kind: PackKind) {
  if (activeTasks.items.length === 0) {
    return html`<div class="empty"><i class="glyph plain" aria-hidden="true">单</i><b>暂无展示中的任务</b>发布并通过审核、处于展示中的本人任务才会出现在这里</div>`;
  }
  // The row names what stands in the way, such as no slots left, but only `promotionProblem`
  // decides whether the button can be pressed.
  const row = (task: OwnTask) =>
    html`<div class="row">${[
      html`<span>${[
        html`<b>${taskName(task)}</b>`,
        html`<small>${dotted(
          `任务编号：${taskDisplayNo(task.id)}`,
          statusText(task),
          isHidden(task) && hiddenText(task),
          task.availableSlots === 0 && "名额已满",
          isTopped(task) && `置顶至${shortTimeText(task.toppedUntil)}`,
        )}</small>`,
      ]}</span>`,
      html`<button type="button" class="btn soft small" data-use-${kind}="${task.id}" ${promotionProblem(task) && html`disabled`}>立即${packWords[kind].verb}</button>`,
    ]}</div>`;
  // `ownTask` is asked for each id first, and the listed item serves only where it finds none. The
  // dialog in `askForUse` picks its task in the same way.
  return html`<section class="card rows">${[
    html`<header class="head"><h2>立即用于我的任务</h2><small>只展示展示中的任务</small></header>`,
    activeTasks.items.map((task) => row(ownTask(task.id) ?? task)),
  ]}</section>${moreOf(activeTasks)}`;
}

/**
 * `||` rather than `??`, so an empty bounty name also gives way to the title, and an empty title
 * to the fixed text.
 */
export const taskName = ({ bountyName, title }: OwnTask) => bountyName || title || "未命名任务";
