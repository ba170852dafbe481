import type { ServerTask } from "../../contract/tasks";
import { BARRED_WORDS_REFUSAL, hasBarredWord } from "../../rules/barred-words";
import { ownUserId, profile } from "../backend/account";
import { api } from "../backend/api";
import { session } from "../backend/session";
import { byId, icon, isShown, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { localDayKey, shortTimeText } from "../common/time-text";
import { openDetail } from "../detail/detail-screen";
import { closeLayer, openLayer, topLayer } from "../shell/layers";
import { openPicture } from "../shell/picture-viewer";
import { dataUrlOf, openPicker } from "../shell/pictures";
import { drawsItself } from "../shell/redraw";
import { showToast } from "../shell/toast";
import { avatarOf, publisherAvatar } from "../tasks/publishers";
import { rewardText, syncTask, taskById, taskDisplayNo } from "../tasks/tasks";
import { draft, keepDraft, markSeen, readThread, send, sendDraft, startThread, thread } from "./chat";
import { conversationById, conversations } from "./conversations";

export function startChat() {
  const chat = byId("chat");
  drawsItself(chat, drawChat);
  byId("chatBack").addEventListener("click", closeChat);
  byId("chatInput").addEventListener("input", ({ target }) => keepDraft((target as HTMLInputElement).value));
  onInside(chat, "click", "[data-chat-task-index]", ({ dataset }) => openDetail(dataset.taskId ?? ""));
  onInside(chat, "click", "[data-chat-picture]", ({ firstElementChild }) =>
    openPicture((firstElementChild as HTMLImageElement).src, "图片查看"),
  );
  byId("chatImageButton").addEventListener("click", () => showMediaMenu(!isShown(byId("chatMediaMenu"))));
  for (const kind of ["Image", "Video"]) {
    byId(`chatPick${kind}`).addEventListener("click", () => {
      showMediaMenu(false);
      openPicker(`chat${kind}Upload`);
    });
  }
  followEnd();
  document.addEventListener("visibilitychange", readAgain);
}

/** Opens a conversation over whatever is on the screen; leaving it leads back there. */
export async function openConversation(conversationId: string) {
  await readThread(conversationId, (_id, messages) => {
    startThread(conversationId, messages);
    followsEnd = true;
    showMediaMenu(false);
    openLayer(byId("chat"));
    byId("chatInput").focus({ preventScroll: true });
  });
  window.clearInterval(reading);
  reading = window.setInterval(readAgain, READ_AGAIN_MS);
  // Without its card the conversation still works.
  await rememberTaskOf(conversationId).catch(() => {});
}

export async function openChatWithPublisher(taskId: string) {
  const task = taskById(taskId);
  if (!task) return;
  const { conversation } = await api("POST /conversations", {
    body: { taskId: task.id, peerId: task.publisherId },
  });
  const others = conversations.value.filter(({ id }) => id !== conversation.id);
  conversations.set([conversation, ...others]);
  await openConversation(conversation.id);
}

/** What is typed in the composer. The server refuses barred words too. */
export async function sendTyped() {
  const text = draft().trim();
  if (!text) return;
  if (hasBarredWord(text)) return showToast(BARRED_WORDS_REFUSAL);
  followsEnd = true;
  await sendDraft();
}

const media = {
  chatImageUpload: { type: "image", name: "图片", megabytes: 8 },
  chatVideoUpload: { type: "video", name: "视频", megabytes: 30 },
} as const;

export async function sendMedia(picker: HTMLInputElement) {
  const file = picker.files?.[0];
  if (!file) return;
  const { type, name, megabytes } = media[picker.id as keyof typeof media];
  if (file.size > megabytes * 1024 * 1024) return showToast(`${name}不能超过${megabytes}MB`);
  const button = byId("chatImageButton");
  button.classList.add("busy");
  try {
    const content = await dataUrlOf(file).catch(() => {
      throw new Error(`${name}读取失败，请重新选择`);
    });
    followsEnd = true;
    await send(type, content, `${file.name}:${file.size}:${file.lastModified}`);
    showToast(`${name}已发送`);
  } finally {
    button.classList.remove("busy");
  }
}

function closeChat() {
  window.clearInterval(reading);
  showMediaMenu(false);
  closeLayer(byId("chat"));
}

/** A publisher's own task, or one that has ended, is in none of the lists that the app reads. */
async function rememberTaskOf(conversationId: string) {
  const taskId = conversationById(conversationId)?.taskId;
  if (!taskId || taskById(taskId)) return;
  await syncTask(taskId);
  drawChat();
}

const READ_AGAIN_MS = 3000;
let reading = 0;

const isLookedAt = () =>
  topLayer() === byId("chat") && document.visibilityState === "visible" && session() !== null;

async function readAgain() {
  if (!isLookedAt()) return;
  // Without an answer the next reading is soon enough.
  await readThread(thread.conversationId).catch(() => {});
  markShown();
}

/** Whether the newest messages are in view. Then the thread stays at its end when more come. */
let followsEnd = true;

function followEnd() {
  const main = byId("chatMain");
  main.addEventListener("scroll", () => {
    followsEnd = main.scrollHeight - main.scrollTop - main.clientHeight < 48;
    markShown();
  });
  // Pictures and videos get their height late, and a keyboard takes some of the room.
  for (const type of ["load", "loadedmetadata"]) main.addEventListener(type, scrollToEnd, { capture: true });
  window.addEventListener("resize", scrollToEnd);
}

function scrollToEnd() {
  const main = byId("chatMain");
  if (followsEnd) main.scrollTop = main.scrollHeight;
}

function markShown() {
  if (followsEnd && isLookedAt()) void markSeen();
}

function showMediaMenu(isOpen: boolean) {
  show(byId("chatMediaMenu"), isOpen);
  byId("chatImageButton").setAttribute("aria-expanded", String(isOpen));
  scrollToEnd();
}

function drawChat() {
  const conversation = conversationById(thread.conversationId);
  const peer = conversation?.peer;
  byId("chatPublisherName").textContent = peer?.displayName || peer?.publicId || "任务用户";
  byId("chatPublisherState").textContent = `${peer?.verified ? "已实名" : "未实名"} · 站内会话`;
  const task = conversation && taskById(conversation.taskId);
  drawItems([
    ...(task ? [{ key: "task", look: "chat-task", markup: taskCard(task) }] : []),
    { key: "welcome", look: "note info", markup: html`${WELCOME}` },
    ...thread.messages.map((message, position) => ({
      key: message.id,
      look: message.senderId === ownUserId() ? "chat-message mine" : "chat-message",
      markup: html`${startsAnew(position) && html`<time>${timeLine(message.createdAt)}</time>`}${bubble(message)}`,
    })),
  ]);
  const input = byId<HTMLInputElement>("chatInput");
  if (input.value !== draft()) input.value = draft();
  scrollToEnd();
  markShown();
}

const WELCOME =
  "您好，这里是站内任务沟通会话。不同任务会以独立任务卡显示在同一会话中，请勿发送联系方式、验证码或进行私下交易。";

/** Draws each item for itself, so that a video plays on when a message arrives. */
function drawItems(items: { key: string; look: string; markup: Markup }[]) {
  const list = byId("chatMessages");
  const drawn = new Map([...list.children].map((item) => [(item as HTMLElement).dataset.key, item]));
  items.forEach(({ key, look, markup }, position) => {
    const item = (drawn.get(key) as HTMLElement | undefined) ?? document.createElement("li");
    item.dataset.key = key;
    item.className = look;
    draw(item, markup);
    if (list.children[position] !== item) list.insertBefore(item, list.children[position] ?? null);
  });
  while (list.children.length > items.length) list.lastElementChild?.remove();
}

function taskCard(task: ServerTask): Markup {
  return html`<button type="button" class="summary middle" data-chat-task-index data-task-id="${task.id}">
  <span class="avatar"><img src="${publisherAvatar(task)}" alt=""></span>
  <span><b>${task.title}</b><small>${task.bountyName} · 任务编号 ${taskDisplayNo(task.id)}</small></span>
  <span class="end"><b class="money">＋<em>${rewardText(task)}</em>元</b><small class="link">查看任务${icon("next", "small")}</small></span>
</button>`;
}

const PAUSE_MS = 10 * 60_000;

function startsAnew(position: number): boolean {
  const [before, message] = [thread.messages[position - 1], thread.messages[position]];
  return !before || !message || Date.parse(message.createdAt) - Date.parse(before.createdAt) > PAUSE_MS;
}

function timeLine(createdAt: string): string {
  const text = shortTimeText(createdAt);
  return localDayKey(new Date(createdAt)) === localDayKey() ? `今天 ${text.slice(-5)}` : text;
}

function bubble({ type, content, senderId }: (typeof thread.messages)[number]): Markup {
  const sender = senderId === ownUserId() ? profile.value : conversationById(thread.conversationId)?.peer;
  const avatar = avatarOf({ id: senderId, avatarUrl: sender?.avatarUrl ?? "" });
  return html`<img class="chat-avatar" src="${avatar}" alt="">
  <div class="chat-bubble ${type}">${
    type === "image"
      ? html`<button type="button" data-chat-picture aria-label="查看图片"><img src="${content}" alt="图片"></button>`
      : type === "video"
        ? html`<video src="${content}" controls playsinline preload="metadata"></video>`
        : content
  }</div>`;
}
