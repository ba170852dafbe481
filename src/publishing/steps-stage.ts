/*
 * Draws the steps stage of the publishing form and the foot beneath it. `stepsStage` turns each
 * step into a card, whose texts come from `stepTypes`, and adds the cost rows; `stepsFoot` shows
 * the rules checkbox, the total and the buttons. Nothing here changes the form: the markup carries
 * data attributes by which handlers elsewhere can find the step or action. Both halves reckon the
 * cost from the same form.
 */
import { activePlanId, activePlanName } from "../commerce/holdings";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { dailyQuota } from "../demonstration/owned";
import { dotted } from "../shell/dotted";
import { tileAddress } from "../shell/pictures";
import { chargeOf, costRows, sumText } from "./cost";
import { faultNote } from "./faults";
import type { PublishForm, Step } from "./form";
import { shownAddress } from "./held-pictures";
import { stepTypes } from "./step-types";

/** The second stage of the form: the steps, and what the task costs. */
export function stepsStage(form: PublishForm): Markup {
  const { length } = form.steps;
  return html`<p class="fine">点击步骤卡片编辑内容；可使用上下箭头调整顺序。</p>
<div class="stack" id="publisherStepList">${form.steps.map((step, position) => stepCard(step, position + 1, length))}</div>
${length === 0 && html`<button type="button" class="proof-upload" data-publisher-action="add-step">${icon("plus")}<b>写下第一步</b>至少要有一步“收集截图”</button>`}
${faultNote("stepDetails")}${faultNote("taskUrl")}
<section class="card"><dl class="bill" id="publisherCost">${costRows(form)}</dl><small>平台审核期间不能修改或撤回。上架后内容也不能修改，请仔细核对。</small></section>`;
}

/**
 * `number` counts from 1 and also picks the fault note, so a fault reported for step 2 stands
 * under the second card. With a single step both arrows are marked as being at the end.
 */
function stepCard(step: Step, number: number, count: number) {
  const { label, prompt, state, picture } = stepTypes[step.type];
  const asset = shownAddress(step.asset);
  // These become the card's hidden inputs, one for each key. `asset` is here the address from
  // `shownAddress`, while `state` further down gets the step with its own `asset`.
  const values = { type: step.type, instruction: step.instruction, proof: step.proof, asset };
  const move = (action: string, name: string, arrow: string, isAtEnd: boolean) =>
    html`<button type="button" class="${isAtEnd && "at-end"}" data-step-action="${action}" aria-label="${name}">${arrow}</button>`;
  // The step's key, not its number, identifies the card, since numbers shift when steps are moved
  // or removed.
  return html`<article class="card publishing-step" data-step-editor="${step.key}">
  <header><b>${number}</b>${move("up", "上移", "↑", number === 1)}${move("down", "下移", "↓", number === count)}<button type="button" data-step-action="remove" aria-label="删除">删除</button></header>
  <button type="button" class="row" data-step-summary>${[
    picture && asset ? html`<img class="glyph" src="${tileAddress(asset)}" alt="">` : stepMark(label),
    html`<span><b class="copy short">${step.instruction || prompt}</b><small>${dotted(label, ...state(step).split(" · "))}</small></span>`,
    icon("next", "small"),
  ]}</button>${faultNote("stepDetails", number)}
  ${Object.entries(values).map(([field, value]) => html`<input type="hidden" data-step-field="${field}" value="${value}">`)}
</article>`;
}

/**
 * Takes the first character of the label, so "传二维码" gives "传". A card falls back on it when its
 * type has no picture or the step has no address to show.
 */
export const stepMark = (label: string) => html`<i class="glyph" aria-hidden="true">${label[0]}</i>`;

function quotaText(): string {
  if (!__DEMONSTRATION__) return "不限次数";
  const { remaining, limit } = dailyQuota(activePlanId());
  return `剩余 ${remaining}/${limit} 次`;
}

/** `share`: how much of the form has been sent, while it is on its way */
export function stepsFoot(form: PublishForm, share: number | undefined): Markup {
  // At 0 nothing has gone out yet, and at 1 all is sent but the answer may still be awaited; both
  // show the usual line instead of a percentage. A share of 0.456 reads 46%.
  const isUploading = share !== undefined && share > 0 && share < 1;
  // The test is against `undefined` because a share of 0 must already lock the controls. The
  // checkbox names its form by id, so it belongs to "publisherForm" wherever this foot is placed.
  return html`<fieldset class="publishing-foot" ${share !== undefined && "disabled"}>
  <label class="fine">${[
    html`<input type="checkbox" class="check" name="rulesAccepted" form="publisherForm" ${form.rulesAccepted && "checked"}>`,
    html`<span>我已核对任务信息与步骤，并同意 <button type="button" data-publisher-rule-link="publish">《任务发布规范》</button>。</span>`,
  ]}</label>${faultNote("rulesAccepted")}
  <p><small>${isUploading ? `正在上传 ${Math.round(share * 100)}%` : `今日发布/修改${quotaText()} · ${activePlanName()}`}</small><b>合计 ${sumText(chargeOf(form)?.totalCents)}</b></p>
  <div class="actions">
    <button type="button" class="btn" data-publisher-action="prev-form-stage">上一步</button>
    <button type="button" class="btn" data-publisher-action="preview-task">预览</button>
    <button type="button" class="btn primary" data-publisher-action="submit-platform-v2">提交上架审核</button>
  </div>
</fieldset>`;
}
