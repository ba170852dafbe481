/*
 * Takes tasks down over a violation and rules on what their publishers hand in afterwards. The
 * form offers tasks that the console or the hall has already read; takeDown sends the case with
 * its appeal deadline, and decide then reads queues.takedowns again, where the case appears as a
 * card. Each pending submission on a card has two buttons that lead to rule. Both handlers end by
 * refreshing the listings and the hall's tasks, whose contents a case can change.
 */
import { SHORTEST_REASON } from "../../../contract/choices";
import type { ViolationSubmission } from "../../../contract/violations";
import { addHours, TAKEDOWN_APPEAL_HOURS } from "../../../rules/deadlines";
import { api, type ReplyOf } from "../../client/api";
import type { Action } from "../../client/area";
import { refresh } from "../../client/remote";
import { html } from "../../common/markup";
import { serverNow } from "../../common/server-time";
import { caseTexts } from "../../publisher/violation";
import { dotted } from "../../shell/dotted";
import { bestTasks } from "../../tasks/tasks";
import { fieldsOf, saveButton } from "../frame/editors";
import { textsOf } from "../frame/forms";
import { card, coded, pageLink, row } from "../frame/parts";
import { answerTo, forgetAnswers, isMeant } from "../frame/questions";
import { pill } from "../frame/records";
import { joined, taskText, timeText, whoText } from "../frame/texts";
import { lastListed } from "../tasks/tasks-page";
import { decide, decisions, queueCard, queueCards, queues } from "./queues";
import { taskTerms } from "./task-terms";

export function takedownForm() {
  // The name "takedown" stands here, in data-draft and as `draft` in takeDown: change them
  // together.
  const { choice, input, text, tick } = fieldsOf("takedown");
  const rules = (placeholder: string) =>
    html`required minlength="2" maxlength="2000" placeholder="${placeholder}"`;
  return card(
    { title: "新增任务违规处置" },
    html`<form class="kvl-admin-form-grid" data-admin-task-violation data-draft="takedown">
${choice("任务", "taskId", [["", "选择当前展示任务"], ...tasksToChoose()], "", html`required`)}
${input("违规代码", "code", "", rules("违规代码，如 OUTSIDE_CONTACT"))}
<div class="checks">${tick("允许整改", "canRectify", true)}</div>
${text("违规原因", "reason", "", rules("违规原因"))}
${text("平台处置", "penalty", "", rules("平台处置"))}
${saveButton("建立真实违规案件")}</form>`,
    pageLink("tasks", "没有列出的任务，先在“任务与审核”中查到"),
  );
}

/** Those that are reported, then those last found among all tasks, then the hall's */
function tasksToChoose(): [id: string, text: string][] {
  const textOf = (id: string, title: string, publisher?: Parameters<typeof whoText>[0]): [string, string] => [
    id,
    joined(taskText(title, id), publisher && `发布者 ${whoText(publisher)}`),
  ];
  // Only in a report on the task itself is the accused taken for its publisher. For a report on
  // something else, the choice names no publisher.
  const reported = queues.reports.value.items.map(({ task, targetType, accused }) =>
    textOf(task.id, task.title, targetType === "task" ? accused : undefined),
  );
  // Tasks in other states are not offered, even if the last search listed them.
  const found = lastListed
    .filter(({ status }) => ["active", "paused", "platform_review"].includes(status))
    .map(({ id, title, publisher }) => textOf(id, title, publisher));
  // These tasks hold their publisher in two flat fields, which are put into the shape whoText
  // takes.
  const offered = bestTasks.items.map(({ id, title, publisherPublicId: publicId, ...task }) =>
    textOf(id, title, { publicId, displayName: task.publisherDisplayName }),
  );
  // A Map keeps the place of a key's first entry and the value of its last. A task that is
  // reported and also in the hall stands once, among the reported ones, with the hall's text; so
  // one reported without a publisher can still get its publisher named. Entries without an id are
  // dropped.
  return [...new Map([...reported, ...found, ...offered])].filter(([id]) => id);
}

export const takedownQueue = () => queueCards(queues.takedowns, caseCard, "暂无任务违规案件");

