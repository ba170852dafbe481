/*
 * Builds the pieces of markup that activity pages have in common: the status pill, the head, the
 * list of steps and the terms. They take what they show as arguments and keep no state.
 */
import type { OfficialActivity } from "../../contract/activities";
import { html, type Markup } from "../common/markup";
import { cardHead } from "../shell/card-head";

const statusTexts = { active: "进行中", upcoming: "即将开始", ended: "已结束" };

/**
 * A text that is not empty replaces the status word, but the highlight still goes by the status. A
 * status missing from the table reads as ended.
 */
export function activityPill({ status }: OfficialActivity, text = ""): Markup {
  return html`<i class="pill ${status === "active" && "active"}">${text || (statusTexts[status] ?? statusTexts.ended)}</i>`;
}

export function activityHead(activity: OfficialActivity, category: string): Markup {
  return html`<header class="card stack" data-kvl-official-activity-detail="${activity.id}">
  <p class="tags">${activityPill(activity)}<i class="tag">${category}</i></p>
  <h2 class="activity-title">${activity.title}</h2>
  <p class="fine">${activity.summary}</p>
</header>`;
}

/**
 * Steps appear in the order their keys are written. Keys that are whole numbers would break this,
 * as JavaScript puts those first in ascending order.
 */
export function stepsCard(title: string, line: string, steps: Record<string, string>): Markup {
  const items = Object.entries(steps).map(
    ([step, text]) => html`<li><b>${step}</b><p class="fine">${text}</p></li>`,
  );
  return html`<section class="card stack">${cardHead(title, line)}<ol class="steps">${items}</ol></section>`;
}

export function termsCard(...terms: string[]): Markup {
  return html`<section class="card stack"><h3>活动说明</h3>${terms.map((term) => html`<p class="fine">${term}</p>`)}</section>`;
}
