/*
 * Draws what a task asks of its workers for the cards of the console: listings and pending
 * violation cases show the whole through taskTerms, disputed orders only the steps.
 */
import type { TaskTerms } from "../../../contract/admin/tasks";
import type { StepDetail } from "../../../contract/tasks";
import { html } from "../../common/markup";
import { hoursText } from "../../common/time-text";
import { repeatLimitLabel } from "../../detail/repeat-limit";
import { isStepType, stepTypes } from "../../publishing/step-types";
import { facts, pictures } from "../frame/parts";
import { joined, labelOf } from "../frame/texts";

const devices = { all: "不限设备", android: "仅安卓", ios: "仅苹果" };

/** All that a worker would be shown and asked for, the QR pictures too. A term that is not told has no default here. */
export function taskTerms(task: TaskTerms) {
  // Named regions go before regionMode: "不限地区" appears only when a mode is told and no regions
  // are.
  const { submitLimitMinutes, reviewLimitMinutes, regionMode, repeatMode } = task;
  return html`<p class="kvl-admin-message">${task.description || "暂无任务描述"}</p>
${facts({
  时限: joined(
    submitLimitMinutes && `提交 ${hoursText(submitLimitMinutes)}`,
    reviewLimitMinutes && `审核 ${hoursText(reviewLimitMinutes)}`,
  ),
  范围: joined(
    labelOf(devices, task.device),
    task.regions || (regionMode && "不限地区"),
    repeatMode && repeatLimitLabel({ mode: repeatMode, max: task.repeatMax }),
  ),
  任务链接: task.taskUrl && webAddress(task.taskUrl),
  凭证要求: task.proofRequirements.join("；"),
})}
${steps(task.stepDetails)}`;
}

export function steps(all: StepDetail[]) {
  // An empty list gives false instead of an empty `ol`.
  return all.length > 0 && html`<ol class="steps">${all.map(step)}</ol>`;
}

function step({ type, instruction, proof, asset }: StepDetail) {
  // A type that isStepType doesn't know is shown by its raw name, since stepTypes would have no
  // label for it. The asset is an address in a "url" step and a picture in any other.
  return html`<li><i class="tag">${isStepType(type) ? stepTypes[type].label : type}</i> <span class="kvl-admin-message">${instruction}</span>
${proof && html`<p class="fine">${proof}</p>`}${asset && (type === "url" ? html`<p>${webAddress(asset)}</p>` : pictures([asset], "步骤图片"))}</li>`;
}

function webAddress(address: string) {
  // Only http and https, in capitals or not, become a link. An address such as `javascript:…`
  // stays plain text, because as a link it would run in the console when pressed.
  return /^https?:\/\//i.test(address)
    ? html`<a href="${address}" target="_blank" rel="noopener noreferrer">${address}</a>`
    : address;
}
