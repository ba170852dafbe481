/*
 * Runs the page on which a conversation is reported. `open` holds the target and its pictures from
 * `openChatReport` until `closeChatReport`, and `reportChat` sends what it finds there. Words,
 * pictures and the keyed write share one draft name per conversation, made by `draftOf`.
 */
import { chatReportReasons, MOST_CHAT_REPORT_PICTURES, SHORTEST_REPORT } from "../../contract/choices";
import type { Id } from "../../contract/common";
import { api } from "../client/api";
import { draftPictures } from "../client/form-drafts";
import { keyedWrite } from "../client/keyed-writes";
import { uploadAs } from "../client/uploads";
import { byId } from "../common/dom";
import { draw } from "../common/draw";
import { closeLayer, openLayer } from "../shell/layers";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { drawsItself } from "../shell/redraw";
import { notify } from "../shell/toast";

/** The report that is being written */
let open: { targetId: Id<"conversation">; evidence: PictureForm<Id<"file">> } | undefined;

export function startChatReport() {
  drawsItself(byId("chatReportPage"), () => {
    // A value set by script fires no input event, so the drawing has to count the characters as
    // well.
    if (open) draw(byId("chatReportPictures"), open.evidence.draw());
    countCharacters();
  });
  byId("chatReportBack").addEventListener("click", closeChatReport);
  byId("chatReportText").addEventListener("input", countCharacters);
}

/** Whoever goes back into the chat for a screenshot finds his words again: they are filled in with the drawing. */
export function openChatReport(targetId: Id<"conversation">) {
  // The fields are emptied before the form takes on another conversation's draft name, so the
  // earlier words don't stay in it.
  form().reset();
  form().dataset.draft = draftOf(targetId);
  // A report opened over one that was never closed would otherwise leave the earlier pictures
  // undropped.
  open?.evidence.drop();
  const evidence = pictureForm({
    most: MOST_CHAT_REPORT_PICTURES,
    size: "proof",
    pack: uploadAs("report_evidence"),
    ids: { picker: "chatReportUpload", previews: "chatReportPreviews" },
    name: "举报证据",
    removeAttribute: "data-report-remove",
    removeLabel: "删除证据",
    draft: draftPictures(draftOf(targetId)),
  });
  open = { targetId, evidence };
  openLayer(byId("chatReportPage"));
}

function closeChatReport() {
  closeLayer(byId("chatReportPage"));
  open?.evidence.drop();
  open = undefined;
}

export async function reportChat() {
  // Held for the whole run: during the waits below the user may close this report or open another.
  const written = open;
  const category = chatReportReasons.find((reason) => reason === new FormData(form()).get("reportType"));
  const description = byId<HTMLTextAreaElement>("chatReportText").value.trim();
  // The length is taken after trimming, so spaces at either end don't help to reach the minimum.
  if (!category || description.length < SHORTEST_REPORT || !written?.evidence.count()) {
    return notify("请选择举报类型，填写说明并上传证据");
  }
  const report = {
    targetType: "conversation" as const,
    targetId: written.targetId,
    category,
    description,
    evidence: await written.evidence.packed(),
  };
  // The whole report is part of the write's scope, packed evidence included, so changed words or
  // pictures make a different scope.
  const { targetId } = report;
  await keyedWrite(
    { prefix: "report", scope: [targetId, report], name: "举报", draft: draftOf(targetId) },
    (idempotencyKey) => api("POST /reports", { body: { ...report, idempotencyKey } }),
  );
  // Closes only the report that was sent; one opened meanwhile stays as it is.
  if (open === written) closeChatReport();
  notify("举报已提交到平台真实工单");
}

const draftOf = (targetId: Id<"conversation">) => `chat-report ${targetId}`;

const form = () => byId<HTMLFormElement>("chatReportForm");

function countCharacters() {
  byId("chatReportCount").textContent = String(byId<HTMLTextAreaElement>("chatReportText").value.length);
}
