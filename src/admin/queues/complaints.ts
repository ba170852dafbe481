/*
 * Draws the cards for appeals and reports and carries out the decision pressed on them. Each card
 * writes its record's id into the attributes of its two buttons; the handlers read id and decision
 * back from there, stop unless isMeant agrees and answerTo yields a text, and hand the result to
 * decide, which sends it and reads that queue again. The appeal handler also looks its item up in
 * queues.appeals, the list the cards are drawn from, for what the attributes don't carry.
 */
import type { AdminReport, Appeal } from "../../../contract/admin/queues";
import { yuan } from "../../../rules/money";
import { api } from "../../client/api";
import type { Action } from "../../client/area";
import { html, type MarkupValue } from "../../common/markup";
import { actorText } from "../frame/exact-texts";
import { facts, pictures } from "../frame/parts";
import { answerTo, isMeant } from "../frame/questions";
import { warning } from "../frame/records";
import { joined, taskText, timeText, toldYuan, whoText } from "../frame/texts";
import { decide, decisions, queueCard, queueCards, queues } from "./queues";
import { steps } from "./task-terms";

/** What users bring before the platform: appeals and reports. */
export const appealQueue = () => queueCards(queues.appeals, appealCard, "暂无任务申诉");
export const reportQueue = () => queueCards(queues.reports, reportCard, "暂无举报工单");

/**
 * Filled while the module loads, above the handlers it names. That works because they are function
 * declarations, which are hoisted; as const arrows they would throw here.
 */
export const complaintActions: Action[] = [
  { control: "[data-admin-appeal]", run: reviewAppeal },
  { control: "[data-admin-report]", run: reviewReport },
];

function appealCard(appeal: Appeal) {
  const { id, kind, reason, member, createdAt, device, paysWhenAccepted } = appeal;
  return queueCard(
    html`data-case="${id}"`,
    concernOf(appeal),
    kind === "device" ? "设备重复申诉" : "任务申诉",
    statement(`申诉人 ${whoText(member)} · ${timeText(createdAt)}`, reason, appeal.evidence),
    kind === "order" && disputedOrder(appeal),
    device && sharedDevice(device),
    paysWhenAccepted && warning("此前已有申诉成立并退回复核：再次接受，订单将直接审核通过并付款。"),
    decisions(
      html`data-admin-appeal="${id}" data-kind="${kind}"`,
      ["reject", "驳回", device ? lossText(device) : ORDER_STAYS_UNPAID],
      ["approve", kind === "device" ? "接受申诉" : paysWhenAccepted ? "接受并付款" : "接受并退回复核"],
    ),
  );
}

const ORDER_STAYS_UNPAID = "注意：驳回后，订单以未通过结束，不支付赏金";

/**
 * What a refusal costs in a device appeal. With lostCents 500 and isLast true, the end of all
 * appeals and the lost reward are both named; with 0 and true, only the end of appeals; with 500
 * and false, the lost reward alone. With 0 and false it is undefined, and decisions then gives the
 * button no text of its own for the question.
 */
function lossText({ inviter, lostCents, isLast }: NonNullable<Appeal["device"]>) {
  const loss = `邀请人${whoText(inviter)}因此暂缓的奖励${yuan(lostCents)}将永久取消`;
  if (isLast) return `注意：驳回后，该用户不能再申诉${lostCents > 0 ? `，${loss}` : ""}`;
  return lostCents > 0 ? `注意：驳回后，${loss}，以后申诉成立也不再补发` : undefined;
}

function sharedDevice({ inviter, others, heldCents }: NonNullable<Appeal["device"]>) {
  return facts({
    邀请人: actorText(inviter),
    同设备其他账号: others.map(actorText).join("、") || "无",
    暂缓发放的奖励: toldYuan(heldCents),
  });
}

/** What was asked for, what was handed in, why it was rejected, and what both have said since */
function disputedOrder({ taskTitle, orderNo, publisher, stepDetails = [], submission, ...said }: Appeal) {
  // Without a submission this is an empty list, so the member's box below is still drawn, with
  // empty text.
  const values = submission?.stepValues.map(({ label, value }) => `${label}：${value}`) ?? [];
  // The description and the arguments are left out when absent. The submission and the publisher's
  // reason keep their boxes even then, so an empty box means that nothing was told.
  return [
    facts({ 任务: taskTitle, 订单号: orderNo, 悬赏主: publisher && whoText(publisher) }),
    said.description && statement("任务描述", said.description),
    steps(stepDetails),
    statement("会员提交", [submission?.note, ...values].filter(Boolean).join("\n"), submission?.proofs),
    statement("悬赏主驳回理由", said.rejectionReason, said.rejectionEvidence),
    said.arguments?.map(({ side, turnNumber, statement: text, evidence }) =>
      statement(`${side === "member" ? "会员" : "悬赏主"}第${turnNumber}次辩诉`, text, evidence),
    ),
  ];
}

