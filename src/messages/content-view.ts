/*
 * Shows the platform's published texts, violation notices and announcements, as lists and as full
 * articles on the shared service page. One table maps each entry name to its content type, list
 * and titles, and the opening and drawing functions start from it. A click on a card finds its
 * text in the list already read, so opening an article sends no request.
 */
import type { ContentItem } from "../../contract/content";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { announcements as publisherAnnouncements, violations } from "../publisher/announcements";
import { rules } from "../publisher/rules";
import { moreOf, whenRead } from "../shell/lists";
import { openService } from "../shell/service-page";
import { backToCenter } from "./parts";

const announcements = paged(({ before }) =>
  api("GET /content", { query: { type: "announcement", audience: "member", before } }),
);

/** What the platform publishes, by its entry in the message center */
const shelves = {
  violation: { type: "violation_notice", list: violations, title: "违规公示", itemTitle: "违规公示详情" },
  announcement: { type: "announcement", list: announcements, title: "系统公告", itemTitle: "公告详情" },
};

/** All that has been read. An announcement may be for members, for publishers or for both. */
export function textsForHosts() {
  // Texts are keyed by id, because one meant for both audiences is in both lists. Members' a, b
  // and publishers' b, c give a, b, c, where b keeps its place but is the publishers' copy.
  const all = [...announcements.items, ...publisherAnnouncements.items];
  return {
    announcement: [...new Map(all.map((text) => [text.id, text])).values()],
    rule: rules.items,
    violation_notice: violations.items,
  };
}

export function startContent() {
  onInside(byId("kvlRealServicePage"), "click", "[data-kvl-message-content]", ({ dataset }) => {
    // Cards carry the content type, not the entry name. The two agree for announcements;
    // "violation_notice" falls to the other branch and becomes "violation".
    const entry = dataset.kvlMessageContent === "announcement" ? "announcement" : "violation";
    const { type, list, itemTitle } = shelves[entry];
    const item = list.items.find(({ id }) => id === dataset.contentId);
    if (!item) return;
    openService({
      kind: `message-${type}-detail`,
      id: item.id,
      title: itemTitle,
      // The article is drawn from the item found at the click, so it does not depend on the list
      // afterwards.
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
  // Spreading the text splits it by code points, so the cut at 100 cannot halve a character that
  // takes two UTF-16 units, such as an emoji.
  const card = (item: ContentItem, index: number) =>
    html`<button type="button" class="card announcement-card" data-kvl-message-content="${type}" data-index="${index}" data-content-id="${item.id}">${[
      html`<b>${item.title || title}</b>`,
      html`<small>${secondText(item.publishedAt)}</small>`,
      html`<span class="fine">${[...(item.summary || item.content)].slice(0, 100).join("")}</span>`,
      html`<i class="link">查看全文${icon("next", "small")}</i>`,
    ]}</button>`;
  // The way back stands outside whenRead, so it is there whether or not the list has been read.
  return html`${whenRead(
    list,
    () =>
      list.items.length === 0
        ? html`<p class="kvl-real-empty">暂无${title}</p>`
        : html`${list.items.map(card)}${moreOf(list)}`,
    "正在读取真实内容…",
  )}${backToCenter()}`;
}

/**
 * The return button carries the entry name, unlike the cards, which carry the type.
 */
function fullText({ title, publishedAt, summary, content }: ContentItem, entry: Entry): Markup {
  return html`<article class="card announcement-card">${[
    html`<h2>${title || shelves[entry].itemTitle}</h2>`,
    html`<small>${secondText(publishedAt)}</small>`,
    summary && html`<p class="note info">${summary}</p>`,
    html`<p class="lines">${content}</p>`,
  ]}</article>
<button type="button" class="btn quiet wide" data-kvl-message-entry="${entry}">返回列表</button>`;
}
