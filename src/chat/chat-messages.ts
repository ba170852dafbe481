/*
 * Builds the markup of the chat's list from a conversation and its thread. Received messages and
 * outgoing ones share the bubble's content but come from two sources, and those on their way stand
 * last. The data attributes written here are what the chat screen and the chat actions listen for,
 * so a renamed one must change there too.
 */
import type { ConversationMessage, TaskConversation } from "../../contract/conversations";
import type { ServerTask } from "../../contract/tasks";
import { taskDisplayNo } from "../../rules/task-number";
import { ownUserId, profile } from "../client/account";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { localDayKey, shortTimeText } from "../common/time-text";
import { whenRead } from "../shell/lists";
import { sendingMark } from "../shell/picture-form";
import { tileAddress } from "../shell/pictures";
import { rewardText } from "../tasks/applications";
import { avatarOf, publisherAvatar } from "../tasks/publishers";
import { taskById, taskIndexOf } from "../tasks/tasks";
import { peerOf } from "./conversations";
import { type Outgoing, outgoingOf } from "./outgoing";
import { isOwn, shownMessages, type Thread } from "./thread";

const WELCOME =
  "您好，这里是站内任务沟通会话。不同任务会以独立任务卡显示在同一会话中，请勿发送联系方式、验证码或进行私下交易。";

/** The items of the chat's list: the task, what has been said, and what is on its way. */
export function chatItems(conversation: TaskConversation, thread: Thread): Markup {
  // The task may be unknown, as when it stands in none of the lists; the card is then left out and
  // the rest is drawn as usual.
  const task = taskById(conversation.taskId);
  const messages = shownMessages(thread);
  const [ownAvatar, peerAvatar] = [
    avatar({ id: ownUserId(), avatarUrl: profile.value?.avatarUrl ?? "" }, "我"),
    avatar(peerOf(conversation), "对方"),
  ];
  return html`${task && html`<li class="chat-task">${taskCard(task)}</li>`}
<li class="note info">${WELCOME}</li>
${!thread.messages.isRead && html`<li>${whenRead(thread.messages, () => html``)}</li>`}
${messages.map(
  (message, position) =>
    html`<li class="chat-message ${isOwn(message) && "mine"}" data-key="${message.id}">${[
      timeLine(message, messages[position - 1]),
      isOwn(message) ? ownAvatar : peerAvatar,
      html`<div class="chat-bubble ${message.type}">${contentOf(message)}</div>`,
    ]}</li>`,
)}
${outgoingOf(thread).map((message) => html`<li class="chat-message mine" data-key="${message.key}">${ownAvatar}${onItsWay(message)}</li>`)}`;
}

const avatar = (person: Parameters<typeof avatarOf>[0], name: string) =>
  html`<img class="chat-avatar" src="${avatarOf(person)}" alt="${name}">`;

function taskCard(task: ServerTask): Markup {
  return html`<button type="button" class="summary middle" data-chat-task-index="${taskIndexOf(task.id)}" data-task-id="${task.id}">
  <span class="avatar"><img src="${publisherAvatar(task)}" alt=""></span>
  <span><b>${task.title}</b><small>${task.bountyName} · 任务编号 ${taskDisplayNo(task.id)}</small></span>
  <span class="end"><b class="money">＋<em>${rewardText(task)}</em>元</b><small class="link">查看任务${icon("next", "small")}</small></span>
</button>`;
}

/**
 * The longest gap between two messages that gets no time line, in milliseconds: 10 × 60,000 =
 * 600,000.
 */
const PAUSE_MS = 10 * 60_000;

/**
 * Measures from the message just before, not from the last time shown. Messages at 10:00, 10:08
 * and 10:16 get one time line, above the first; one at 10:27 gets another, as 11 minutes have
 * passed. A gap of exactly ten minutes gets none.
 */
function timeLine({ createdAt }: ConversationMessage, before: ConversationMessage | undefined) {
  if (before && Date.parse(createdAt) - Date.parse(before.createdAt) <= PAUSE_MS) return null;
  const text = shortTimeText(createdAt);
  return html`<time>${localDayKey(new Date(createdAt)) === localDayKey() ? `今天 ${text.slice(-5)}` : text}</time>`;
}

/**
 * Asks for no more than type and content, so that `onItsWay` can pass the local preview in place
 * of the content. A text is returned as a plain string.
 */
function contentOf({ type, content }: Pick<ConversationMessage, "type" | "content">) {
  if (type === "video") return html`<video src="${content}" controls playsinline preload="metadata"></video>`;
  if (type !== "image") return content;
  return html`<button type="button" data-chat-picture="${content}" aria-label="查看图片"><img src="${tileAddress(content)}" alt="图片"></button>`;
}

function onItsWay(message: Outgoing): Markup {
  const { type, preview, share } = message;
  // The mark over a picture or video needs a defined `share`; a text has its own words for that in
  // `sendingState`.
  return html`<div class="chat-bubble ${type} outgoing">${contentOf({ type, content: preview })}${share !== undefined && type !== "text" && sendingMark(share)}</div>
${sendingState(message)}`;
}

/** “发送中…” beside a text; the buttons for another try below whatever could not be sent */
export function sendingState({ key, type, share }: Outgoing): Markup {
  // Compared with undefined because a share of 0 still means that sending is under way. Only a
  // message without a share gets the buttons.
  if (share !== undefined)
    return html`${type === "text" && html`<small class="chat-sending">发送中…</small>`}`;
  return html`<p class="chat-failed">${[
    html`发送失败<button type="button" class="btn small" data-chat-drop="${key}">删除</button>`,
    html`<button type="button" class="btn small soft" data-chat-resend="${key}">重新发送</button>`,
  ]}</p>`;
}
