/*
 * Shows one dispute with its deadline, turns, history and the ways to act on it. Opening a case
 * builds or reuses an opened case, whose source feeds the drawing, and reading it makes it the
 * shared shown case. The button actions and the file picker work on that shared case and do
 * nothing while there is none. What the page offers follows from the stage worked out at each
 * drawing, so a deadline that passes on screen changes it without a new answer from the server.
 */
import type { OrderDispute } from "../../contract/disputes";
import { DEFENSE_HOURS } from "../../rules/deadlines";
import { MOST_STATEMENTS, NO_STATEMENT_LEFT } from "../../rules/disputes";
import type { Action } from "../client/area";
import { byId, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { cardHead } from "../shell/card-head";
import { openEntry } from "../shell/entries";
import { whenRead } from "../shell/lists";
import { pictureTiles } from "../shell/picture-viewer";
import { openService } from "../shell/service-page";
import {
  fileStatement,
  forgetCases,
  giveIn,
  type OpenedDispute,
  openedDispute,
  statementDraft,
} from "./dispute";
import {
  automaticResult,
  directionTexts,
  disputeDeadlineText,
  hasEnded,
  rewardText,
  roleText,
  stageOf,
  stagePill,
} from "./stages";

let shown: OpenedDispute | undefined;

export function openDisputeView(id: string) {
  // The case already on the page keeps its object, so drawing, picker and actions go on sharing
  // one source and one screenshot. Another id gets a new object, which starts with the case as
  // last read, if there is one.
  const opened = shown?.id === id ? shown : openedDispute(id);
  const { source } = opened;
  openService({
    kind: "rights-case",
    id,
    title: "订单辩诉",
    draw: () => whenRead(source, () => html`${source.value && drawDispute(source.value, opened)}`),
    async read() {
      // Set before the wait, because a case known from an earlier reading can be drawn at once and
      // its buttons need it by then. Later readings for news set the same object again.
      shown = opened;
      await source.read();
    },
    left() {
      shown = undefined;
      opened.screenshot?.drop();
    },
  });
}

/**
 * Clears the chosen picture and the cases remembered from earlier readings, so that neither shows
 * up in a later opening. The picture has to be dropped while the case is still at hand.
 */
export function forgetDispute() {
  shown?.screenshot?.drop();
  shown = undefined;
  forgetCases();
}

export function startDisputeView() {
  onInside(byId("kvlRealServicePage"), "click", "[data-kvl-dispute-submission]", ({ dataset }) =>
    openEntry("submission", { id: dataset.kvlDisputeSubmission }),
  );
  onInside(byId("kvlRealServicePage"), "change", "[data-kvl-defense-image]", (picker) => {
    // Kept even if the picture form refuses the file, since fileLine uses it to ask for an image.
    // A picker left empty clears it.
    if (shown && picker instanceof HTMLInputElement) shown.file = picker.files?.[0];
  });
}

/**
 * The value of the second control's attribute is not read: giveIn chooses the action by the user's
 * role in the case.
 */
export const disputeActions: Action[] = [
  { control: "[data-kvl-defense-submit]", run: () => shown && fileStatement(shown, byId("defenseText")) },
  { control: "[data-kvl-order-dispute-action]", run: () => shown && giveIn(shown) },
];

/**
 * Held at 0, so that a count above the limit does not show as a negative number: with a limit of
 * 2, 3 used turns leave 0, not -1.
 */
const turnsLeft = (used: number) => Math.max(0, MOST_STATEMENTS - used);

function drawDispute(dispute: OrderDispute, opened: OpenedDispute): Markup {
  const stage = stageOf(dispute);
  const left = (used: number) => `${turnsLeft(used)}/${MOST_STATEMENTS}`;
  return html`<section class="card stack">
  ${cardHead(dispute.taskTitle, `任务订单 ${dispute.orderNo}`, stagePill(dispute))}
  ${facts({ 答辩期限: disputeDeadlineText(dispute), 当前角色: roleText(dispute) })}
</section>
${(stage === "awaiting_defense" || stage === "auto_resolved") && notice(`${DEFENSE_HOURS}小时未答辩的自动结果`, automaticResult(dispute))}
${stage === "defending" && notice(`${roleText({ currentRole: dispute.accusedRole })}已答辩，不会自动判定`, "到期或双方机会用完后，由客服依据双方材料处理。", "info")}
<section class="card stack">
  ${cardHead("争议订单", "辩诉只处理这一笔订单，不影响其他订单", mark(directionTexts[dispute.direction]))}
  ${facts({ 悬赏主: dispute.publisherName, 做单人: dispute.memberName, 订单赏金: rewardText(dispute), 争议原因: dispute.reason })}
  ${wayToSubmission(dispute)}
</section>
<section class="card stack">
  ${cardHead("双方辩诉机会", `每方最多${MOST_STATEMENTS}次，每次必须同时提交文字与截图`)}
  ${facts({ 我方剩余: left(dispute.myTurnsUsed), 对方剩余: left(dispute.otherTurnsUsed) })}
</section>
<section class="card stack">
  ${cardHead("辩诉过程", "举报、答辩、处理动作按时间留痕")}
  <ol class="steps">${timeline(dispute)}</ol>
</section>
${nextStep(dispute, opened)}
<section class="card stack">
  ${cardHead("订单仍可主动处理", "辩诉期间，双方保留正常结束争议的入口")}
  ${givingIn(dispute)}
  <button type="button" class="btn quiet wide" data-kvl-rights-case-back>返回争议列表</button>
  <small>订单状态、辩诉材料与处理结果均以服务端记录为准。</small>
</section>`;
}

/** While the publisher has to answer: once the order is paid, its page tells no reason any more. */
const wayToSubmission = (dispute: OrderDispute) =>
  dispute.currentRole === "publisher" &&
  dispute.applicationId &&
  !hasEnded(dispute) &&
  html`<button type="button" class="btn wide" data-kvl-dispute-submission="${dispute.applicationId}">查看会员提交与驳回原因</button>`;

const mark = (text: string) => html`<i class="pill">${text}</i>`;

/**
 * The keys are the labels, and their order in the object is the order of the rows.
 */
function facts(values: Record<string, string>): Markup {
  const rows = Object.entries(values).map(
    ([name, value]) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`,
  );
  return html`<dl class="dispute-facts boxed">${rows}</dl>`;
}

const notice = (title: string, text: string, tone = "") =>
  html`<aside class="note dispute-notice ${tone}"><b>${title}</b><p class="lines">${text}</p></aside>`;

/**
 * The recorded decision goes before the automatic text. The result is empty while there is
 * neither, and then the timeline leaves out its last step and nextStep falls back to a general
 * sentence.
 */
const outcomeOf = (dispute: OrderDispute) =>
  dispute.resolution || (stageOf(dispute) === "auto_resolved" ? automaticResult(dispute) : "");

const endingText = ({ returnedToReview }: OrderDispute) =>
  returnedToReview ? "订单已退回重新审核" : "订单已处理";

/**
 * The report comes first, the statements follow in the order in which the case lists them, and the
 * outcome closes the list if there is one. Nothing is sorted here.
 */
function timeline(dispute: OrderDispute): Markup {
  const event = (title: string, note: string, text: string, pictures: string[] = []) =>
    html`<li><b>${title}</b><small class="dispute-time">${note}</small><p class="lines">${text}</p>${pictureTiles(pictures, "截图证据")}</li>`;
  const { direction, createdAt, reason, evidence } = dispute;
  const outcome = outcomeOf(dispute);
  return html`${event(direction === "involved" ? "对方发起举报" : "我发起举报", secondText(createdAt), reason, evidence)}
${dispute.arguments.map(({ side, turnNumber, createdAt, statement, evidence }) =>
  event(
    `${side === "mine" ? "我方" : "对方"}第${turnNumber}次辩诉`,
    secondText(createdAt),
    statement,
    evidence,
  ),
)}
${outcome && event(endingText(dispute), stageOf(dispute) === "auto_resolved" ? "系统自动判定" : "平台处理记录", outcome)}`;
}

/**
 * The order of the checks matters: a returned case may also count as ended and would then lose its
 * own message. What passes all three checks gets the form, which is disabled if the user's own
 * turns are used up while the other side still has some.
 */
function nextStep(dispute: OrderDispute, opened: OpenedDispute): Markup {
  if (dispute.returnedToReview) {
    return notice("申诉成立，订单已退回悬赏主重新审核", dispute.resolution, "info");
  }
  if (hasEnded(dispute))
    return notice("案件已经结束", outcomeOf(dispute) || "处理结果以平台记录为准。", "info");
  const mine = turnsLeft(dispute.myTurnsUsed);
  if (stageOf(dispute) === "service_review") {
    // Only a sum of 0 means that both sides have used their turns. With 0 left here and 1 there,
    // the sum is 1 and the text names the time instead.
    const why = mine + turnsLeft(dispute.otherTurnsUsed) === 0 ? "双方辩诉机会已用完" : "本轮辩诉时间已到";
    return notice(
      why,
      "案件已进入等待客服介入阶段，双方不能继续追加辩诉，最终结果以客服处理记录为准。",
      "info",
    );
  }
  // The draft name holds the case id and the used turns, so it changes from "statement 7 0" to
  // "statement 7 1" after a statement. fileStatement checks its beginning before it empties the
  // text field, so the words of another case stay.
  return html`<section class="card stack" id="defenseForm" data-draft="${statementDraft(dispute)}">
  ${cardHead("提交本次辩诉", "文字说明和截图缺一不可", mark(`剩余 ${mine} 次`))}
  <label class="field">文字说明<textarea id="defenseText" data-kvl-defense-text maxlength="1000" ${mine === 0 && "disabled"}
  placeholder="${mine === 0 ? NO_STATEMENT_LEFT : "请围绕这笔订单说明事实、时间和处理诉求"}"></textarea></label>
  ${mine > 0 && html`${opened.screenshot?.draw()}<small data-kvl-defense-file>${fileLine(opened)}</small>`}
  <button type="button" class="btn primary wide" data-kvl-defense-submit ${mine === 0 && "disabled"}>提交文字和截图</button>
</section>`;
}

function fileLine({ screenshot, file }: OpenedDispute): string {
  // A picture can be present without a file chosen in this opening, for example from a draft, and
  // then a general text stands in for the name.
  if (screenshot && screenshot.count() > 0) return file?.name ?? "已选择截图";
  return file && !file.type.startsWith("image/") ? "请选择图片文件" : "尚未选择截图";
}

function givingIn(dispute: OrderDispute): Markup {
  if (hasEnded(dispute))
    return html`<button type="button" class="btn wide" disabled>${endingText(dispute)}</button>`;
  // These words only mark the button; the action names sent to the server are set in giveIn.
  const [action, text] =
    dispute.currentRole === "publisher" ? ["approve", "重新审核通过订单"] : ["abandon", "放弃并退回任务名额"];
  return html`<button type="button" class="btn wide" data-kvl-order-dispute-action="${action}">${text}</button>`;
}
