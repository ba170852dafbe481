/*
 * Draws the page that lists the user's disputes, split by direction into two paged lists with one
 * tab shown at a time. Opening the page reads both lists together; then chooseTab settles the
 * shared tab and draws again, and until then the page shows that it is loading. Clicks are caught
 * on the surrounding page element, so startDisputeList has to run once before the buttons of this
 * page, and the back buttons of the case and rules pages, do anything.
 */
import { DEFENSE_HOURS } from "../../rules/deadlines";
import { MOST_STATEMENTS } from "../../rules/disputes";
import { api } from "../client/api";
import { isRefusal } from "../client/api-error";
import { paged } from "../client/paged";
import { byId, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { dotted } from "../shell/dotted";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";
import { openService, servicePage } from "../shell/service-page";
import type { View } from "../shell/views";
import { openDisputeView } from "./dispute-view";
import { openDisputeRules } from "./rules-view";
import { directionTexts, disputeDeadlineText, hasEnded, type Listed, roleText, stagePill } from "./stages";

type Direction = Listed["direction"];

const listOf = (direction: Direction) => paged(({ before }) => readDisputes(direction, before));
const lists = { involved: listOf("involved"), sent: listOf("sent") };

/**
 * Holds just the pages read so far. Cases against the user come first, and chooseTab relies on
 * that order when both lists have a running case.
 */
export const listedDisputes = () => [...lists.involved.items, ...lists.sent.items];

/** None until both lists have told where a case is running, or at least where one is, or the user has chosen. */
let tab: Direction | undefined;

/** Some servers know only `all`, and refuse the other questions or answer them with all. */
async function readDisputes(direction: Direction, before: string | undefined) {
  const ask = (direction: "all" | Direction) => api("GET /order-disputes", { query: { direction, before } });
  // Only a refusal leads to the wider question; other errors are passed on, so a lost connection
  // does not cause a second request.
  const page = await ask(direction).catch((error) => (isRefusal(error) ? ask("all") : Promise.reject(error)));
  // An answer to "all" mixes both directions, so the other one is taken out here. The rest of the
  // page is kept as told, so a page may come out short or empty although more cases follow.
  return { ...page, items: page.items.filter((dispute) => dispute.direction === direction) };
}

const center: View = {
  kind: "rights-center",
  title: "申诉维权",
  draw: drawCenter,
  read: readLists,
  left() {
    tab = undefined;
  },
};

export const openDisputeCenter = () => openService(center);

/**
 * The tab is chosen even if a list could not be read, or the page would stay at its loading text.
 * The failure still reaches the caller.
 */
function readLists() {
  return readTogether(lists.involved, lists.sent).finally(chooseTab);
}

/**
 * The lists may arrive after the user has gone to another page; a tab set then would outlast the
 * reset in left(). A tab already chosen is kept. Otherwise the first running case decides: with
 * only ended cases against the user and a running one sent by them, "sent" opens. Without a
 * running case the first case decides, and without any case it is "involved".
 */
function chooseTab() {
  if (servicePage.shown()?.kind !== center.kind) return;
  const cases = listedDisputes();
  tab ??= (cases.find((dispute) => !hasEnded(dispute)) ?? cases[0])?.direction ?? "involved";
  redraw();
}

export function startDisputeList() {
  const page = byId("kvlRealServicePage");
  onInside(page, "click", "[data-kvl-rights-tab]", ({ dataset }) => {
    tab = dataset.kvlRightsTab === "sent" ? "sent" : "involved";
    redraw();
  });
  onInside(page, "click", "[data-kvl-rights-case]", ({ dataset }) =>
    openDisputeView(dataset.kvlRightsCase ?? ""),
  );
  onInside(page, "click", "[data-kvl-rights-rules]", openDisputeRules);
  // Answers the back buttons of both the rules page and the case page, which have no handler of
  // their own for them.
  onInside(page, "click", "[data-kvl-rights-back], [data-kvl-rights-case-back]", () =>
    openService(center, { replaces: true }),
  );
}

function drawCenter(): Markup {
  // Comes from the counts told with the first page, not from the number of loaded items, which
  // grows with paging. Before that page is read it shows "--", while a count of 0 shows as 0.
  const count = tab && lists[tab].first?.counts[tab];
  return html`<section class="card stack">
  <header class="summary middle"><div><h2>任务订单辩诉</h2><small>每起争议对应一笔任务订单，全流程留痕</small></div><button type="button" class="btn small" data-kvl-rights-rules>规则说明</button></header>
  <dl class="dispute-facts boxed"><div><dt>争议订单</dt><dd>${count ?? "--"}笔</dd></div><div><dt>答辩规则</dt><dd>${dotted(`${DEFENSE_HOURS}小时`, `每方${MOST_STATEMENTS}次`)}</dd></div></dl>
</section>
<nav class="chips" aria-label="争议方向">${Object.entries(directionTexts).map(
    ([direction, text]) =>
      html`<button type="button" class="chip ${direction === tab && "on"}" aria-pressed="${String(direction === tab)}" data-kvl-rights-tab="${direction}">${text}</button>`,
  )}</nav>
<p class="note info">被举报方须在${DEFENSE_HOURS}小时内提交文字说明和截图证据；超时未答辩，系统按订单角色自动判定。</p>
${tab ? drawList(tab) : html`<p class="empty" role="status">正在加载…</p>`}`;
}

function drawList(direction: Direction): Markup {
  const list = lists[direction];
  return whenRead(list, () =>
    list.items.length > 0
      ? html`${list.items.map(disputeCard)}${moreOf(list)}`
      : html`<div class="card empty"><b>当前没有争议订单</b><div>${direction === "involved" ? "暂无举报你的任务订单" : "你还没有发起订单举报"}</div><small>产生订单举报后，会在这里进入${DEFENSE_HOURS}小时辩诉流程。</small></div>`,
  );
}

function disputeCard(dispute: Listed): Markup {
  return html`<button type="button" class="card dispute-card type-fixed" data-kvl-rights-case="${dispute.id}">
  <span class="dispute-line"><b>${dispute.taskTitle}</b>${stagePill(dispute)}</span>
  <small>任务订单 ${dispute.orderNo}</small>
  <small>${dotted(`当前身份 ${roleText(dispute)}`, dispute.direction === "involved" ? "被举报方" : "发起方")}</small>
  <span class="copy short">争议原因：${dispute.reason}</span>
  <span class="dispute-line fine"><span class="${!hasEnded(dispute) && "countdown"}">${disputeDeadlineText(dispute)}</span><span>进入辩诉 ›</span></span>
</button>`;
}
