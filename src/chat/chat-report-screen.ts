import type { Id } from "../../contract/common";
import type { chatReportReasons } from "../../rules/choices";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import {
  chosenScreenshots,
  compressPicture,
  openPicker,
  type UploadedPicture,
  uploadPicture,
} from "../backend/uploads";
import { byId, icon, onInside, show } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself } from "../shell/redraw";
import { notify } from "../shell/toast";
import { thread } from "./chat";

const MOST_PICTURES = 2;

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
  byId("chatReportUploadButton").addEventListener("click", () => openPicker("chatReportUpload"));
  onInside(page, "click", "[data-report-remove]", ({ dataset }) => {
    evidence = evidence.filter((_picture, position) => position !== Number(dataset.reportRemove));
    drawEvidence();
  });
}

export async function addEvidence(picker: HTMLInputElement) {
  const files = chosenScreenshots(picker, MOST_PICTURES - evidence.length);
  const button = byId("chatReportUploadButton");
  button.classList.add("busy");
  try {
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
  await keyedWrite({ prefix: "report", scope: Object.values(report) }, (idempotencyKey) =>
    api("POST /reports", { body: { ...report, idempotencyKey } }),
  );
  closeLayer(byId("chatReportPage"));
  notify("举报已提交到平台真实工单");
}

type Category = (typeof chatReportReasons)[number];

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
  show(byId("chatReportUploadButton"), evidence.length < MOST_PICTURES);
}
