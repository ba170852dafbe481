/*
 * Lists the stock of promotion tools that users hold, opens the history of one row, and changes a
 * quantity by a signed amount. A click on the adjust button finds its row by position in the
 * page's last reply and puts it in `adjusting`, which the drawer and the submit handler share. The
 * quantity in that row travels with the request as the expected one. After a refusal the row is
 * read again into the same object, so the open drawer shows the new figure and the next attempt is
 * based on it.
 */
import { toolNames } from "../../../rules/promotion";
import { ownCommerce } from "../../client/account";
import { api, type QueryOf, type ReplyOf } from "../../client/api";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { refresh } from "../../client/remote";
import { html } from "../../common/markup";
import { redraw } from "../../shell/redraw";
import { notify } from "../../shell/toast";
import { onConsole } from "../frame/console";
import { closeDrawer, type Drawer, openDetailDrawer, openDrawer } from "../frame/drawer";
import { actionForm, readAgainIfRefused } from "../frame/editors";
import { actorText, userLine, userText } from "../frame/exact-texts";
import { choiceFilter, filterForm, textFilter, textsOf } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, coded, firstPage, listOr, recordPager, row, table } from "../frame/parts";
import { withConcern } from "../frame/questions";
import { warning } from "../frame/records";
import { labelOf, timeText } from "../frame/texts";
import { fields, fixedField, historyQuery, reasonField, rowButtons } from "./parts";

type Filters = QueryOf<"GET /admin/inventory">;
type Stock = ReplyOf<"GET /admin/inventory">["items"][number];

export const inventoryPage = consolePage({
  mode: "inventory",
  loading: "正在读取推广库存的真实数据…",
  first: firstPage,
  ask: (query: Filters) => api("GET /admin/inventory", { query }),
  controls: filters,
  draw: ({ items, total }, state) =>
    card(
      {
        title: "推广库存",
        note: "调整只影响当前剩余库存，不回写历史订单、消费记录或任务推广快照",
        tag: `${total} 条`,
      },
      filters(state),
      table(
        ["用户", "账号状态", "库存类型", "当前数量", "更新时间", "操作"],
        items.map(cellsOf),
        "暂无匹配库存",
      ),
      recordPager("inventory", state, total),
    ),
});

function filters({ q, type }: Filters) {
  return filterForm(
    "data-phase6-inventory-filter",
    textFilter("q", "用户短号、手机号或昵称", q),
    choiceFilter("type", "全部工具", toolNames, type),
  );
}

/**
 * The position goes into the adjust button and later serves as an index into
 * `inventoryPage.value.items`, so rows must be drawn in the order of the reply. The history button
 * carries the user's id instead.
 */
function cellsOf({ user, userStatus, type, quantity, updatedAt }: Stock, position: number) {
  return [
    userLine(user),
    coded(userStatus),
    labelOf(toolNames, type),
    html`<b>${quantity}</b>${type === "top" && " 小时"}`,
    timeText(updatedAt),
    rowButtons("inventory", position, user.id),
  ];
}

/**
 * A negative number brings its own sign, so only the plus is added: 5 gives "+5" and -3 gives
 * "-3".
 */
const signed = (delta: number) => `${delta > 0 ? "+" : ""}${delta}`;

export function startInventory() {
  onConsole("click", "[data-phase6-inventory-adjust]", ({ dataset }) => {
    // The attribute holds text, so "2" becomes 2 and picks the third row. If the list has no such
    // row by now, the click does nothing.
    const stock = inventoryPage.value?.items[Number(dataset.phase6InventoryAdjust)];
    if (!stock) return;
    // `draw` looks up `shown.stock` each time it runs and does not hold on to the row itself. That
    // is why `readRow` can replace the stock and have the open form follow.
    const shown: Adjusting = {
      stock,
      drawer: { title: () => "调整推广库存", draw: () => adjustmentForm(shown.stock) },
    };
    adjusting = shown;
    openDrawer(shown.drawer);
  });
  onConsole("click", "[data-phase6-inventory-history]", ({ dataset }) =>
    openHistory(dataset.phase6InventoryHistory),
  );
}

/**
 * The default only covers a button without the attribute. The id is the user's, so one history can
 * hold several tools, and each entry names its own.
 */
