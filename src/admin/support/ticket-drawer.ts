/*
 * Opens a ticket in a drawer, draws its messages, forms and events, and sends replies, status
 * changes and assignments. A click on a list row sets `shown`, the handle through which the later
 * steps read the ticket, and `shownBefore` decides which stretch of messages the next reading asks
 * for. The three submit handlers each build a wish and hand it to `change`, which sends it under a
 * key, reports success and refreshes both the drawer and the ticket list. The forms carry the
 * ticket's id and version in data attributes, so a write states the version that was on screen
 * when it was drawn.
 */
import type { Id } from "../../../contract/common";
import type { SupportMessage } from "../../../contract/support";
import { ticketStatusTexts } from "../../../rules/tickets";
import { api, type ReplyOf, type Sent } from "../../client/api";
import type { Action } from "../../client/area";
import { olderWords } from "../../client/form-drafts";
import { keyedWrite } from "../../client/keyed-writes";
import { refresh } from "../../client/remote";
import { html } from "../../common/markup";
import { redrawNow } from "../../shell/redraw";
import { notify } from "../../shell/toast";
import { categoryTexts, priorityTexts } from "../../support/texts";
import { onConsole } from "../frame/console";
import { openDetailDrawer } from "../frame/drawer";
import { actionForm, changesIn, choiceOf, fieldsOf, readAgainIfRefused } from "../frame/editors";
import { actorText, userText } from "../frame/exact-texts";
import { textsOf } from "../frame/forms";
import { card, listOr, pictures, row } from "../frame/parts";
import { withConcern } from "../frame/questions";
import { json, warning } from "../frame/records";
import { labelOf, timeText } from "../frame/texts";
import { supportPage } from "./support-page";

/**
 * Undefined until the first row is clicked, then replaced with each ticket opened. Nothing in this
 * module clears it, so it tells which ticket was opened last, not that a drawer is open now.
 */
let shown: ReturnType<typeof openTicket> | undefined;
/** Set while messages from before this one are in the drawer, in place of the newest */
let shownBefore: Id<"message"> | undefined;

/**
 * Must run once before rows respond to clicks.
 */
export function startTickets() {
  onConsole("click", "[data-phase6-admin-support-ticket]", ({ dataset }) => {
    shown = openTicket(dataset.phase6AdminSupportTicket);
  });
  // The line under the reply box depends on the internal tick, which only the form knows, so a
  // change in the form has to cause a redraw.
  onConsole("change", "[data-phase6-admin-support-message]", redrawNow);
}

/** Known to the form alone, until it is sent */
const isNote = () =>
  document.querySelector('[data-phase6-admin-support-message] [name="internal"]:checked') !== null;

/**
 * `shownBefore` is reset before the drawer opens, because otherwise the first reading would ask
 * for this ticket's messages before a message of the previous ticket.
 */
function openTicket(id = "") {
  shownBefore = undefined;
  return openDetailDrawer({
    title: "客服工单",
    // The number is known only once the ticket has been read; until then there is just the plain
    // title.
    titleOf: ({ ticket }) => `客服工单 ${ticket.ticketNo}`,
    // Reads `shownBefore` when called, not when the drawer is created. That is how `turnTo` can
    // change the stretch of messages and reuse the same drawer.
    ask: () => api("GET /admin/support/tickets/:id", { id, query: { before: shownBefore } }),
    draw: ticketDetail,
  });
}

/**
 * The forms put this name in `data-draft` and `change` passes it with the write. Both must build
 * it here, or a sent form would no longer name the draft it came from.
 */
const draftOf = (purpose: string, id: string) => `admin-support-${purpose} ${id}`;

