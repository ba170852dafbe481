import type { Id } from "../../contract/common";
import { chatReportReasons } from "../../rules/choices";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { uploadAs } from "../backend/uploads";
import { byId } from "../common/dom";
import { draw } from "../common/draw";
import { closeLayer, openLayer } from "../shell/layers";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { drawsItself } from "../shell/redraw";
import { notify } from "../shell/toast";
import { thread } from "./chat";

/** The screenshots of the report that is open */
let evidence: PictureForm<Id<"file">> | undefined;

export function startChatReport() {
  drawsItself(byId("chatReportPage"), () => evidence && draw(byId("chatReportPictures"), evidence.draw()));
  byId("chatReport").addEventListener("click", openChatReport);
  byId("chatReportBack").addEventListener("click", closeChatReport);
  byId("chatReportText").addEventListener("input", countCharacters);
}

function openChatReport() {
  form().reset();
  countCharacters();
  evidence?.drop();
  evidence = pictureForm({
    most: 2,
    size: "proof",
    pack: uploadAs("report_evidence"),
    ids: { picker: "chatReportUpload", previews: "chatReportPreviews" },
    name: "举报证据",
    removeAttribute: "data-report-remove",
    removeLabel: "删除证据",
  });
  openLayer(byId("chatReportPage"));
}

function closeChatReport() {
  closeLayer(byId("chatReportPage"));
  evidence?.drop();
  evidence = undefined;
}

export async function reportChat() {
  const pictures = evidence;
  const category = chatReportReasons.find((reason) => reason === new FormData(form()).get("reportType"));
  const description = byId<HTMLTextAreaElement>("chatReportText").value.trim();
  if (!category || description.length < 5 || !pictures?.count()) {
    return notify("请选择举报类型，填写说明并上传证据");
  }
  const report = {
    targetType: "conversation" as const,
    targetId: thread.conversationId as Id<"conversation">,
    category,
    description,
    evidence: await pictures.packed(),
  };
  await keyedWrite({ prefix: "report", scope: Object.values(report) }, (idempotencyKey) =>
    api("POST /reports", { body: { ...report, idempotencyKey } }),
  );
  if (evidence === pictures) closeChatReport();
  notify("举报已提交到平台真实工单");
}

const form = () => byId<HTMLFormElement>("chatReportForm");

function countCharacters() {
  byId("chatReportCount").textContent = String(byId<HTMLTextAreaElement>("chatReportText").value.length);
}
