/*
 * Lists what a member has bought or used, newest first by its heading, with one view for each
 * shelf. `recordView` pages through the records of its type, `row` draws each from its order or
 * else from its use, and `deltaText` words the amount used.
 */
import type { CommerceRecord } from "../../contract/commerce";
import { yuanText } from "../../rules/money";
import { HOUR_SECONDS } from "../../rules/promotion";
import { taskDisplayNo } from "../../rules/task-number";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { html } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { moreOf, whenRead } from "../shell/lists";
import type { View } from "../shell/views";
import { topHoursText } from "./holdings";

/**
 * The keys do more than pick a title: they form the type `Shelf` and are sent to the server as the
 * query's `type`.
 */
const titles = { membership: "会员购买记录", refresh: "刷新使用记录", top: "置顶使用记录" };

export type Shelf = keyof typeof titles;

export function recordView(type: Shelf): View {
  // Made inside the function, so each view has its own list and paging.
  const records = paged(({ before }) => api("GET /commerce/records", { query: { type, before } }));
  const list = () =>
    records.items.length > 0
      ? html`<section class="card rows"><header class="head"><h2>${titles[type]}</h2><small>按时间倒序</small></header>${records.items.map((record) => row(record, type))}</section>${moreOf(records)}`
      : html`<div class="empty"><i class="glyph plain" aria-hidden="true">录</i><b>暂无记录</b>真实购买或使用后会在这里生成记录</div>`;
  return {
    kind: `records-${type}`,
    title: titles[type],
    draw: () => whenRead(records, list),
    read: records.read,
  };
}

function row({ title, createdAt, order, use }: CommerceRecord, type: Shelf) {
  // An order goes before a use. A record with neither shows just its title and time.
  const about = order
    ? [`订单号：${order.orderNo}`, order.paymentMethod === "wallet" ? "悬赏钱包支付" : "支付宝支付"]
    : use
      ? [`任务ID：${taskDisplayNo(use.taskId)}`, use.taskTitle]
      : [];
  const end = order
    ? html`<b>¥${yuanText(order.amountCents)}</b><small>已支付</small>`
    : use && html`<b>${deltaText(use.delta, type)}</b>`;
  return html`<div class="row"><span><b>${title}</b><small>${dotted(shortTimeText(createdAt), ...about)}</small></span><span class="end">${end}</span></div>`;
}

/**
 * Refreshes are counted in times, top time in seconds. A delta of -1 gives "-1次"; for top, half of
 * `HOUR_SECONDS` given back reads "+0.5小时".
 */
export function deltaText(delta: number, type: Shelf): string {
  if (type !== "top") return `${delta < 0 ? "-" : "+"}${Math.abs(delta)}次`;
  if (delta < 0) return `-${topHoursText(-delta)}小时`;
  // A pause gives back some seconds less than the hours that were used.
  return `+${(delta / HOUR_SECONDS).toFixed(1)}小时`;
}
