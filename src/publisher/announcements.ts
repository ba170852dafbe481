/*
 * Shows the platform's announcements to publishers, with a ticker on the center's page, and the
 * public list of violations with its search. Both lists are read page by page, and the views are
 * opened in one page layer. The search runs on the device over the records read so far and fetches
 * older pages only when nothing matches. The module's `keyword` and `searching` tie its steps
 * together: after each page read, a running search compares its own keyword with the current one
 * and stops if they differ.
 */
import type { ContentItem } from "../../contract/content";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { onSearch } from "../common/search-field";
import { secondText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { topLayer } from "../shell/layers";
import { moreOf, whenRead } from "../shell/lists";
import { redraw } from "../shell/redraw";
import { pageOfViews } from "../shell/views";
import { barredMembersView } from "./barred-members";
import { emptyState, searchField } from "./parts";

const page = pageOfViews("publisherAnnouncementPage");

export const announcements = paged(({ before }) =>
  api("GET /content", { query: { type: "announcement", audience: "publisher", before } }),
);
export const violations = paged(({ before }) =>
  api("GET /content", { query: { type: "violation_notice", before } }),
);

export function startPublisherAnnouncements() {
  page.start();
  startTicker();
  const body = byId("publisherAnnouncementBody");
  onInside(byId("publisherPage"), "click", "[data-publisher-announcement-open]", openAnnouncements);
  onInside(body, "click", "[data-publisher-notice-section]", ({ dataset }) =>
    dataset.publisherNoticeSection === "blacklist" ? page.open(barredMembersView) : openViolationList(),
  );
  // The index counts in the list as drawn, and may point past its end if the list has changed
  // since. The view keeps the item itself, so a later read does not swap the text being shown.
  onInside(body, "click", "[data-publisher-announcement-index]", ({ dataset }) => {
    const item = announcements.items[Number(dataset.publisherAnnouncementIndex)];
    if (item) page.open({ kind: "announcement", title: "公告详情", draw: () => fullText(item) });
  });
  onSearch(body, "#publisherViolationSearch", (text) => {
    // It comes a moment after the last letter, and the page may have been left in that moment.
    if (page.shown()?.kind !== "violations") return;
    // Lower case, because matches compares it with lower-cased text.
    keyword = text.toLowerCase();
    if (!keyword) violations.rewind();
    redraw();
    // The redraw comes first, so that matches among the known records appear at once; older pages
    // are asked for only if there are none.
    searchOn();
  });
}

export function openAnnouncements() {
  page.open({ kind: "announcements", title: "悬赏主公告", draw: list, read: announcements.read });
}

export const closeAnnouncements = page.close;

const TICKER_MS = 4200;
/** Counts up for ever: taken modulo the number of announcements. */
let position = 0;

/** In the center money is paid; the announcements' own page keeps their words. */
function tickerText(): string {
  const { items, isRead, problem } = announcements;
  if (!isRead) return problem ? "点击查看" : "正在加载…";
  // With three announcements, position 4 shows the one at index 1. With none, the remainder is
  // NaN, the lookup gives undefined and the fallback text appears.
  const title = items[position % items.length]?.title ?? "暂无公告";
  return title.replace("资金冻结与退款", "支付与退款");
}

/**
 * The timer is never cleared, so this must run once only. The element is looked up at each tick
 * because a redraw may have replaced it. While the page is hidden or covered the position stands
 * still, so no announcement is skipped unseen.
 */
function startTicker() {
  setInterval(() => {
    const text = document.getElementById("publisherAnnouncementTickerText");
    if (!text || document.hidden || topLayer() !== byId("publisherPage")) return;
    position++;
    text.textContent = tickerText();
  }, TICKER_MS);
}

export function announcementBar(): Markup {
  return html`<button type="button" class="notice" data-publisher-announcement-open aria-label="打开悬赏主公告">${[
    html`${icon("megaphone")}公告<span id="publisherAnnouncementTickerText">${tickerText()}</span>`,
    icon("next", "small"),
  ]}</button>`;
}

/** "2026/8/18" */
const dayText = (iso: string) => secondText(iso).split(" ")[0];

function list(): Markup {
  const entry = (section: string, glyph: string, heading: string, text: string) =>
    html`<button type="button" class="row" data-publisher-notice-section="${section}">${[
      html`<i class="glyph plain">${icon(glyph)}</i>`,
      html`<span><b>${heading}</b><small>${text}</small></span>`,
      html`<i class="link">查看详情${icon("next", "small")}</i>`,
    ]}</button>`;
  const card = ({ publishedAt, title, summary }: ContentItem, index: number) =>
    html`<button type="button" class="card announcement-card" data-publisher-announcement-index="${index}">${[
      html`<small>${dayText(publishedAt)}</small>`,
      html`<b>${title}</b>`,
      html`<span class="fine">${summary}</span>`,
      html`<i class="link">查看更多${icon("next", "small")}</i>`,
    ]}</button>`;
  return html`<section class="card rows">
  ${entry("violations", "alert", "悬赏主违规公示", "查看违规ID、原因与店铺处罚状态")}
  ${entry("blacklist", "ban", "我的黑名单", "已拉黑会员不会再次报名你的悬赏")}
</section>${whenRead(announcements, () =>
    announcements.items.length > 0
      ? html`${announcements.items.map(card)}${moreOf(announcements)}`
      : emptyState("megaphone", "暂无公告", "平台发布后会显示在这里。"),
  )}`;
}

function fullText({ publishedAt, title, summary, content }: ContentItem): Markup {
  // Empty lines go before the numbering, so the numbers have no gaps: "a\n\nb" becomes 1、a and
  // 2、b. Without a content the summary is split instead.
  const lines = (content || summary).split("\n").filter((line) => line);
  return html`<article class="card announcement-card">${[
    html`<h2>${title}</h2>`,
    html`<small>${dotted("榕帆集运营团队", dayText(publishedAt))}</small>`,
    summary && html`<p class="note info">${summary}</p>`,
    lines.map((line, index) => html`<p>${index + 1}、${line}</p>`),
  ]}</article>
<p class="note">请以当前任务管理页显示的实时规则为准；如遇异常提交或私下交易，请及时保留证据。</p>`;
}

/**
 * What the violation list is searched for, in lower case; empty means no search. It outlives a
 * single drawing and is cleared when the view is left.
 */
let keyword = "";
/** The keyword for which older records are being read */
let searching = "";
/** Then the search waits for another press: a list of many years must not hold up the phone. */
const MOST_PAGES = 25;

function openViolationList() {
  page.open({
    kind: "violations",
    title: "悬赏主违规公示",
    read: readViolations,
    // Clearing the keyword also ends a search still under way, which finds it changed after its
    // current page.
    left() {
      keyword = "";
      violations.rewind();
    },
    // The spread copies the list's state as it is at this drawing, which is enough because each
    // redraw runs this again. Replacing `read` makes a read started from here carry on the search
    // as well.
    draw: () => html`${searchField("publisherViolationSearch", "违规ID查询")}
<div class="card fine"><p>1、发布悬赏前请仔细阅读《发布规则》后再进行发布，以防因不了解规则导致违规。</p><p>2、恶意审核、发布套路任务等违规行为，将受到平台处罚。</p></div>
<div id="publisherViolationList">${whenRead({ ...violations, read: readViolations }, violationRecords)}</div>`,
  });
}

async function readViolations() {
  // Read anew, the list would be asked for as far as the search has come.
  if (!keyword || !violations.isRead) await violations.read();
  searchOn();
}

function searchOn() {
  // Nobody waits for this search, so its failure is caught here; the redraw at its end still takes
  // place.
  if (keyword && matches().length === 0) void readToNextMatch().catch(() => {});
}

/** Without a keyword that is the next page. */
async function readToNextMatch() {
  const sought = keyword;
  // Reading stops as soon as there are more matches than this. If two are known and the next
  // stands on the third older page, three pages are read. Without a keyword every record matches,
  // so the first page that brings a record ends it.
  const known = matches().length;
  searching = sought;
  try {
    for (let pages = 0; pages < MOST_PAGES && violations.hasMore; pages++) {
      await violations.readMore();
      // Checked after each page, since the user may have typed on while it was being read.
      if (keyword !== sought || matches().length > known) return;
    }
  } finally {
    // A newer search may have put its own keyword here meanwhile, and the older one must not erase
    // it.
    if (searching === sought) searching = "";
    redraw();
  }
}

/**
 * The time is searched in the form in which it is shown, so a date can be typed as it is read. The
 * line breaks keep a keyword from matching across the end of one field and the start of the next.
 */
const matches = () =>
  violations.items
    .map((item) => ({ ...item, time: secondText(item.publishedAt) }))
    .filter(({ title, summary, content, time }) =>
      [title, summary, content, time].join("\n").toLowerCase().includes(keyword),
    );

function violationRecords(): Markup {
  const records = matches().map(
    ({ title, summary, content, time }) =>
      html`<div class="row" data-violation-record><span><b>${title}</b>${summary && html`<small>${summary}</small>`}<span class="fine lines">${content}</span><small>${time}</small></span></div>`,
  );
  // With a keyword the same button searches up to 25 further pages instead of reading one.
  const more = moreOf(
    { ...violations, readMore: readToNextMatch },
    { text: keyword ? "继续查找" : "加载更多" },
  );
  if (records.length > 0) return html`<section class="card rows">${records}</section>${more}`;
  // The first test is needed because both variables are empty when no search is running, and would
  // then count as equal.
  if (keyword && searching === keyword) return html`<p class="empty" role="status">正在查找…</p>`;
  // No match so far, but older pages remain: saying that nothing matches would be premature.
  if (more) return html`${more}`;
  return keyword
    ? emptyState("search", "没有匹配的公示", "换个关键词或清除搜索条件。")
    : emptyState("shield", "暂无违规公示", "平台公示的违规处罚会显示在这里。");
}
