/*
 * Draws the form for a new ticket and the one for feedback, and sends both as support tickets.
 * Submitting reaches `createTicket` or `sendFeedback`, which read the fields by name and settle
 * category and subject; `create` then sends them with the message and its pictures and opens the
 * resulting ticket.
 */
import type { TicketCategory } from "../../contract/support";
import { api } from "../client/api";
import { html, type Markup } from "../common/markup";
import { backToCenter } from "../messages/parts";
import { markPlace } from "../shell/place";
import { openService } from "../shell/service-page";
import { messageFields, sendMessage, typedIn } from "./message-forms";
import { categoryTexts } from "./texts";
import { openTicket } from "./ticket-view";

/**
 * The keys are form values only. What reaches the server is the text, as part of the subject.
 */
const feedbackTypes: Record<string, string> = {
  suggestion: "产品建议",
  technical: "功能问题",
  experience: "使用体验",
  other: "其他反馈",
};

/**
 * The first entry of `texts` is preselected, so the order of the keys decides the default.
 */
function choice(label: string, name: string, texts: Record<string, string>): Markup {
  const options = Object.entries(texts).map(
    ([value, text]) => html`<option value="${value}">${text}</option>`,
  );
  return html`<label class="field">${label}<select name="${name}">${options}</select></label>`;
}

/**
 * `data-draft` must equal the draft given to `messageFields`: `sendMessage` finds the chosen
 * pictures by it.
 */
export function newTicketForm(): Markup {
  return html`<form class="card support-form" data-phase6-support-create data-draft="support-create">
  <header class="head"><h2>新建客服工单</h2></header>
  ${choice("问题类型", "category", categoryTexts)}
  <label class="field">问题主题<input name="subject" required minlength="4" maxlength="120" autocomplete="off" placeholder="请概括需要平台处理的问题"></label>
  ${messageFields("support-create", "问题说明", { placeholder: "请填写发生时间、页面和具体情况" })}
  <button type="submit" class="btn primary wide">提交真实工单</button>
</form>`;
}

export function openFeedback() {
  openService({
    kind: "message-feedback",
    title: "意见反馈",
    draw: drawFeedback,
  });
}

function drawFeedback(): Markup {
  return html`<form class="card support-form" data-phase6-feedback-create data-draft="feedback-create">
  <header class="head"><h2>提交意见反馈</h2></header>
  <p class="fine">欢迎反馈产品建议、功能问题或使用体验。内容将生成真实工单，由平台工作人员跟进处理。</p>
  ${choice("反馈类型", "feedbackType", feedbackTypes)}
  <label class="field">反馈主题<input name="subject" required minlength="4" maxlength="80" autocomplete="off" placeholder="请简要说明反馈事项"></label>
  ${messageFields("feedback-create", "详细内容", { placeholder: "请描述相关页面、操作过程和期望结果" })}
  <button type="submit" class="btn primary wide">提交意见反馈</button>
</form>
${backToCenter()}`;
}

/**
 * Narrows the form's plain string to the type the request needs; `createTicket` falls back to
 * "other" when it fails.
 */
const isCategory = (text: string): text is TicketCategory => text in categoryTexts;

export function createTicket(form: HTMLElement) {
  const category = typedIn(form, "category");
  return create("support-create", form, isCategory(category) ? category : "other", typedIn(form, "subject"));
}

export function sendFeedback(form: HTMLElement) {
  const type = typedIn(form, "feedbackType");
  // Type "technical" with subject "白屏" gives "意见反馈｜功能问题｜白屏". The prefix takes 10 characters, so
  // the 80 allowed in the field become 90 at most, within the 120 of the ordinary ticket form.
  const subject = ["意见反馈", feedbackTypes[type], typedIn(form, "subject")].join("｜");
  // Of the four feedback types, only "technical" has a ticket category of its own.
  return create("feedback-create", form, type === "technical" ? "technical" : "other", subject);
}

async function create(
  name: "support-create" | "feedback-create",
  form: HTMLElement,
  category: TicketCategory,
  subject: string,
) {
  // Taken before the first await, because uploading and sending take time in which the user may go
  // elsewhere. The ticket is then still created, but not opened over the new page.
  const isStillHere = markPlace();
  // Category and subject belong to the scope of the keyed write, so the same words under another
  // subject count as a different message.
  const { ticket } = await sendMessage(name, form, [category, subject], (message) =>
    api("POST /support/tickets", { body: { category, subject, ...message } }),
  );
  // Feedback has a page of its own, which the ticket replaces; the ordinary form is part of the
  // list, which is not replaced.
  if (isStillHere()) openTicket(ticket.id, { replaces: name === "feedback-create" });
}
