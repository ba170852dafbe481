import type { Id } from "../../contract/common";
import type { TaskConversation } from "../../contract/conversations";
import { FORBIDDEN_WORDS_REFUSAL, hasForbiddenWord } from "../../rules/forbidden-words";
import { api } from "../client/api";
import { forgetTyped } from "../client/form-drafts";
import { byId, isShown, onInside, show } from "../common/dom";
import { draw, setAside } from "../common/draw";
import { openDetail } from "../detail/detail-screen";
import { closeLayer, openLayer, topLayer } from "../shell/layers";
import { openPicture } from "../shell/picture-viewer";
import { openPicker } from "../shell/pictures";
import { setOut } from "../shell/place";
import { drawsItself } from "../shell/redraw";
import { notify, showToast } from "../shell/toast";
import { syncTask, taskById } from "../tasks/tasks";
import { chatItems } from "./chat-messages";
import { openChatReport } from "./chat-report-screen";
import { conversationById, peerOf } from "./conversations";
import { dropOutgoing, outgoingByKey, sendMedium, sendText } from "./outgoing";
import { markSeen, readOn, type Thread, threadOf } from "./thread";

/** What the page shows. It keeps the conversation, which may stand on no page of the list that has been read. */
let shown: { conversation: TaskConversation; thread: Thread } | undefined;

const READ_AGAIN_MS = 3000;

export function startChat() {
  const chat = byId("chat");
  drawsItself(chat, drawChat);
  onInside(document.body, "click", "[data-real-conversation]", ({ dataset }) => {
    const conversation = conversationById(dataset.realConversation);
    if (conversation) openConversation(conversation);
  });
  byId("chatBack").addEventListener("click", closeChat);
  byId("chatReport").addEventListener("click", () => shown && openChatReport(shown.thread.id));
  // Pressing 发送 must not take the focus from the field, or the keyboard would close.
  byId("chatSend").addEventListener("mousedown", (event) => event.preventDefault());
  onInside(chat, "click", "[data-chat-task-index]", ({ dataset }) => openDetail(dataset.taskId ?? ""));
  onInside(chat, "click", "[data-chat-picture]", ({ dataset }) =>
    openPicture(dataset.chatPicture ?? "", "图片查看"),
  );
  onInside(document.body, "click", "[data-chat-drop]", ({ dataset }) => {
    const message = outgoingByKey(dataset.chatDrop);
    if (message) dropOutgoing(message);
  });
  input().addEventListener("input", () => {
    const { value, maxLength } = input();
    if (value.length >= maxLength) notify(`一条消息最多${maxLength}字，超出的部分不会发送`);
  });
  byId("chatImageButton").addEventListener("click", () => showMediaMenu(!isShown(byId("chatMediaMenu"))));
  startPicker("image", "chatPickImage", "chatImageUpload");
  startPicker("video", "chatPickVideo", "chatVideoUpload");
  followEnd();
  setInterval(readAgain, READ_AGAIN_MS);
  document.addEventListener("visibilitychange", readAgain);
}

const composer = () => byId("chatComposer");
const input = () => byId<HTMLInputElement>("chatInput");

/**
 * Opens the chat about a task with the other side: its publisher, or one of its members. It may have to be created
 * first, so this is the `run` of an action. Once the user has moved on, nothing opens. Back leads to what is on the
 * screen, or to what `openBeneath` has opened.
 */
export async function openTaskChat(
  taskId: Id<"task">,
  peerId: Id<"user">,
  prefix?: string,
  openBeneath?: () => void,
) {
  const isStillHere = setOut();
  const { conversation } = await api("POST /conversations", { body: { taskId, peerId } });
  if (!isStillHere()) return;
  openBeneath?.();
  openConversation(conversation, prefix);
}

/** Opens at once over whatever is on the screen, and reads inside. */
function openConversation(conversation: TaskConversation, prefix = "chat") {
  const thread = Object.assign(threadOf(conversation.id), { prefix });
  shown = { conversation, thread };
  // What is typed belongs to its conversation, and is filled in with the drawing.
  composer().dataset.draft = `chat ${conversation.id}`;
  input().value = "";
  setAside(byId("chatMessages"));
  followsEnd = true;
  showMediaMenu(false);
  openLayer(byId("chat"));
  input().focus({ preventScroll: true });
  void readAgain();
  // A publisher's own task, or one that has ended, is in none of the lists. Without its card the chat still works.
  if (!taskById(conversation.taskId)) syncTask(conversation.taskId).catch(() => {});
}

export function closeChat() {
  closeLayer(byId("chat"));
  // Otherwise a playing video would still be heard.
  setAside(byId("chatMessages"));
  shown = undefined;
}

/** What is typed in the composer. The server refuses barred words too. */
export function sendTyped() {
  const text = input().value.trim();
  if (!shown || !text) return;
  if (hasForbiddenWord(text)) return showToast(FORBIDDEN_WORDS_REFUSAL);
  followsEnd = true;
  void sendText(shown.thread, text);
  input().value = "";
  forgetTyped(composer());
}

function startPicker(type: "image" | "video", buttonId: string, pickerId: string) {
  const picker = byId<HTMLInputElement>(pickerId);
  byId(buttonId).addEventListener("click", () => {
    showMediaMenu(false);
    openPicker(pickerId);
  });
  picker.addEventListener("change", () => {
    const file = picker.files?.[0];
    followsEnd = true;
    if (shown && file) sendMedium(shown.thread, type, file);
  });
}

const isLookedAt = () => topLayer() === byId("chat") && !document.hidden;

/** On a slow line one read of a thread at a time is enough. */
const reading = new Set<Thread>();

async function readAgain() {
  const thread = shown?.thread;
  if (!thread || !isLookedAt() || reading.has(thread)) return;
  reading.add(thread);
  // A read that fails needs no message: the thread is read again within seconds.
  await readOn(thread).catch(() => {});
  reading.delete(thread);
  markShown();
}

/** Whether the newest messages are in view. Then the thread stays at its end when more come. */
let followsEnd = true;
let lastTop = 0;

function followEnd() {
  const main = byId("chatMain");
  main.addEventListener("scroll", () => {
    const { scrollTop, scrollHeight, clientHeight } = main;
    // Its own way to the end is told late, when a picture may have got its height: only the reader moves it up.
    const isMovedUp = scrollTop < lastTop;
    followsEnd = scrollHeight - scrollTop - clientHeight < 48 || (followsEnd && !isMovedUp);
    lastTop = scrollTop;
    markShown();
  });
  // Pictures and videos get their height late, and a keyboard takes some of the room.
  const sizes = new ResizeObserver(scrollToEnd);
  sizes.observe(main);
  sizes.observe(byId("chatMessages"));
}

function scrollToEnd() {
  const main = byId("chatMain");
  if (!followsEnd) return;
  main.scrollTop = main.scrollHeight;
  lastTop = main.scrollTop;
}

function markShown() {
  if (shown && followsEnd && isLookedAt()) void markSeen(shown.thread);
}

function showMediaMenu(isOpen: boolean) {
  show(byId("chatMediaMenu"), isOpen);
  byId("chatImageButton").setAttribute("aria-expanded", String(isOpen));
  scrollToEnd();
}

function drawChat() {
  if (!shown) return;
  const { conversation, thread } = shown;
  const { name, verified } = peerOf(conversation);
  byId("chatPublisherName").textContent = name;
  byId("chatPublisherState").textContent = `${verified ? "已实名" : "未实名"} · 站内会话`;
  draw(byId("chatMessages"), chatItems(conversation, thread));
  scrollToEnd();
  markShown();
}
