/*
 * Shows a short conversation with one member inside the publisher's page and sends text into it.
 * Opening the page ties a remotely read thread to the view, and sending later finds that thread
 * through whichever contact page is shown. The thread stays undefined until its first read has
 * ended, so drawing and sending both have to allow for that.
 */
import type { ConversationMessage } from "../../contract/conversations";
import { hasForbiddenWord } from "../../rules/forbidden-words";
import { sendingState } from "../chat/chat-messages";
import { outgoingOf, sendText } from "../chat/outgoing";
import { isOwn, markSeen, readOn, shownMessages, type Thread, threadOf } from "../chat/thread";
import { api } from "../client/api";
import { type Remote, remote } from "../client/remote";
import { byId } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { stampText } from "../common/time-text";
import { publisherPage } from "../publisher/publisher-page";
import { memberName, memberNumber, type Submission } from "../publisher/submissions";
import { viewStates } from "../publisher/view-states";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { notify } from "../shell/toast";
import { accountOf } from "./member";
import { memberAvatar, submissionPill } from "./submission-texts";

export const contactPages = viewStates<Remote<Thread | undefined>>();

const INPUT = "publisherMemberMessageInput";

/** The conversation with a member in short, inside the publisher's page. Only hosts lead here. */
export function openContactPage(submission: Submission, open = publisherPage.open) {
  const thread: Remote<Thread | undefined> = remote(async () => {
    // A later read keeps the thread it already has, so the conversation is requested only while
    // there is no value.
    const known = thread.value ?? (await findThread(submission));
    known.prefix = "message";
    await readOn(known);
    // Not awaited: the messages can be drawn without waiting for the seen mark.
    void markSeen(known);
    return known;
  }, undefined);
  const draw = () => html`<section class="card"><div class="summary middle">
  ${memberAvatar(submission)}
  <div><h3>${memberName(submission)}</h3><small>${dotted(`ID:${memberNumber(submission)}`, submission.taskSnapshot.title)}</small></div>
  ${submissionPill(submission)}
</div></section>
<section class="stack" aria-label="与会员的任务沟通记录">
  <p class="note info">仅用于本任务沟通，请勿发送联系方式、验证码或引导私下交易。</p>
  ${whenRead(thread, () => html`${thread.value && bubbles(thread.value)}`)}
</section>`;
  // A function, so that a redraw after the read finds `thread.value` set and leaves out
  // `disabled`.
  const foot =
    () => html`<label class="control"><input id="${INPUT}" maxlength="300" aria-label="消息内容" placeholder="给 ${memberName(submission)} 发消息"></label>
<button type="button" class="btn soft" data-member-message-send ${!thread.value && html`disabled`}>发送</button>`;
  // The view carries the submission's id, which the host functions hand out as the id of the
  // submission on screen.
  const view = { kind: "member-chat", id: submission.id, title: "联系会员", draw, foot, read: thread.read };
  // Pairs the thread with this view; `sendToMember` depends on it, as it gets its thread from
  // `contactPages.shown()`.
  open(contactPages.with(thread, view));
}

/**
 * The conversation is asked for by task and member, not by submission. A submission without a
 * member id makes `accountOf` throw before anything is sent, and the read fails with that error.
 */
async function findThread(submission: Submission): Promise<Thread> {
  const body = { taskId: submission.taskId, peerId: accountOf(submission) };
  return threadOf((await api("POST /conversations", { body })).conversation.id);
}

function bubbles(thread: Thread): Markup {
  // Messages still on their way count too, so the hint for an empty conversation goes as soon as
  // the first one is under way. They are drawn after the ones already in the thread.
  const [messages, outgoing] = [shownMessages(thread), outgoingOf(thread)];
  if (messages.length + outgoing.length === 0)
    return html`<p class="empty"><b>还没有沟通记录</b>可以向会员说明任务要求或询问完成进度</p>`;
  // Pictures and videos appear as a word in brackets; only text shows its content. A type outside
  // these three would give undefined.
  const words = ({ type, content }: Pick<ConversationMessage, "type" | "content">) =>
    ({ text: content, image: "[图片]", video: "[视频]" })[type];
  return html`${messages.map((message) => html`<p class="kvl-real-message ${isOwn(message) && "mine"}">${words(message)}<small>${stampText(message.createdAt)}</small></p>`)}
${outgoing.map((message) => html`<p class="kvl-real-message mine">${words({ type: message.type, content: message.preview })}</p>${sendingState(message)}`)}`;
}

/**
 * Takes the text from the field in the page's foot. Blank text, or a thread that has not been read
 * yet, ends it silently with the field untouched.
 */
export async function sendToMember() {
  const thread = contactPages.shown()?.value;
  const input = byId<HTMLInputElement>(INPUT);
  const text = input.value.trim();
  if (!thread || !text) return;
  // Checked before the field is emptied, so that the user can change his words.
  if (hasForbiddenWord(text)) return notify("请勿发送联系方式、验证码或私下交易信息");
  // Emptied before the sending is awaited, so that words typed meanwhile are not wiped when it
  // ends.
  input.value = "";
  if (await sendText(thread, text)) notify("消息已发送到真实任务会话");
}
