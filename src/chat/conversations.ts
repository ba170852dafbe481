import type { TaskConversation } from "../../contract/conversations";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { html, type Markup } from "../common/markup";
import { shortTimeText } from "../common/time-text";
import { unreadBadge } from "../shell/badge";
import { moreOf, whenRead } from "../shell/lists";

export const conversations = paged(({ before }) => api("GET /conversations", { query: { before } }));

export const conversationById = (id: string | undefined) =>
  conversations.items.find((conversation) => String(conversation.id) === id);

export const conversationCount = () => conversations.first?.total ?? 0;
export const unreadInConversations = () => conversations.first?.unreadCount ?? 0;

/** Asks for one number, and for the list only when that has changed: so rows and badges always agree. */
export async function readConversationNews() {
  const { count } = await api("GET /conversations/unread-count");
  if (count !== conversations.first?.unreadCount) await conversations.read();
}

/** All conversations, as one page */
export function counted(items: TaskConversation[]) {
  const unreadCount = items.reduce((sum, conversation) => sum + (conversation.unreadCount || 0), 0);
  return { items, nextBefore: null, total: items.length, unreadCount };
}

/** Puts a list in the place of the one last read, for the page that holds the app. */
export function setTaskConversations(given: TaskConversation[]) {
  conversations.set(counted(Array.isArray(given) ? given.filter(Boolean) : []));
}

export function conversationList(): Markup {
  return whenRead(conversations, () =>
    conversations.items.length === 0
      ? html`<p class="kvl-real-empty">暂无任务会话<br>报名后，在任务详情点“联系TA”即可沟通</p>`
      : html`<div class="kvl-task-conversation-list">${conversations.items.map(taskConversationRow)}</div>${moreOf(conversations)}`,
  );
}

/** What a host has put in the list may lack the other side, and has older names beside. */
type Given = Pick<TaskConversation, "id"> & {
  peer?: Partial<TaskConversation["peer"]> & { avatar?: string };
  peerAvatarUrl?: string;
  unread_count?: number;
  lastMessage?: { createdAt?: string; sentAt?: string };
};

/** The other side as it is drawn */
export function peerOf({ id, peer, peerAvatarUrl }: Given) {
  return {
    id: String(peer?.id ?? peer?.publicId ?? id),
    name: peer?.displayName || peer?.publicId || "任务用户",
    avatarUrl: peer?.avatarUrl || peer?.avatar || peerAvatarUrl || "",
    verified: peer?.verified === true,
  };
}

/** A conversation in a list. It looks the same everywhere, and a press opens it. */
function taskConversationRow(conversation: TaskConversation & Given): Markup {
  const { id, taskTitle, lastMessage, createdAt, updatedAt } = conversation;
  const { name, avatarUrl } = peerOf(conversation);
  const times = [lastMessage?.createdAt, lastMessage?.sentAt, updatedAt, createdAt];
  return html`<button type="button" class="row kvl-task-conversation-row" data-real-conversation="${id}">
  <i class="avatar kvl-task-conversation-avatar ${!avatarUrl && "letter"}">${avatarUrl ? html`<img src="${avatarUrl}" alt="${name}" loading="lazy">` : [...name][0]}</i>
  <span class="kvl-task-conversation-copy"><b>${name}</b><small>${taskTitle || "任务会话"}</small><small>${lastMessage?.content || "暂无消息"}</small></span>
  <i class="end kvl-task-conversation-side"><small>${shortTimeText(times.find((time) => Date.parse(time ?? "")))}</small>${unreadBadge(conversation.unreadCount ?? conversation.unread_count)}</i>
</button>`;
}
