import type { TaskConversation } from "../../contract/conversations";
import { api } from "../backend/api";
import { remote } from "../backend/remote";
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { whenRead } from "../shell/lists";
import { unreadBadge } from "./unread-counts";

export const conversations = remote(async () => (await api("GET /conversations")).items, []);

export const conversationById = (id: string) =>
  conversations.value.find((conversation) => conversation.id === id);

/** Puts a list in the place of the one last read, for the page that holds the app. */
export function setTaskConversations(items: TaskConversation[]) {
  conversations.set(Array.isArray(items) ? [...items] : []);
}

export function conversationList(): Markup {
  return whenRead(conversations, () =>
    conversations.value.length === 0
      ? html`<p class="kvl-real-empty">暂无任务会话<br>报名后，在任务详情点“联系TA”即可沟通</p>`
      : html`<div class="kvl-task-conversation-list">${conversations.value.map(taskConversationRow)}</div>`,
  );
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