/** A reply belongs to the ticket, not to its version: what is typed stays when the user writes meanwhile. */
function ticketDetail({ ticket, messages, nextBefore, events }: ReplyOf<"GET /admin/support/tickets/:id">) {
  const { id, version, category, status, priority, assignee, satisfactionRating } = ticket;
  // `change` reads both attributes back from the submitted form: the id addresses the request and
  // the version becomes `expectedVersion`.
  const formOf = (purpose: string) =>
    html`data-phase6-admin-support-${purpose} data-id="${id}" data-version="${version}"`;
  const standing = `${labelOf(categoryTexts, category)} · ${labelOf(ticketStatusTexts, status)} · ${labelOf(priorityTexts, priority)} · v${version}`;
  const assignment = assignee && html`<br>指派给 ${actorText(assignee)}`;
  const rated =
    satisfactionRating !== undefined && html`<br>用户评分 ${satisfactionRating} ${ticket.ratingComment}`;
  // Keyed by the ticket's id alone, so a new version of the ticket leaves the key of these fields
  // as it was.
  const words = fieldsOf(id);
  const reason = (caption: string) =>
    fieldsOf(caption).text(caption, "reason", "", html`required minlength="2" maxlength="500"`);
  // Only status events count as decisions. Replies and assignments also appear among the events
  // but must not renew the key built from `decidedAt`.
  const decisions = events.filter(({ action }) => action === "support_ticket-status");
  // Time of the latest status decision in milliseconds. An unreadable date counts as 1, since a
  // single NaN would make the whole maximum NaN. With no decisions the closing 1 is the result,
  // where an empty `Math.max` would give -Infinity.
  const decidedAt = Math.max(...decisions.map(({ createdAt }) => Date.parse(createdAt) || 1), 1);
  // What is chosen counts until a colleague has decided otherwise, like the words of a solution.
  const [decided, assigned] = [fieldsOf(`${id} ${decidedAt}`), fieldsOf(`${id} ${assignee?.id}`)];
  return [
    card(
      { title: ticket.subject || "客服工单", tag: ticket.dedicatedService && "专属客服" },
      html`<p>${userText(ticket.user)}<br>${standing}${assignment}${rated}</p>`,
      ticket.isUserDisabled && warning("该账号已停用或注销，用户无法登录，看不到回复：请改用电话联系。"),
    ),
    card(
      { title: "沟通与内部记录" },
      nextBefore &&
        html`<button type="button" class="btn small" data-admin-ticket-earlier>查看更早的消息</button>`,
      listOr(messages, messageRow, "暂无消息"),
      shownBefore &&
        html`<button type="button" class="btn small" data-admin-ticket-newest>返回最新消息</button>`,
    ),
    // The events of an earlier page do not tell which solution is in force.
    ...(shownBefore ? [] : decisionForms()),
    card({ title: "不可变事件历史" }, json(events)),
  ];

  // Builds the reply, status and assignment forms from the values read above. In the assignment
  // form `data-draft` surrounds the reason alone; the assignee field stands outside it and depends
  // on the current assignee through `assigned`.
  function decisionForms() {
    return [
      actionForm(
        html`${formOf("message")} data-draft="${draftOf("message", id)}"`,
        "发送",
        words.text("回复或内部备注", "message", "", html`required maxlength="5000"`),
        words.tick("仅管理员可见的内部备注（不通知用户）", "internal", false),
        html`<p class="fine">${isNote() ? "仅管理员可见" : ticket.isUserDisabled ? "用户看不到" : `将发给 ${userText(ticket.user)}，不能撤回`}</p>`,
      ),
      actionForm(
        // The words of a solution count until a colleague has written another, and not only until the user writes.
        html`${formOf("status")} data-draft="${draftOf("status", id)}" data-draft-version="${decidedAt}"`,
        "保存状态",
        decided.choice("工单状态", "status", ticketStatusTexts, status),
        decided.choice("优先级", "priority", priorityTexts, priority),
        words.text("解决方案（解决时必填）", "resolution", ticket.resolution, html`maxlength="2000"`),
        reason("变更原因"),
        olderWords(draftOf("status", id)),
      ),
      actionForm(
        formOf("assign"),
        "保存指派",
        assigned.input(
          "指派管理员UUID（留空取消指派）",
          "assigneeId",
          assignee?.id ?? "",
          html`placeholder="也可填写6位用户号"`,
        ),
        html`<div class="field" data-draft="${draftOf("assign", id)}">${reason("指派原因")}</div>`,
      ),
    ];
  }
}

function messageRow({ type, author, content, attachments, createdAt }: SupportMessage) {
  const lines = html`<span class="kvl-admin-message">${content}</span>${pictures(attachments, "附件")}<br>${timeText(createdAt)}`;
  // Either sign is enough: the message's type or the author's role. A note by an admin is
  // therefore also true here, which is why the next line tests for "internal_note" first and
  // captions it as a note, not as a reply.
  const isStaffs = type === "admin_reply" || author.role === "admin";
  return row(type === "internal_note" ? "内部备注" : isStaffs ? "客服回复" : "用户消息", lines);
}

/**
 * Ties the controls drawn by `ticketDetail` to their handlers, so a selector here and its data
 * attribute there must change together. `nextBefore` may be null, which becomes undefined because
 * that is how `shownBefore` marks the newest messages.
 */
export const ticketDrawerActions: Action[] = [
  { control: "[data-admin-ticket-earlier]", run: () => turnTo(shown?.value?.nextBefore ?? undefined) },
  { control: "[data-admin-ticket-newest]", run: () => turnTo(undefined) },
  { control: "[data-phase6-admin-support-message]", on: "submit", run: answer },
  { control: "[data-phase6-admin-support-status]", on: "submit", run: setStatus },
  { control: "[data-phase6-admin-support-assign]", on: "submit", run: assign },
];

/**
 * The assignment must come before the reading, whose `ask` picks the value up. Undefined leads
 * back to the newest messages.
 */
