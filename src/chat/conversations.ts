import type { TaskConversation } from "../../contract/conversations";
import { isRead, platform } from "../backend/platform";
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { redraw } from "../shell/redraw";
import { unreadBadge } from "./unread-counts";

export const conversationById = (id: string) =>
  platform.conversations.find((conversation) => conversation.id === id);

/** Puts a list in the place of the one last read, for the page that holds the app. */
export function setTaskConversations(items: TaskConversation[]) {
  platform.conversations = Array.isArray(items) ? [...items] : [];
  redraw();
}

export function conversationList(): Markup {
  if (platform.conversations.length === 0) {
    return isRead("conversations")
      ? html`<p class="kvl-real-empty">暂无任务会话<br>报名后，在任务详情点“联系TA”即可沟通</p>`
      : html`<p class="kvl-real-empty">正在加载…</p>`;
  }
  return html`<div class="kvl-task-conversation-list">${platform.conversations.map(taskConversationRow)}</div>`;
}

/** A conversation in a list. It looks the same everywhere, and a press opens it. */
function taskConversationRow({
  id,
  peer,
  taskTitle,
  lastMessage,
  unreadCount,
  updatedAt,
}: TaskConversation): Markup {
  const name = peer.displayName || peer.publicId || "任务用户";
  return html`<button type="button" class="row kvl-task-conversation-row" data-real-conversation="${id}">
  <i class="avatar kvl-task-conversation-avatar ${!peer.avatarUrl && "letter"}">${peer.avatarUrl ? html`<img src="${peer.avatarUrl}" alt="${name}" loading="lazy">` : [...name][0]}</i>
  <span class="kvl-task-conversation-copy"><b>${name}</b><small>${taskTitle || "任务会话"}</small><small>${lastMessage?.content || "暂无消息"}</small></span>
  <i class="end kvl-task-conversation-side"><small>${shortTimeText(lastMessage?.createdAt ?? updatedAt)}</small>${unreadBadge(unreadCount)}</i>
</button>`;
}
