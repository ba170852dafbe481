/*
 * Shows one ticket with its conversation and the forms to reply, close or rate. `shown` is the
 * ticket on the page: reading the view sets it, leaving clears it, and the polling, the paging and
 * the submitted forms all act on it. Since it can change during a request, code that continues
 * after an await compares it with the ticket it began with. Drawing takes its data from the
 * ticket's `source`.
 */
import type { SupportMessage, SupportTicket } from "../../contract/support";
import { isRunning, REOPEN_DAYS } from "../../rules/tickets";
import type { Action } from "../client/area";
import { isBegun } from "../client/form-drafts";
import { refresh } from "../client/remote";
import { byId, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { cardHead } from "../shell/card-head";
import { whenRead } from "../shell/lists";
import { pictureTiles } from "../shell/picture-viewer";
import { redrawNow } from "../shell/redraw";
import { openService, servicePage } from "../shell/service-page";
import { messageFields } from "./message-forms";
import { categoryTexts, priorityTexts, ticketPill } from "./texts";
import { type Conversation, close, rate, reply, type ShownTicket, ticketToShow } from "./ticket";

/**
 * Undefined while no ticket page is open; the handlers below then do nothing.
 */
let shown: ShownTicket | undefined;

export function openTicket(id: string, { replaces = false } = {}) {
  // Opening the ticket already on the page reuses its object, and with it the loaded conversation,
  // the place in older messages and `begunAt`. Another id gets a fresh one.
  const opened = shown?.id === id ? shown : ticketToShow(id);
  const { source } = opened;
  const view = {
    kind: "support-ticket",
    id,
    // A function, because the ticket number is known only after the first read.
    title: () => (source.value ? `工单 ${source.value.ticket.ticketNo}` : "客服工单详情"),
    draw: () =>
      whenRead(source, () => html`${source.value && drawTicket(source.value)}`, "正在读取工单详情…"),
    async read() {
      shown = opened;
      // Has to be noted before the read, which changes it. Only the first read scrolls to the end;
      // later ones leave the reader where he is.
      const isFirstRead = !source.isRead;
      await source.read();
      if (isFirstRead && shown === opened) showLatest();
    },
    left() {
      shown = undefined;
    },
  };
  openService(view, { replaces });
}

/** A ticket is opened for its answer, which stands at the end. */
function showLatest() {
  // Draws at once, so that the messages just read are in the page when the last one is looked up.
  redrawNow();
  document.querySelector("#supportLog > :last-child")?.scrollIntoView({ block: "nearest" });
}

const READ_EVERY_MS = 5000;

export function startTicketView() {
  onInside(byId("kvlRealServicePage"), "input", "#supportClose, #supportRating", () => {
    // Keeps the version the user saw when he began to fill in the form. If that was 3 and polling
    // then brings 4, `??=` leaves 3 in place, though the redrawn form carries 4.
    if (shown) shown.begunAt ??= shown.source.value?.ticket.version;
  });
  void awaitAnswers();
}

/** Nothing is pushed, and whoever has a ticket open is waiting for its answer. */
async function awaitAnswers() {
  // A hidden tab or another page costs no request, but the timer goes on, so reading resumes
  // within one interval of the return.
  if (shown && !document.hidden && servicePage.shown()?.id === shown.id) await refresh(shown.source);
  // Set only after the read has ended, so two polls do not overlap: if one takes 2 seconds, the
  // next begins 7 seconds after it did.
  setTimeout(awaitAnswers, READ_EVERY_MS);
}

/** Without a message, to the newest */
async function turnTo(before: ShownTicket["before"]) {
  // Held across the await: if another ticket is opened meanwhile, that one is not scrolled.
  // `before` is stored on the ticket, where `drawTicket` sees it and offers the way back to the
  // newest messages.
  const turned = shown;
  if (!turned) return;
  turned.before = before;
  await turned.source.read();
  if (shown === turned) showLatest();
}

/**
 * The property names become part of the selectors: `reply` answers to
 * `[data-phase6-support-reply]`. Renaming one of these functions means changing the attribute on
 * its form as well.
 */
export const ticketActions: Action[] = [
  ...Object.entries({ reply, close, rate }).map(
    ([name, write]): Action => ({
      control: `[data-phase6-support-${name}]`,
      on: "submit",
      // With no ticket shown, nothing is sent.
      run: (form) => shown && write(shown, form),
    }),
  ),
  { control: "[data-support-earlier]", run: () => turnTo(shown?.source.value?.nextBefore ?? undefined) },
  { control: "[data-support-newest]", run: () => turnTo(undefined) },
];

/**
 * Drops the last message only if it has no attachments and its text equals the resolution. With
 * the resolution "已退款", a final "已退款" without pictures is left out, while one with a picture, or
 * the same words earlier on, stays.
 */
function drawTicket({ ticket, messages, nextBefore }: Conversation): Markup {
  // The solution in force is told below them, and not twice.
  const earlier = messages.filter(
    ({ content, attachments }, place) =>
      place < messages.length - 1 || content !== ticket.resolution || attachments.length > 0,
  );
  // The forms depend on the status. A closed ticket has the reply form only if a reply was begun;
  // a running one can be closed; one no longer running can be rated as long as it has no rating.
  return html`<section class="card stack">
  ${cardHead(ticket.subject || "客服工单", `${categoryTexts[ticket.category]} · 优先级 ${priorityTexts[ticket.priority]}`, ticketPill(ticket))}
  <button type="button" class="btn small" data-phase6-support-back>返回工单列表</button>
</section>
<header class="head"><h2>沟通记录</h2></header>
${nextBefore && html`<button type="button" class="btn quiet wide" data-support-earlier>查看更早的消息</button>`}
<div class="stack" id="supportLog" role="log">${earlier.length > 0 ? earlier.map(drawMessage) : html`<p class="kvl-real-empty">暂无沟通记录</p>`}
${ticket.resolution && html`<p class="card lines">处理结果：${ticket.resolution}</p>`}</div>
${shown?.before && html`<button type="button" class="btn quiet wide" data-support-newest>返回最新消息</button>`}
${(ticket.status !== "closed" || isBegun(replyDraft(ticket))) && replyForm(ticket)}
${isRunning(ticket.status) ? closeForm(ticket) : ticket.satisfactionRating === undefined && ratingForm(ticket)}`;
}

function drawMessage({ id, author, content, attachments, createdAt }: SupportMessage): Markup {
  // Whatever was not written by an admin is shown as the user's own.
  const isMine = author.role !== "admin";
  return html`<article class="kvl-real-message ${isMine && "mine"}" data-message-id="${id}">
  <b>${isMine ? "我" : "平台客服"}</b><small>${secondText(createdAt)}</small>
  <p class="lines">${content}</p>
  ${pictureTiles(attachments, "工单图片")}
</article>`;
}

/**
 * One draft for each ticket, so a half-written reply does not turn up in another. `picturesOf`
 * splits it at the space: the part before names the picker, while the whole string keeps the
 * pictures apart.
 */
const replyDraft = ({ id }: SupportTicket) => `support-reply ${id}`;

/** Once the staff have closed the ticket, it only keeps what was being written. */
function replyForm(ticket: SupportTicket): Markup {
  const { id, status } = ticket;
  const isResolved = status === "resolved";
  // Used for both the form and its message fields, which must agree for the pictures to be sent
  // along.
  const draft = replyDraft(ticket);
  const send = html`<button type="submit" class="btn wide ${isResolved ? "soft" : "primary"}">${isResolved ? `回复并在${REOPEN_DAYS}天内重开` : "发送给客服"}</button>`;
  return html`<form class="card support-form" data-phase6-support-reply data-id="${id}" data-draft="${draft}">
  ${messageFields(draft, "追加说明", { least: 1 })}
  ${status === "closed" ? html`<p class="note">工单已关闭，这条回复没有发出。如仍需处理，请复制文字后新建工单</p>` : send}
</form>`;
}

/**
 * The id is what `startTicketView` listens for to note the version at the first input; the same
 * holds for the rating form.
 */
function closeForm({ id, version }: SupportTicket): Markup {
  return html`<form class="card support-form" id="supportClose" data-phase6-support-close data-id="${id}" data-version="${version}">
  <header class="head"><h2>关闭工单</h2></header>
  <label class="field">关闭原因（选填）<input name="reason" maxlength="500" autocomplete="off"></label>
  <button type="submit" class="btn wide">主动关闭工单</button>
</form>`;
}

/**
 * Five stars come first and are therefore preselected. The comment may stay empty.
 */
function ratingForm({ id, version }: SupportTicket): Markup {
  return html`<form class="card support-form" id="supportRating" data-phase6-support-rate data-id="${id}" data-version="${version}">
  <header class="head"><h2>评价本次服务</h2></header>
  <label class="field">评分<select name="rating">${[5, 4, 3, 2, 1].map((stars) => html`<option value="${stars}">${stars} 星</option>`)}</select></label>
  <label class="field">评价内容<textarea name="comment" maxlength="1000"></textarea></label>
  <button type="submit" class="btn primary wide">提交评价</button>
</form>`;
}
