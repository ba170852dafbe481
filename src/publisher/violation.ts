/*
 * Shows a publisher what a takedown of his task means and lets him answer it with a remediation or
 * an appeal. Buttons on the card open a sheet for the task; the sheet is drawn from the stored
 * task and holds a form for each answer still on offer. A submitted form reaches `sendStatement`,
 * which writes through `operateTask`, puts the new submission into the store and then reads the
 * task again. Texts and forms are all derived from the violation's case and its submissions, so
 * they change as soon as the stored task does.
 */
import { SHORTEST_APPEAL, STATEMENT_TOO_SHORT } from "../../contract/choices";
import type { OwnTask } from "../../contract/tasks";
import type { Violation, ViolationCase, ViolationSubmission } from "../../contract/violations";
import { statementObstacle } from "../../rules/task-states";
import { api } from "../client/api";
import type { Action } from "../client/area";
import { refresh } from "../client/remote";
import { byId, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { secondText } from "../common/time-text";
import { openDialog } from "../shell/dialog";
import { whenRead } from "../shell/lists";
import { notify } from "../shell/toast";
import { ownTask, ownTaskSource, takeOwnTask, taskOf } from "./own-tasks";
import { taskButton } from "./parts";
import { operateTask } from "./task-writes";

type Kind = ViolationSubmission["submissionType"];

/**
 * Typed over each fund status, so a new one in the contract fails to compile until it has a text
 * here.
 */
const fundTexts: Record<ViolationCase["fundStatus"], string> = {
  platform_reviewing: "平台核验中",
  in_use: "原任务资金继续履约",
  refunded: "未使用资金已退回",
};
/**
 * Once a takedown is upheld, funds still under review get another text: they come back after all
 * orders have ended. Every other combination is read from the table.
 */
export const fundText = ({ status, fundStatus }: ViolationCase) =>
  status === "upheld" && fundStatus === "platform_reviewing" ? "订单全部结束后退回" : fundTexts[fundStatus];
export const caseTexts = { open: "处理中", restored: "已恢复展示", upheld: "维持违规下架" };
const statementTexts = { pending: "审核中", approved: "已通过", rejected: "未通过" };

/**
 * `beginning` is put into a form only when that kind was asked for; `sent` is what the user is
 * told after a successful submission.
 */
const kinds = {
  remediation: {
    name: "整改",
    button: "提交整改资料",
    beginning: "已完成违规内容整改，并重新核对任务规则。",
    sent: "整改资料已进入平台复核",
  },
  appeal: {
    name: "申诉",
    button: "提交申诉",
    beginning: "请平台重新核验该任务的违规判定和相关证据。",
    sent: "违规申诉已进入平台复核",
  },
};

/**
 * Judged by server time at each call, so an answer can stop being offered between two drawings of
 * the same violation.
 */
const isOffered = (violation: Violation, kind: Kind) =>
  !statementObstacle(violation, kind, new Date(serverNow()));

const penaltyText = ({ case: { status, penalty } }: Violation) => `${caseTexts[status]} · ${penalty}`;

const appealTexts = { pending: "申诉处理中", approved: "申诉已通过", rejected: "申诉未通过" };

/** How far the publisher's answers to a takedown have come */
export function answerText(violation: Violation): string {
  // The order decides: a pending remediation hides an appeal, and an appeal of whatever status
  // hides the state of the case. A rejected remediation alone counts for nothing here, so an open
  // case again reads "可提交整改或申诉".
  if (isRemedied(violation)) return "整改资料审核中";
  const appeal = violation.submissions.find(({ submissionType }) => submissionType === "appeal");
  if (appeal) return appealTexts[appeal.status];
  return violation.case.status === "open" ? "可提交整改或申诉" : caseTexts[violation.case.status];
}

/**
 * Only a pending remediation counts, not an approved or rejected one.
 */
const isRemedied = ({ submissions }: Violation) =>
  submissions.some(({ submissionType, status }) => submissionType === "remediation" && status === "pending");

/** A takedown in three lines */
export function violationFacts({ violation }: OwnTask, stateText = penaltyText): Markup {
  // A task can be asked for its facts before it has a violation; it then adds nothing to the page.
  if (!violation) return html``;
  return html`<dl class="bill publisher-facts">${[
    html`<div><dt>违规编号</dt><dd>${violation.case.caseNo}</dd></div>`,
    html`<div><dt>处置状态</dt><dd>${stateText(violation)}</dd></div>`,
    html`<div><dt>资金状态</dt><dd>${fundText(violation.case)}</dd></div>`,
  ]}</dl>`;
}

export function violationButtons(task: OwnTask): Markup[] {
  const { violation } = task;
  if (!violation) return [];
  // Answers not on offer come out as `false` and are filtered away, so the result holds only
  // buttons. A pending remediation shows a disabled button, which tells the state without opening
  // anything.
  return [
    taskButton(task, "violation-detail", "查看处置"),
    isOffered(violation, "remediation") && taskButton(task, "violation-remediate", "提交整改"),
    isRemedied(violation) &&
      html`<button type="button" data-task-action="violation-remediate" data-task-id="${task.id}" disabled>整改审核中</button>`,
    isOffered(violation, "appeal") && taskButton(task, "violation-appeal", "提交申诉"),
  ].filter((button) => button !== false);
}

export function startViolations() {
  // "violation-detail" is missing on purpose of the lookup: it yields `undefined`, and the sheet
  // opens without a preferred form.
  const wanted: Record<string, Kind> = { "violation-remediate": "remediation", "violation-appeal": "appeal" };
  onInside(byId("publisherPage"), "click", '[data-task-action^="violation-"]', (control) => {
    const task = taskOf(control);
    if (task) openViolation(task.id, wanted[control.dataset.taskAction ?? ""]);
  });
}

export function openViolation(id: string, wanted?: Kind) {
  // Only the id is kept, so each drawing takes the task from the store and shows what a later read
  // has brought.
  openDialog({
    frame: "mineSheet",
    title: "违规处置",
    draw: () => whenRead(ownTaskSource(id), () => caseSheet(id, wanted)),
  });
  // Not awaited, so the scrolling below works on what is drawn by then. If the wanted form is not
  // there, because the task is still being read or the answer is not on offer, nothing is
  // scrolled.
  void refresh(ownTaskSource(id));
  if (wanted)
    document.querySelector(`[data-mine-violation-form="${wanted}"]`)?.scrollIntoView({ block: "nearest" });
}

function caseSheet(id: string, wanted?: Kind): Markup {
  const violation = ownTask(id)?.violation;
  if (!violation) return html``;
  const { caseNo, reason, penalty, status, appealDeadline, canRectify } = violation.case;
  // `false` when this answer is not on offer, and the sheet then has no form of that kind.
  const form = (kind: Kind) =>
    isOffered(violation, kind) && statementForm(id, kind, draftOf(id, violation, kind), kind === wanted);
  // The deadline appears only for an open case that has one. The remark that it keeps running is
  // added when a remediation is possible or already under review.
  return html`<div class="stack publisher-case">
  <section class="boxed fine">${[
    html`<h3>违规编号 ${caseNo}</h3>`,
    html`<p>原因：${reason}</p>`,
    html`<p>处置：${penalty}</p>`,
    html`<p>资金状态：${fundText(violation.case)} · 当前状态：${caseTexts[status]}</p>`,
    status === "open" &&
      appealDeadline &&
      html`<p>申诉截止：${secondText(appealDeadline)}${(canRectify || isRemedied(violation)) && "，整改审核期间不顺延"}</p>`,
  ]}</section>
  <section><h3>已提交记录</h3>${violation.submissions.length > 0 ? violation.submissions.map(statementRow) : html`<small>暂无提交记录</small>`}</section>
  ${form("remediation")}${form("appeal")}
</div>`;
}

/**
 * The platform's resolution takes the place of the publisher's own words as soon as there is one.
 */
function statementRow({ submissionType, status, resolution, statement }: ViolationSubmission): Markup {
  return html`<p class="row"><span><b>${kinds[submissionType].name}</b><small class="lines">${statementTexts[status]} · ${resolution || statement}</small></span></p>`;
}

/** What is typed for one case must not reach another of which the server tells no number either. */
const draftOf = (id: string, { case: { caseNo } }: Violation, kind: Kind) =>
  `${kind} ${caseNo === "-" ? id : caseNo}`;

/** The one that was asked for comes with a first sentence. */
function statementForm(id: string, kind: Kind, draft: string, isWanted: boolean): Markup {
  // The form carries what `sendStatement` needs: the kind, the task's id, and a draft key that
  // `draftOf` builds in both places. If the two keys differed, the stored draft would no longer
  // match the form.
  const { name, button, beginning } = kinds[kind];
  return html`<form class="stack" data-mine-violation-form="${kind}" data-task-id="${id}" data-draft="${draft}" novalidate>
  <h3>提交${name}</h3>
  ${kind === "remediation" && html`<p class="note info">用于说明任务以外的整改，如推广页面已更正；通过后任务按原内容恢复。任务内容不能修改，需要改动的请到管理中心“克隆合规任务”。</p>`}
  <label class="field">${name}说明<textarea name="statement" required minlength="${SHORTEST_APPEAL}" maxlength="2000">${isWanted && beginning}</textarea></label>
  ${kind === "appeal" && html`<p class="note">申诉只能提交一次：未通过即结案，之后不能再提交整改或申诉</p>`}
  <button type="submit" class="btn ${isWanted ? "primary" : "soft"}">${button}</button>
</form>`;
}

/**
 * Anything that starts with "violation-" passes, the other three only as whole words.
 * "task-detail" is let through, while "end" and "republish" are not.
 */
const whileTakenDown = /^(violation-|workspace$|detail$|task-detail$)/;

export const violationActions: Action[] = [
  {
    control: "[data-task-action]",
    // Takes hold only for a taken-down task and an action outside the list above; `run` then
    // explains instead of acting.
    when: (control) =>
      taskOf(control)?.status === "violated" && !whileTakenDown.test(control.dataset.taskAction ?? ""),
    run: () => notify("违规下架任务仅可查看处置、提交整改或申诉"),
  },
  { control: "[data-mine-violation-form]", on: "submit", run: sendStatement },
];

async function sendStatement(form: HTMLElement) {
  const task = taskOf(form);
  if (!task?.violation) return;
  // Anything but "appeal" counts as a remediation, so the path sent to the server is one of two.
  const kind = form.dataset.mineViolationForm === "appeal" ? "appeal" : "remediation";
  const statement = form.querySelector("textarea")?.value.trim() ?? "";
  // Measured after trimming, so spaces don't count. The form is marked `novalidate`, which keeps
  // the browser from enforcing its own minimum on submit.
  if (statement.length < SHORTEST_APPEAL) return notify(STATEMENT_TOO_SHORT);
  // The scope holds the text and the number of earlier submissions instead of the task's version.
  // Sending the same text again before a submission is added is thus the same write, while a
  // changed text is a new one.
  const { submission } = await operateTask(
    task,
    {
      prefix: `violation-${kind}`,
      scope: [statement, task.violation.submissions.length],
      name: "提交",
      draft: draftOf(task.id, task.violation, kind),
    },
    ({ idempotencyKey }) =>
      api(`POST /publisher/tasks/:id/violation/${kind}`, {
        id: task.id,
        body: { statement, evidence: [], idempotencyKey },
      }),
  );
  // The reply holds just the new submission. It goes in front of those known at the press, so the
  // store shows it before the read started at the end brings the server's own list.
  const submissions = [submission, ...task.violation.submissions];
  takeOwnTask({ ...task, violation: { ...task.violation, submissions } });
  notify(kinds[kind].sent);
  void refresh(ownTaskSource(task.id));
}
