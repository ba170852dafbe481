/*
 * Draws one task as a card in its publisher's list: heading, slots, notices and a row of tools.
 * The task's status decides most of it, namely which word of the platform is shown, where the
 * heading leads and which tools `toolsOf` returns. Lines that don't apply come out as `false` or
 * an empty string in the template. Nothing is handled here: the buttons carry an action and the
 * task's id in data attributes, for listeners elsewhere to pick up.
 */
import type { OwnTask } from "../../contract/tasks";
import { yuan } from "../../rules/money";
import { unitRewardCents } from "../../rules/task-charges";
import { taskDisplayNo } from "../../rules/task-number";
import { allows } from "../../rules/task-states";
import { html, type Markup } from "../common/markup";
import { serverNow } from "../common/server-time";
import { dotted } from "../shell/dotted";
import { isTopped } from "../tasks/tasks";
import { hiddenText, isHidden } from "./own-tasks";
import { figure, taskButton } from "./parts";
import { promotionButton } from "./promotion-buttons";
import { violationButtons, violationFacts } from "./violation";

/** A task in its publisher's list, with all that can be done to it in its state. */
export function taskCard(task: OwnTask): Markup {
  const { id, status } = task;
  const { appealed } = task.applicationCounts;
  // A full task is mentioned only while it can still be adjusted, as the line invites the
  // publisher to add slots.
  const isFull = allows(task, "adjust") && task.availableSlots <= 0;
  // Empty for a task that is not pinned, which leaves out the whole countdown line.
  const pinned = topRemainingText(task);
  const tools = toolsOf(task);
  return html`<article class="card stack publisher-task" data-task-id="${id}">
  <header class="summary">${openButton(task)}${status !== "ended" && waitingButton(task)}</header>
  ${platformWord(task)}
  <p class="publisher-slots">${figure("悬赏名额：", `${task.totalSlots} 个`)}${figure("已完成：", `${task.completedCount} 个`)}${figure("剩余：", `${task.availableSlots} 个`)}</p>
  ${isFull && html`<p class="fine"><i class="flag">满</i>名额已满 · 可加量继续展示；全部通过后任务自动结束，不能再加量</p>`}
  ${isHidden(task) && html`<p class="fine">暂不展示 · ${hiddenText(task)}</p>`}
  ${pinned && html`<p class="fine"><i class="flag pin">顶</i><span data-publisher-top-countdown data-task-id="${id}">置顶剩余 ${pinned}</span></p>`}
  ${appealed > 0 && html`<p class="fine"><i class="flag">诉</i>${appealed} 件申诉未结束 <button type="button" class="link" data-mine-action="rights-protection">查看申诉 ›</button></p>`}
  ${status === "violated" && violationFacts(task)}
  ${tools.length > 0 && html`<p class="tools ${!allows(task, "adjust") && "few"}">${tools}</p>`}
</article>`;
}

/** "2小时5分", a begun minute counting whole; "" when the task is not pinned */
export function topRemainingText(task: OwnTask): string {
  if (!isTopped(task)) return "";
  // Rounded up before it is split, so that the minutes can't come out as 60: 2 hours, 4 minutes
  // and 10 seconds are 124.17 minutes, thus 125, shown as 2小时5分. Exactly one hour gives 1小时0分.
  const minutes = Math.ceil((Date.parse(task.toppedUntil ?? "") - serverNow()) / 60_000);
  return `${Math.floor(minutes / 60)}小时${minutes % 60}分`;
}

/** A task that nobody could sign up for yet has nothing to manage. */
function openButton(task: OwnTask): Markup {
  // Both statuses lead to the plain details; in the others the button opens the workspace.
  const [action, label] = ["platform_review", "rejected"].includes(task.status)
    ? ["task-detail", "查看任务详情"]
    : ["workspace", "打开任务管理中心"];
  const name = task.bountyName || "待补充名称";
  return html`<button type="button" data-task-action="${action}" data-task-id="${task.id}" aria-label="${label}：${name}">${[
    html`<h3>${name} <span class="money">（${yuan(unitRewardCents(task))}）</span></h3>`,
    html`<small>${dotted(task.category, `任务编号 ${taskDisplayNo(task.id)}`, `浏览 ${task.viewCount} 次`)}</small>`,
  ]}</button>`;
}

/**
 * Opens the same workspace as the heading, but names the pending group as its target. It stays
 * there with a count of 0, only in a quieter look; `taskCard` leaves it out for ended tasks.
 */
function waitingButton({ id, applicationCounts: { pending } }: OwnTask): Markup {
  return html`<button type="button" class="btn small ${pending > 0 ? "soft" : "quiet"}" data-task-action="workspace" data-task-id="${id}" data-workspace-target="pending">待审核 (${pending})</button>`;
}

/**
 * A takedown and a waiting check have words of their own and hide any earlier opinion. In the
 * other statuses the opinion is shown if there is one.
 */
function platformWord(task: OwnTask) {
  if (task.status === "violated") return html`<p class="note">违规原因：${task.violation?.case.reason}</p>`;
  if (task.status === "platform_review") return html`<p class="fine">审核：待平台审核</p>`;
  return platformOpinion(task);
}

/** What the platform asks for, if it has sent the task back */
export const platformOpinion = ({ platformReason, status }: OwnTask) =>
  platformReason &&
  html`<p class="note"><span>审核意见：${platformReason}${status === "rejected" && html`<br>任务类型不能修改，需要更换的请新建任务。`}</span></p>`;

function toolsOf(task: OwnTask): Markup[] {
  const own = (action: string, label: string) => taskButton(task, action, label);
  // Takes its action type from `promotionButton`, so a name unknown there fails to compile here.
  const promoting = (...actions: Parameters<typeof promotionButton>[1][]) =>
    actions.map((action) => promotionButton(task, action));
  // Shared by active and paused tasks, which differ in what stands around it: pinning and
  // refreshing directly is offered to active ones only, delisting to paused ones.
  const enlarging = [own("increase", "加量"), own("increase-price", "加价"), ...promoting("quick-review")];
  switch (task.status) {
    case "active":
      return [
        ...promoting("top", "refresh", "schedule-top", "auto-refresh", "refresh-pack", "top-pack"),
        ...enlarging,
        own("pause", "暂停"),
      ];
    case "paused":
      // A paused task keeps the packs on offer, though not their use.
      return [
        own("resume", "开启"),
        ...enlarging,
        ...promoting("refresh-pack", "top-pack"),
        own("end", "下架退款"),
      ];
    case "rejected":
      return [own("edit", "修改"), own("end", "下架退款")];
    case "ended":
      return [own("republish", "重新发布"), own("delete-record", "删除记录")];
    case "violated":
      return violationButtons(task);
    default:
      // Covers a task under platform review, among others. With an empty list the card leaves out
      // the row of tools altogether.
      return [];
  }
}
