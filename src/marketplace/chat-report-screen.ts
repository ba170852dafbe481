/*
 * Lets a user report the open chat conversation with a category, a description and screenshots.
 * The uploaded pictures are held in one module variable, which opening the page empties, uploading
 * and removing change, and sending reads. startChatReport wires the page's buttons, while
 * addEvidence and reportChat are exported for their callers to run when files are picked and the
 * form is sent.
 */
import type { Id } from "../../contract/common";
import type { FileReport } from "../../contract/reports";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { syncPlatformState } from "../backend/platform";
import { compressPicture, type UploadedPicture, uploadPicture } from "../backend/uploads";
import { byId, hide, icon, onInside, show } from "../common/dom";
import { draw, html } from "../common/markup";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself } from "../shell/redraw";
import { notify, showToast } from "../shell/toast";
import { thread } from "./chat";

const MOST_PICTURES = 2;
/**
 * 8 × 1024 × 1024 = 8,388,608 bytes, measured on the chosen file before it is compressed.
 */
const MAX_BYTES = 8 * 1024 * 1024;

let evidence: UploadedPicture[] = [];

export function startChatReport() {
  const page = byId("chatReportPage");
  drawsItself(page, drawEvidence);
  byId("chatReport").addEventListener("click", () => {
    form().reset();
    evidence = [];
    countCharacters();
    openLayer(page);
  });
  byId("chatReportBack").addEventListener("click", () => closeLayer(page));
  byId("chatReportText").addEventListener("input", countCharacters);
  byId("chatReportUploadButton").addEventListener("click", () => {
    const picker = byId<HTMLInputElement>("chatReportUpload");
    // Browsers fire no change event when the same file is picked again, so the old choice is
    // cleared first.
    picker.value = "";
    picker.click();
  });
  onInside(page, "click", "[data-report-remove]", ({ dataset }) => {
    // The button carries the position at the time of drawing, so the previews must be redrawn
    // after a removal: once picture 0 of two is gone, the other one becomes 0.
    evidence = evidence.filter((_picture, position) => position !== Number(dataset.reportRemove));
    drawEvidence();
  });
}

export async function addEvidence(picker: HTMLInputElement) {
  // Files beyond the free places are dropped before the size check. With one picture uploaded, 2 -
  // 1 = 1 file is kept, and a second one that is too large causes no refusal.
  const files = [...(picker.files ?? [])].slice(0, MOST_PICTURES - evidence.length);
  if (files.some(({ size }) => size > MAX_BYTES)) return showToast("单张截图不能超过8MB");
  const button = byId("chatReportUploadButton");
  button.classList.add("busy");
  try {
    // Pictures go up one by one and are drawn as they arrive, so those already uploaded stay when
    // a later one fails. The error still reaches the caller.
    for (const file of files) {
      const picture = await compressPicture(file, "evidence");
      evidence.push(await uploadPicture(picture, "report_evidence", file.name || "chat-report.jpg"));
      drawEvidence();
    }
  } finally {
    button.classList.remove("busy");
  }
}

export async function reportChat() {
  const category = new FormData(form()).get("reportType") as Category | null;
  const description = byId<HTMLTextAreaElement>("chatReportText").value.trim();
  // The length is taken after trimming, so spaces around the text do not help to reach 5, although
  // the counter on the page includes them.
  if (!category || description.length < 5 || evidence.length === 0) {
    return notify("请选择举报类型，填写说明并上传证据");
  }
  const report = {
    targetType: "conversation" as const,
    targetId: thread.conversationId as Id<"conversation">,
    category,
    description,
    evidence: evidence.map(({ fileId }) => fileId as Id<"file">),
  };
  // If the write fails, the error leaves the function here and the page stays open with what was
  // entered.
  await keyedWrite({ prefix: "report", scope: Object.values(report) }, (idempotencyKey) =>
    api<typeof FileReport>("/reports", { method: "POST", body: { ...report, idempotencyKey } }),
  );
  await syncPlatformState(["reports"]);
  closeLayer(byId("chatReportPage"));
  notify("举报已提交到平台真实工单");
}

type Category = "违规引流" | "私下交易" | "辱骂骚扰" | "违法违规" | "其他";

const form = () => byId<HTMLFormElement>("chatReportForm");

function countCharacters() {
  byId("chatReportCount").textContent = String(byId<HTMLTextAreaElement>("chatReportText").value.length);
}

function drawEvidence() {
  draw(
    byId("chatReportPreviews"),
    html`${evidence.map(
      ({ preview }, position) =>
        html`<div class="tile"><img src="${preview}" alt="举报证据${position + 1}"><button type="button" class="remove" data-report-remove="${position}" aria-label="删除证据">${icon("close", "small")}</button></div>`,
    )}`,
  );
  (evidence.length < MOST_PICTURES ? show : hide)(byId("chatReportUploadButton"));
}
