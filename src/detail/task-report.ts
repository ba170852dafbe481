import type { Id } from "../../contract/common";
import { taskReportReasons } from "../../rules/choices";
import {
  chosenScreenshots,
  compressPicture,
  openPicker,
  type UploadedPicture,
  uploadPicture,
} from "../backend/uploads";
import { byId, icon, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { statusMessage } from "../common/problem";
import { showToast } from "../shell/toast";

/** The form on the report page, and the screenshots that it has uploaded. */
let evidence: UploadedPicture[] = [];
/** Tells a late upload that its report has been closed meanwhile. */
let report = {};

const PICTURES_MAX = 3;

export function startTaskReport() {
  const body = byId("taskInfoBody");
  const picker = byId<HTMLInputElement>("taskReportUpload");
  onInside(body, "input", "#taskReportDescription", (field) => {
    byId("taskReportCount").textContent = String((field as HTMLTextAreaElement).value.length);
  });
  onInside(body, "click", "#taskReportUploadButton", () => {
    if (evidence.length >= PICTURES_MAX) return showToast("最多上传3张证据截图");
    openPicker("taskReportUpload");
  });
  onInside(body, "click", "[data-task-report-remove]", ({ dataset }) => {
    evidence = evidence.filter((_, position) => position !== Number(dataset.taskReportRemove));
    drawPreviews();
  });
  picker.addEventListener("change", () => addEvidence(picker));
}

export function reportForm(): Markup {
  return html`<fieldset class="card rows"><legend class="must">选择举报原因（必填）</legend>
${taskReportReasons.map((reason) => html`<label class="row"><span>${reason}</span><input type="radio" class="radio" name="taskReportReason" value="${reason}"></label>`)}</fieldset>
<section class="card">
  <label class="field">举报说明<textarea id="taskReportDescription" maxlength="300" placeholder="举报说明为必填项，请填写具体情况（至少5个字）"></textarea></label>
  <small class="counter"><span id="taskReportCount">0</span>/300</small>
</section>
<section class="card">
  <header class="head"><h3 class="must">证据截图</h3><small>必填 · 1—3张</small></header>
  <div class="tiles" style="--columns: 3">
    <div class="contents" id="taskReportPreviews"></div>
    <button type="button" class="proof-upload" id="taskReportUploadButton">${icon("plus")}上传证据截图</button>
  </div>
</section>`;
}

export function clearReport() {
  evidence = [];
  report = {};
  const count = document.getElementById("taskReportCount");
  if (!count) return;
  count.textContent = "0";
  byId("taskReportUploadButton").classList.remove("busy");
  drawPreviews();
}

/** What was filled in, once it is enough for a report. */
export function reportToSend() {
  const form = new FormData(byId<HTMLFormElement>("taskInfoBody"));
  const category = taskReportReasons.find((reason) => reason === form.get("taskReportReason"));
  const description = byId<HTMLTextAreaElement>("taskReportDescription").value.trim();
  if (!category || description.length < 5 || evidence.length === 0) return null;
  return { category, description, evidence: evidence.map(({ fileId }) => fileId as Id<"file">) };
}

async function addEvidence(picker: HTMLInputElement) {
  const files = chosenScreenshots(picker, PICTURES_MAX - evidence.length);
  const current = report;
  const button = byId("taskReportUploadButton");
  button.classList.add("busy");
  try {
    for (const file of files) {
      const compressed = await compressPicture(file, "evidence");
      const picture = await uploadPicture(compressed, "report_evidence", file.name || "task-report.jpg");
      if (report !== current) return;
      evidence = [...evidence, picture];
      drawPreviews();
    }
  } catch (error) {
    if (report === current) showToast(statusMessage(error));
  } finally {
    if (report === current) button.classList.remove("busy");
  }
}

function drawPreviews() {
  draw(
    byId("taskReportPreviews"),
    html`${evidence.map(
      ({ preview }, position) =>
        html`<div class="tile"><img src="${preview}" alt="举报证据截图${position + 1}"><button type="button" class="remove" data-task-report-remove="${position}" aria-label="删除第${position + 1}张截图">${icon("close", "small")}</button></div>`,
    )}`,
  );
}
