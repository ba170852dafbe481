/*
 * Shows the messages of platform staff as one thread, oldest at the top. The view draws from the
 * shared officialMessages, and its read fills them; after the first read that succeeds, the page
 * scrolls to the newest card.
 */
import type { OfficialMessage } from "../../contract/notifications";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { redrawNow } from "../shell/redraw";
import { openService } from "../shell/service-page";
import { typeLabel } from "./labels";
import { officialMessages } from "./official-messages";
import { backToCenter, threadHead } from "./parts";

export function openOfficialMessages() {
  // Belongs to this one opening. Later reads find it false and leave the reader's scroll position
  // alone; a read that fails leaves it true, so the next success still scrolls.
  let isOpening = true;
  openService({
    kind: "platform-notifications",
    title: "官方消息",
    draw: drawThread,
    async read() {
      await officialMessages.read();
      if (isOpening) showLatest();
      isOpening = false;
    },
  });
}

/** The thread is opened for its newest message, which stands at the end. */
function showLatest() {
  // The cards just read must be in the document before the last one is looked up. With no
  // messages, pop gives undefined and nothing scrolls.
  redrawNow();
  [...document.querySelectorAll(".message-official")].pop()?.scrollIntoView({ block: "nearest" });
}

function drawThread(): Markup {
  // The items come newest first. They are copied before being reversed, because reverse works in
  // place and would turn the shared list round, whose first item the message center shows as the
  // newest.
  const { items, unreadCount } = officialMessages.value;
  return html`${threadHead("message", "榕帆集官方", "官方人员联系用户的专属会话", items.length > 0 && (unreadCount > 0 ? `${unreadCount} 条未读` : "已读"))}
${whenRead(officialMessages, () =>
  items.length === 0
    ? html`<div class="empty"><i class="glyph">官</i><b>暂无官方消息</b>官方人员发来消息后，会在这里形成专属会话。</div>`
    : html`${[...items].reverse().map(card)}`,
)}
<footer class="summary message-channel"><i class="glyph plain">官</i><p><b>官方联系通道</b><small>这里只显示官方人员直接发给你的消息；任务、资金和订单通知请查看“消息通知”。</small></p></footer>
${backToCenter()}`;
}

/**
 * showLatest finds the cards by the class message-official.
 */
function card({ id, type, title, body, createdAt, readAt }: OfficialMessage): Markup {
  return html`<button type="button" class="card summary message-official ${!readAt && "unread"}" data-kvl-official-message-id="${id}">
  <i class="glyph ${readAt && "plain"}">${icon("message")}</i>
  <span><b>${title || "官方消息"} ${!readAt && html`<i class="flag pin">新消息</i>`}</b><span>${body}</span><small>${dotted(typeLabel(type), secondText(createdAt))}</small></span>
</button>`;
}
