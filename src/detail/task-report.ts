/*
 * Builds the form for reporting a task and reads it back. The reason and the description live in
 * the page's form element, from which `typed` takes them afresh, while the screenshots live in the
 * `PictureForm` that the caller passes in. `reportToSend` joins both once they suffice.
 */
import {
  LONGEST_TASK_REPORT,
  MOST_TASK_REPORT_PICTURES,
  SHORTEST_REPORT,
  taskReportReasons,
} from "../../contract/choices";
import type { Id } from "../../contract/common";
import { draftPictures } from "../client/form-drafts";
import { uploadAs } from "../client/uploads";
import { byId } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { type PictureForm, pictureForm } from "../shell/picture-form";

/**
 * For task `t-2` this gives `task-report t-2`. The same key names the draft of the pictures and
 * marks the drawn form, so both need the same value.
 */
export const reportDraft = (taskId: string) => `task-report ${taskId}`;

/** The screenshots of a new report */
export const reportPictures = (draft: string) =>
  pictureForm({
    most: MOST_TASK_REPORT_PICTURES,
    size: "proof",
    pack: uploadAs("report_evidence"),
    ids: { picker: "taskReportUpload", previews: "taskReportPreviews" },
    name: "举报证据截图",
    addText: "上传证据截图",
    fullText: `最多上传${MOST_TASK_REPORT_PICTURES}张证据截图`,
    removeAttribute: "data-task-report-remove",
    draft: draftPictures(draft),
  });

/**
 * The counter shows what the form held when this was drawn, or 0 while it has no description
 * field. It counts surrounding spaces too, which `reportToSend` trims before it checks the length.
 */
export function reportForm(pictures: PictureForm<Id<"file">>, draft: string): Markup {
  return html`<div class="stack" data-draft="${draft}"><fieldset class="card rows"><legend class="must">选择举报原因（必填）</legend>
${taskReportReasons.map((reason) => html`<label class="row"><span>${reason}</span><input type="radio" class="radio" name="taskReportReason" value="${reason}"></label>`)}</fieldset>
<section class="card">
  <label class="field">举报说明<textarea id="taskReportDescription" name="description" maxlength="${LONGEST_TASK_REPORT}" placeholder="举报说明为必填项，请填写具体情况（至少${SHORTEST_REPORT}个字）"></textarea></label>
  <small class="counter"><span id="taskReportCount">${typed().description.length}</span>/${LONGEST_TASK_REPORT}</small>
</section>
<section class="card">
  <header class="head"><h3 class="must">证据截图</h3><small>必填 · 1—${MOST_TASK_REPORT_PICTURES}张</small></header>
  ${pictures.draw()}
</section></div>`;
}

/** What was filled in, once it is enough for a report. */
export async function reportToSend(pictures: PictureForm<Id<"file">>) {
  // Read before the pictures are packed, so typing during the wait doesn't change what is sent.
  const { category, description } = typed();
  if (!category || description.trim().length < SHORTEST_REPORT || pictures.count() === 0) return null;
  return { category, description: description.trim(), evidence: await pictures.packed() };
}

function typed() {
  // `FormData` accepts nothing but a real form element here. A missing description becomes an
  // empty string, and a reason outside the list becomes undefined.
  const form = new FormData(byId<HTMLFormElement>("taskInfoBody"));
  return {
    category: taskReportReasons.find((reason) => reason === form.get("taskReportReason")),
    description: String(form.get("description") ?? ""),
  };
}
