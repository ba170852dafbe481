import { MOST_ATTACHMENTS } from "../../contract/choices";
import type { Id } from "../../contract/common";
import type { Sent } from "../client/api";
import { draftPictures } from "../client/form-drafts";
import { keyedWrite } from "../client/keyed-writes";
import { uploadAs } from "../client/uploads";
import { fieldOf } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { notify } from "../shell/toast";

/** The three forms that send words and pictures to the staff, and what is said when they have arrived. */
const arrivalTexts = {
  "support-create": "客服工单已提交到真实后端",
  "feedback-create": "意见反馈已提交，平台工作人员会在工单中跟进",
  "support-reply": "消息已发送给平台客服",
};

/** They stay when their page is left: pictures go on uploading, and are not sent a second time. */
const pictureForms = new Map<string, PictureForm<Id<"file">>>();

function picturesOf(draft: string) {
  const [name] = draft.split(" ");
  const form =
    pictureForms.get(draft) ??
    pictureForm({
      most: MOST_ATTACHMENTS,
      pack: uploadAs("support_attachment"),
      size: "proof",
      ids: { picker: `${name}-picker` },
      name: "工单图片",
      addText: "添加图片",
      draft: draftPictures(draft),
    });
  pictureForms.set(draft, form);
  return form;
}

/** Ends at sign-out. */
export function forgetPictures() {
  for (const form of pictureForms.values()) form.drop();
  pictureForms.clear();
}

/** `draft`: that of the form around them */
export function messageFields(draft: string, label: string, { least = 5, placeholder = "" } = {}): Markup {
  return html`<label class="field">${label}<textarea name="message" required minlength="${least}" maxlength="5000" placeholder="${placeholder}"></textarea></label>
${picturesOf(draft).draw()}`;
}

export function typedIn(form: HTMLElement, field: string): string {
  return fieldOf(form, field).value.trim();
}

interface NewMessage {
  message: string;
  attachments: Id<"file">[];
  clientRequestId: string;
}

/** `about`: what else tells this message from another with the same words. */
export async function sendMessage<Reply>(
  name: keyof typeof arrivalTexts,
  form: HTMLElement,
  about: unknown,
  request: (message: NewMessage) => Sent<Reply>,
): Promise<Reply> {
  const message = typedIn(form, "message");
  const { draft = name } = form.dataset;
  const attachments = await picturesOf(draft).packed();
  const reply = await keyedWrite(
    { prefix: name, scope: [about, message, attachments], name: "消息发送", draft },
    (clientRequestId) => request({ message, attachments, clientRequestId }),
  );
  notify(arrivalTexts[name]);
  return reply;
}