function caseCard({
  id,
  title,
  caseNo,
  code,
  reason,
  penalty,
  status,
  submissions,
  taskId,
  task,
  appealDeadline,
}: ReplyOf<"GET /admin/task-violations">["items"][number]) {
  const subject = `任务：${taskText(title, taskId)}`;
  // Decides three things below: whether an appeal waits, whether refusing a remedy is announced as
  // final, and whether the task's terms are drawn for comparison.
  const pending = submissions.filter((submission) => submission.status === "pending");
  // Where an appeal waits too, that decides the case.
  const isAppealed = pending.some(({ submissionType }) => submissionType === "appeal");
  // Set only when the case has a deadline and no appeal waits. Every row receives it, but
  // statementRow uses it just for a pending submission that is not an appeal.
  const refusedRemedy =
    appealDeadline && !isAppealed
      ? `注意：${timeText(appealDeadline)} 后驳回整改资料即结案，任务不再恢复`
      : undefined;
  return queueCard(
    html`data-case="${id}"`,
    [subject, `案件：${joined(caseNo, reason)}`],
    `任务违规 · ${title}`,
    html`<p class="fine">${dotted(reason, html`状态 ${coded(status, caseTexts[status])}`)}${joined(caseNo, code)}${penalty && html`<br>平台处置：${penalty}`}</p>`,
    pending.length > 0 && task && taskTerms(task),
    submissions.map((submission) => statementRow(submission, refusedRemedy)),
  );
}

const REFUSED_APPEAL = "注意：驳回违规申诉即结案，任务不再恢复，待复核的整改资料也一并驳回";

function statementRow(
  { id, submissionType, statement, status, resolution }: ViolationSubmission,
  refusedRemedy: string | undefined,
) {
  // Buttons come only while the submission is pending; afterwards its status takes their place,
  // and the resolution, if there is one, follows the statement.
  return row(
    submissionType === "appeal" ? "违规申诉" : "整改资料",
    html`<span class="kvl-admin-message">${statement}</span>${resolution && html`<br>复核结论：${resolution}`}`,
    status === "pending"
      ? decisions(
          html`data-admin-task-violation-review="${id}"`,
          ["reject", "驳回", submissionType === "appeal" ? REFUSED_APPEAL : refusedRemedy],
          ["approve", "通过恢复"],
        )
      : pill(status),
  );
}

export const takedownActions: Action[] = [
  { control: "[data-admin-task-violation]", on: "submit", run: takeDown },
  { control: "[data-admin-task-violation-review]", run: rule },
];

const WARNING_IS_ELSEWHERE = `注意：任务立即下架，管理员不能直接恢复。发布者须在${TAKEDOWN_APPEAL_HOURS}小时内提交资料，复核通过后才恢复。
只想警告发布者，请用本页上方的“用户查询与违规处置”`;

async function takeDown(form: HTMLElement) {
  const { taskId: id = "", code = "", reason = "", penalty = "", canRectify } = textsOf(form);
  // The form's values hold only the task's id, so the question takes the title from the text of
  // the chosen option.
  const [chosen] = form.querySelector("select")?.selectedOptions ?? [];
  if (!isMeant(form, `任务：${chosen?.textContent}\n${WARNING_IS_ELSEWHERE}`)) return;
  // canRectify got no default above because its absence has a meaning: undefined becomes false,
  // any text becomes true.
  const wish = { code, reason, penalty, canRectify: canRectify !== undefined };
  // Counted from serverNow(), not from the device's clock. It stays out of `wish`, the scope of
  // the key, because it is a different time at each press.
  const deadline = addHours(new Date(serverNow()), TAKEDOWN_APPEAL_HOURS);
  await decide(
    form,
    "takedowns",
    [id, wish],
    (idempotencyKey, keptDeadline) => {
      // Has to be keptDeadline, the number keyedWrite passes in: `deadline` is computed afresh at
      // every press.
      const appealDeadline = new Date(keptDeadline).toISOString();
      const body = { ...wish, fundStatus: "platform_reviewing", appealDeadline, idempotencyKey } as const;
      return api("POST /admin/tasks/:id/violation", { id, body });
    },
    () => "任务违规案件已真实建立",
    // Kept with the key, so that a repetition after a lost answer names the same deadline.
    { prefix: "task-violation", draft: "takedown", version: deadline.getTime() },
  );
  // Not awaited, and not reached when decide throws.
  void refresh(queues.listings, bestTasks);
}

async function rule(button: HTMLElement) {
  if (!isMeant(button)) return;
  const id = button.dataset.adminTaskViolationReview ?? "";
  const decision = button.dataset.decision === "approve" ? "approve" : "reject";
  const resolution = answerTo(
    button,
    "请输入复核结论",
    decision === "approve" ? "资料核验通过，恢复任务原状态" : "资料不足，维持违规处置",
  );
  // An answer shorter than SHORTEST_REASON is forgotten, and nothing is sent.
  if (resolution.length < SHORTEST_REASON) return void forgetAnswers(button);
  // Without a prefix of its own this write falls under "admin-takedowns", apart from the
  // "task-violation" of takeDown, though both belong to the same queue.
  await decide(
    button,
    "takedowns",
    [id, decision, resolution],
    (idempotencyKey) =>
      api("POST /admin/task-violation-submissions/:id/review", {
        id,
        body: { decision, resolution, idempotencyKey },
      }),
    () => "任务违规复核结果已保存",
  );
  // A task that was taken down while it waited for its listing waits again; any other may be taken down anew.
  void refresh(queues.listings, bestTasks);
}