async function turnTo(before: typeof shownBefore) {
  shownBefore = before;
  await shown?.read();
}

/**
 * A reply and an internal note share this form and request; only `internal` tells them apart.
 */
function answer(form: HTMLElement) {
  const texts = textsOf(form);
  // The tick counts by its name being present in the form's texts, not by its value.
  const wish = { message: texts.message ?? "", internal: "internal" in texts, attachments: [] };
  // Only affects the wording of the notice. A reply to a disabled user is still sent and saved,
  // and for an internal note this wording is not used at all.
  const isUnread = shown?.value?.ticket.isUserDisabled;
  const sent = isUnread ? "客服回复已保存，用户看不到" : "客服回复已发送并通知用户";
  const done = wish.internal ? "内部备注已保存" : sent;
  // The key travels as `clientRequestId` here, while the status and assignment requests call it
  // `idempotencyKey`.
  return change(form, { purpose: "message", wish, done }, (id, clientRequestId, expectedVersion) =>
    api("POST /admin/support/tickets/:id/messages", {
      id,
      body: { ...wish, clientRequestId, expectedVersion },
    }),
  );
}

/**
 * Checks first, then asks, then writes: a resolution that is required but empty ends the attempt
 * before the question appears, and a declined question ends it before anything is sent.
 */
function setStatus(form: HTMLElement) {
  const { resolution, reason = "", ...texts } = textsOf(form);
  // A choice that is not recognised falls back to "open", and the priority below to "normal", so
  // the request always carries both.
  const status = choiceOf(ticketStatusTexts, texts.status) ?? "open";
  if (status === "resolved" && !resolution) return notify("解决工单必须填写解决方案");
  const priority = choiceOf(priorityTexts, texts.priority) ?? "normal";
  if (!isMeant(form, "确认真实修改这张客服工单的状态和优先级吗？")) return;
  // Spreading an empty string adds nothing, so an empty solution leaves the `resolution` field out
  // of the body instead of sending "".
  const wish = { status, priority, ...(resolution && { resolution }), reason };
  return change(
    form,
    { purpose: "status", wish, done: "客服工单状态已更新" },
    (id, idempotencyKey, expectedVersion) =>
      api("POST /admin/support/tickets/:id/status", {
        id,
        body: { ...wish, idempotencyKey, expectedVersion },
      }),
  );
}

function assign(form: HTMLElement) {
  if (!isMeant(form, "确认保存这次真实指派吗？")) return;
  const { assigneeId, reason = "" } = textsOf(form);
  // An emptied field becomes null, the explicit request to take the assignment away, as the
  // field's caption promises.
  const wish = { assigneeId: assigneeId || null, reason };
  return change(
    form,
    { purpose: "assign", wish, done: "客服指派已保存" },
    (id, idempotencyKey, expectedVersion) =>
      api("POST /admin/support/tickets/:id/assign", {
        id,
        body: { ...wish, idempotencyKey, expectedVersion },
      }),
  );
}

/**
 * Names the ticket and user in the question so that the wrong ticket is noticed before a write.
 * `confirm` blocks, so the form cannot change between the answer and the reading that follows it
 * in `setStatus`.
 */
function isMeant(form: HTMLElement, question: string) {
  const ticket = shown?.value?.ticket;
  const subject = ticket && `工单：${ticket.ticketNo} · ${ticket.subject}`;
  return confirm(
    withConcern(question, subject, ticket && `用户：${userText(ticket.user)}`, ...changesIn(form)),
  );
}

/**
 * The common path of the three writes. `purpose` goes into both the key's prefix and the draft's
 * name, so it has to match the one used when the form was drawn.
 */
async function change(
  form: HTMLElement,
  { purpose, wish, done }: { purpose: string; wish: object; done: string },
  send: (id: string, key: string, expectedVersion: number) => Sent<unknown>,
) {
  const { id = "", version } = form.dataset;
  // Kept in a local because another row may be clicked while the request is under way. The reading
  // after a refusal and the final refresh then still concern the ticket that was written to.
  const ticket = shown;
  if (!ticket) return;
  // The scope contains the whole wish and not just the id, so two different replies to one ticket
  // are two different writes.
  const write = {
    prefix: `admin-support-${purpose}`,
    scope: [id, wish],
    version: Number(version),
    draft: draftOf(purpose, id),
  };
  // If this rejects, nothing below runs: no success notice appears and the page of messages stays
  // where it was.
  await readAgainIfRefused(
    ticket,
    keyedWrite(write, (key, expectedVersion) => send(id, key, expectedVersion)),
  );
  notify(done);
  // Back to the newest messages before the refresh, since a reply just sent would not be in an
  // earlier stretch. The list is refreshed too, because its rows show status, priority and
  // version.
  shownBefore = undefined;
  await refresh(ticket, supportPage);
}
