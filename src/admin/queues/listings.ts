/*
 * Draws the tasks that wait to be listed and decides on them singly or in a batch. Each card
 * carries id and version in its tick box and in its buttons; reviewOne takes them from the button,
 * while reviewTicked reads the ticks from the page and matches them against queues.listings. Both
 * get decision and reason from verdictOf and send through decide, which reads the queue again.
 * Ticks are kept nowhere but in the page's elements.
 */
import { SHORTEST_REASON } from "../../../contract/choices";
import { api, type ReplyOf } from "../../client/api";
import type { Action } from "../../client/area";
import { refresh } from "../../client/remote";
import { html } from "../../common/markup";
import { dotted } from "../../shell/dotted";
import { notify } from "../../shell/toast";
import { bestTasks } from "../../tasks/tasks";
import { consoleElement } from "../frame/console";
import { answerTo, forgetAnswers, isMeant } from "../frame/questions";
import { warning } from "../frame/records";
import { taskText, whoText, yuanOfMicros } from "../frame/texts";
import { decide, decisions, queueCard, queueCards, queues } from "./queues";
import { taskTerms } from "./task-terms";

type Listing = ReplyOf<"GET /admin/tasks/review-queue">["items"][number];

/**
 * The batch buttons come only with a list that has items. They name no record and put their
 * decision into data-admin-batch, by which listingActions tells them from the data-admin-decision
 * of a single card.
 */
export function listingQueue() {
  return [
    queues.listings.value.items.length > 0 &&
      decisions(html``, ["reject", "批量驳回"], ["approve", "批量通过"], "data-admin-batch"),
    queueCards(queues.listings, listingCard, "暂无待审核任务"),
  ];
}

/** Tick and buttons belong to one version: a listing that was corrected meanwhile has to be read again. */
function listingCard(task: Listing) {
  const { id, version } = task;
  return queueCard(
    html`data-admin-task="${id}"`,
    [`任务：${taskText(task.title, id)}`, `发布者：${whoText(task.publisher)}`],
    task.title,
    html`<p class="fine">${dotted(
      task.bountyName,
      task.category,
      task.totalSlots > 0 &&
        task.unitRewardMicros &&
        `${task.totalSlots}份 × ${yuanOfMicros(task.unitRewardMicros)}`,
      `发布者 ${whoText(task.publisher)}`,
    )}</p>`,
    task.isPublisherDisabled && warning("该发布者的账号已被停用，审核前请先查看其处置历史。"),
    taskTerms(task),
    html`<label class="kvl-admin-tick"><input type="checkbox" class="check" data-admin-task-select value="${id}" data-version="${version}">选择此任务</label>`,
    decisions(
      html`data-id="${id}" data-version="${version}"`,
      ["reject", "驳回"],
      ["approve", "审核通过"],
      "data-admin-decision",
    ),
  );
}

export const listingActions: Action[] = [
  { control: "[data-admin-decision]", run: reviewOne },
  { control: "[data-admin-batch]", run: reviewTicked },
];

async function reviewOne(button: HTMLElement) {
  const { id = "", version, adminDecision } = button.dataset;
  // isMeant stands first, so no reason is asked for before it agrees. A false or undefined verdict
  // ends the press without a request.
  const verdict =
    isMeant(button) && verdictOf(button, adminDecision, `请输入驳回原因（至少${SHORTEST_REASON}个字）`);
  if (!verdict) return;
  // A missing version gives NaN, which is not above 0, so no expectedVersion is sent; "3" gives
  // expectedVersion 3.
  const body = { ...verdict, ...(Number(version) > 0 && { expectedVersion: Number(version) }) };
  await decide(
    button,
    "listings",
    [id, body],
    (idempotencyKey) => api("POST /admin/tasks/:id/review", { id, body: { ...body, idempotencyKey } }),
    () => (verdict.decision === "approve" ? "任务已通过并上架" : "任务已驳回"),
  );
  // Not reached after a failure, because decide throws the error on.
  offerForTakedown(verdict);
}

async function reviewTicked(button: HTMLElement) {
  // A tick on a card hidden in the page does not count: the batch covers only what is in sight.
  const inSight = "[data-admin-task]:not(.hidden) [data-admin-task-select]:checked";
  const ticked = [...consoleElement().querySelectorAll<HTMLInputElement>(inSight)];
  // Id and version both have to match: a box drawn for version 3 is passed over once the list
  // holds version 4. The result follows the order of the list, not that of ticking.
  const chosen = queues.listings.value.items.filter(({ id, version }) =>
    ticked.some(({ value, dataset }) => value === id && dataset.version === String(version)),
  );
  const titles = chosen.map(({ title }) => title).join("、") || "尚未勾选";
  const concern = `共${chosen.length}个任务：${titles}`;
  if (!isMeant(button, concern)) return;
  if (chosen.length === 0) return notify("请先勾选待审核任务");
  const question = `请输入批量驳回原因（至少${SHORTEST_REASON}个字）`;
  const verdict = verdictOf(button, button.dataset.adminBatch, question, concern);
  if (!verdict) return;
  // Runs parallel to taskIds, position by position, as both come from `chosen`. One falsy version
  // drops the whole array: [3, 4] is sent, [3, 0] is not.
  const expectedVersions = chosen.map(({ version }) => version);
  const body = {
    ...verdict,
    taskIds: chosen.map(({ id }) => id),
    ...(expectedVersions.every(Boolean) && { expectedVersions }),
  };
  await decide(
    button,
    "listings",
    [body],
    // Each task is decided on by itself, so there is no one reply to keep for a key.
    () => api("POST /admin/tasks/batch-review", { body }),
    ({ updatedCount }) => `批量审核完成${updatedCount === undefined ? "" : `，已更新 ${updatedCount} 条`}`,
  );
  offerForTakedown(verdict);
}

/** The form above the queues offers the hall's tasks. */
function offerForTakedown({ decision }: { decision: string }) {
  if (decision === "approve") void refresh(bestTasks);
}

/**
 * An approval asks for nothing. A refusal counts only from SHORTEST_REASON characters on; a
 * shorter one is forgotten and told in a toast, and the undefined returned makes both callers
 * stop. `concern` has to go to answerTo and forgetAnswers alike.
 */
function verdictOf(button: HTMLElement, decision: string | undefined, question: string, concern?: string) {
  if (decision === "approve") return { decision: "approve" as const };
  const reason = answerTo(button, question, "", concern);
  if (reason.length >= SHORTEST_REASON) return { decision: "reject" as const, reason };
  forgetAnswers(button, concern);
  return void notify(`驳回原因至少${SHORTEST_REASON}个字`);
}
