import type { ContentItem } from "../../contract/content";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { byId, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { dateTimeText } from "../common/time-text";
import { announcementCard, announcementText } from "../shell/announcement";
import { moreOf, whenRead } from "../shell/lists";
import { openService } from "../shell/service-page";
import { backToCenter } from "./parts";

const textsOf = (type: "announcement" | "violation_notice", audience?: "member") => ({
  type,
  list: paged(({ before }) => api("GET /content", { query: { type, audience, before } })),
});

/** What the platform publishes, by its entry in the message center */
const shelves = {
  violation: { ...textsOf("violation_notice"), title: "违规公示", itemTitle: "违规公示详情" },
  announcement: { ...textsOf("announcement", "member"), title: "系统公告", itemTitle: "公告详情" },
};

export function startContent() {
  onInside(byId("kvlRealServicePage"), "click", "[data-kvl-message-content]", ({ dataset }) => {
    const entry = dataset.kvlMessageContent === "announcement" ? "announcement" : "violation";
    const { type, list, itemTitle } = shelves[entry];
    const item = list.items.find(({ id }) => id === dataset.contentId);
    if (!item) return;
    openService({
      kind: `message-${type}-detail`,
      id: item.id,
      title: itemTitle,
      draw: () => fullText(item, entry),
    });
  });
}

type Entry = keyof typeof shelves;

export function openContentList(entry: Entry) {
  const { type, title, list } = shelves[entry];
  openService({
    kind: `message-${type}`,
    title,
    draw: () => drawList(entry),
    read: list.read,
    left: list.rewind,
  });
}

function drawList(entry: Entry): Markup {
  const { type, title, list } = shelves[entry];
  const card = (item: ContentItem, index: number) =>
    announcementCard(
      {
        date: dateTimeText(item.publishedAt),
        title: item.title || title,
        summary: [...(item.summary || item.content)].slice(0, 100).join(""),
      },
      html`data-kvl-message-content="${type}" data-index="${index}" data-content-id="${item.id}"`,
    );
  return html`${whenRead(
    list,
    () =>
      list.items.length === 0
        ? html`<p class="kvl-real-empty">暂无${title}</p>`
        : html`${list.items.map(card)}${moreOf(list)}`,
    "正在读取真实内容…",
  )}${backToCenter()}`;
}

function fullText(item: ContentItem, entry: Entry): Markup {
  const title = item.title || shelves[entry].itemTitle;
  return html`${announcementText({ ...item, title, date: dateTimeText(item.publishedAt) })}
<button type="button" class="btn quiet wide" data-kvl-message-entry="${entry}">返回列表</button>`;
}