function openHistory(id = "") {
  openDetailDrawer({
    title: "推广库存调整历史",
    ask: () => api("GET /admin/inventory/:id/history", { id, query: historyQuery }),
    draw: ({ items }) => [
      warning("历史记录不可修改或删除。"),
      html`<section class="kvl-admin-card">${listOr(
        items,
        ({ type, delta, quantityBefore, quantityAfter, reason, admin, createdAt }) =>
          row(
            `${labelOf(toolNames, type)} ${signed(delta)}`,
            html`${quantityBefore} → ${quantityAfter} · ${reason}<br>${actorText(admin)} · ${timeText(createdAt)}`,
          ),
        "暂无库存调整历史",
      )}</section>`,
    ],
  });
}

/** The row as its drawer shows it: the server refuses if the stock is another by now. Only then it is read again. */
interface Adjusting {
  stock: Stock;
  drawer: Drawer;
}

let adjusting: Adjusting | undefined;

/**
 * The key holds both user and type, so a reason begun for one tool does not turn up in the form
 * for another tool of the same user. The form and the write must use the same key.
 */
const draftOf = ({ user, type }: Pick<Stock, "user" | "type">) => `inventory ${user.id} ${type}`;

function adjustmentForm({ user, type, quantity }: Stock) {
  return [
    warning("此操作将真实改变用户当前库存，并产生通知和不可变审计。扣减后库存不得小于0。"),
    actionForm(
      html`data-phase6-inventory-adjust-form data-user-id="${user.id}" data-type="${type}" data-expected="${quantity}"`,
      "确认真实调整",
      fixedField("用户", "user", userText(user)),
      fixedField("库存类型", "type", `${labelOf(toolNames, type)}${type === "top" ? "（小时）" : ""}`),
      fixedField("当前数量", "quantity", quantity),
      fields.input(
        "调整数量",
        "delta",
        "",
        html`type="number" step="1" required placeholder="正数增加，负数扣减"`,
      ),
      reasonField(draftOf({ user, type })),
    ),
  ];
}

export const inventoryActions: Action[] = [
  { control: "[data-phase6-inventory-adjust-form]", on: "submit", run: adjust },
];

/**
 * The row is taken from `adjusting` once, at the start. If another row is opened while the request
 * is under way, this run still works on its own stock and drawer.
 */
async function adjust(form: HTMLElement) {
  const shown = adjusting;
  if (!shown) return;
  const { stock, drawer } = shown;
  const { delta: typed, reason = "" } = textsOf(form);
  // An empty field gives 0 and unreadable text gives NaN; both are falsy and stop at the next
  // line. A fraction loses its decimals, so 2.7 counts as 2 and 0.4 is refused as 0.
  const delta = Math.trunc(Number(typed));
  if (!delta) return notify("调整数量必须是非零整数");
  const question = `确认将该用户${labelOf(toolNames, stock.type)}库存调整 ${signed(delta)} 吗？`;
  // With 10 in stock and a change of -3 the administrator confirms "10 → 7". The 10 is the same
  // figure that is sent as `expectedQuantity`, so what was confirmed is what the server compares.
  const change = `数量：${stock.quantity} → ${stock.quantity + delta}`;
  if (!confirm(withConcern(question, `用户：${userText(stock.user)}`, change))) return;
  const wish = { userId: stock.user.id, type: stock.type, delta, expectedQuantity: stock.quantity, reason };
  // Handed to `keyedWrite` and also called at the end of this function. It names its own drawer,
  // as a different one may be open when the reply comes.
  const tidyUp = () => {
    closeDrawer(drawer);
    void refresh(inventoryPage, ownCommerce);
  };
  const isSame = ({ user, type }: Stock) => user.id === stock.user.id && type === stock.type;
  const readRow = async () => {
    await inventoryPage.read();
    // The row may have left the list, for example through the filter or the paging. Then the old
    // one stays, so the drawer still has something to draw.
    shown.stock = inventoryPage.value?.items.find(isSame) ?? stock;
    redraw();
  };
  // If this await rejects, neither the tidy-up nor the success message below is reached.
  await readAgainIfRefused(
    { read: readRow },
    keyedWrite(
      {
        prefix: "admin-inventory",
        scope: [[stock.user.id, stock.type], wish],
        name: "库存调整",
        draft: draftOf(stock),
        tidyUp,
      },
      (idempotencyKey) => api("POST /admin/inventory/adjustments", { body: { ...wish, idempotencyKey } }),
    ),
  );
  tidyUp();
  notify("推广库存已按真实数量调整");
}