function statement(whose: string, text: MarkupValue, evidence: string[] = []) {
  return html`<div class="boxed"><small>${whose}</small><p class="kvl-admin-message">${text}</p>${pictures(evidence, "证据图片")}</div>`;
}

const ONLY_REPORT_ENDS = "注意：这里只结束举报，不下架任务。要下架任务或处置用户，请先在本页上方完成";

function reportCard({
  id,
  category,
  targetType,
  description,
  evidence,
  reporter,
  accused,
  task,
  createdAt,
}: AdminReport) {
  const subject = taskText(task.title, task.id);
  return queueCard(
    html`data-case="${id}"`,
    [`举报人：${whoText(reporter)}`, `被举报人：${whoText(accused)}`, subject && `任务：${subject}`],
    `举报 · ${category || targetType}`,
    facts({
      [targetType === "task" ? "被举报任务" : "会话所属任务"]: subject,
      被举报人: whoText(accused),
    }),
    statement(`举报人 ${whoText(reporter)} · ${timeText(createdAt)}`, description, evidence),
    decisions(
      html`data-admin-report="${id}"`,
      ["rejected", "驳回"],
      ["resolved", "处理完成", ONLY_REPORT_ENDS],
    ),
  );
}

/**
 * A reward of 0 is still named, because only undefined leaves it out; a missing order number drops
 * the order's line.
 */
const concernOf = ({ member, orderNo, taskTitle, rewardCents }: Appeal) => [
  `申诉人：${whoText(member)}`,
  ...(orderNo ? [`订单：${joined(orderNo, taskTitle)}`] : []),
  ...(rewardCents === undefined ? [] : [`订单赏金：${yuan(rewardCents)}`]),
];

async function reviewAppeal(button: HTMLElement) {
  const { adminAppeal: id = "", kind } = button.dataset;
  // If the item is no longer in the list, `appeal` is undefined: the text proposed for accepting
  // an order appeal is then the one for returning the order, and no createdAt is sent.
  const appeal = queues.appeals.value.items.find((item) => item.id === id);
  if (!isMeant(button)) return;
  // Whatever is not exactly "approve" counts as a refusal, so a missing attribute can't approve.
  const decision = button.dataset.decision === "approve" ? "approve" : "reject";
  const returned = appeal?.paysWhenAccepted ? "证据充分，接受申诉" : "接受申诉，退回悬赏主重新审核";
  const accepted = kind === "device" ? "接受申诉，解除设备重复限制" : returned;
  const proposed = decision === "approve" ? accepted : "维持原审核结果";
  const resolution = answerTo(button, "请输入申诉处理结论", proposed);
  if (!resolution) return;
  // Goes into the wish as well as the body. The wish is the scope of the key in decide, so an
  // appeal with another createdAt under the same id is another write.
  const seen = appeal?.createdAt ? { createdAt: appeal.createdAt } : {};
  await decide(
    button,
    "appeals",
    [id, decision, resolution, seen],
    (idempotencyKey) =>
      api("POST /admin/appeals/:id/review", { id, body: { decision, resolution, ...seen, idempotencyKey } }),
    () => "申诉已完成真实复核",
  );
}

/**
 * Takes the same steps as reviewAppeal, but finds all it needs in the button. The words for the
 * decision differ, too: "resolved" and "rejected" have to match what reportCard gives to
 * decisions.
 */
async function reviewReport(button: HTMLElement) {
  if (!isMeant(button)) return;
  const id = button.dataset.adminReport ?? "";
  const decision = button.dataset.decision === "resolved" ? "resolved" : "rejected";
  const resolution = answerTo(
    button,
    "请输入处理结论",
    decision === "resolved" ? "平台已核查并完成处理" : "证据不足，工单驳回",
  );
  if (!resolution) return;
  await decide(
    button,
    "reports",
    [id, decision, resolution],
    (idempotencyKey) =>
      api("POST /admin/reports/:id/review", { id, body: { decision, resolution, idempotencyKey } }),
    () => "举报工单已处理",
  );
}
