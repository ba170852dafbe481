import { MOST_ATTACHMENTS } from "../../contract/choices";
import type { Id } from "../../contract/common";
import type { Sent } from "../backend/api";
import { dropWords, markSent, wordsOf } from "../backend/kept-words";
import { keyedWrite } from "../backend/keyed-writes";
import { uploadAs } from "../backend/uploads";
import { fieldOf } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { type PictureForm, pictureForm } from "../shell/picture-form";
import { redraw, redrawNow } from "../shell/redraw";
import { notify } from "../shell/toast";

/** The three forms that send words and pictures to the staff, and what is said when they have arrived. */
const arrivalTexts = {
  "support-create": "客服工单已提交到真实后端",
  "feedback-create": "意见反馈已提交，平台工作人员会在工单中跟进",
  "support-reply": "消息已发送给平台客服",
};
type FormName = keyof typeof arrivalTexts;

const pictures = new Map<FormName, PictureForm<Id<"file">>>();

function picturesOf(name: FormName) {
  const form =
    pictures.get(name) ??
    pictureForm({
      most: MOST_ATTACHMENTS,
      pack: uploadAs("support_attachment"),
      size: "proof",
      ids: { picker: `${name}-picker` },
      name: "工单图片",
      addText: "添加图片",
    });
  pictures.set(name, form);
  return form;
}

export function dropPictures(name: FormName) {
  pictures.get(name)?.drop();
  pictures.delete(name);
}

/** `about`: which ticket is answered */
export function messageFields(
  name: FormName,
  label: string,
  { least = 5, placeholder = "", about = "" } = {},
): Markup {
  const kept = `${name}:${about}`;
  return html`<label class="field">${label}<textarea name="message" data-kept-words="${kept}" required minlength="${least}" maxlength="5000" placeholder="${placeholder}">${wordsOf(kept)}</textarea></label>
${picturesOf(name).draw()}`;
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
  name: FormName,
  form: HTMLElement,
  about: unknown,
  request: (message: NewMessage) => Sent<Reply>,
): Promise<Reply> {
  const message = typedIn(form, "message");
  const chosen = picturesOf(name);
  const attachments = await chosen.packed();
  function empty() {
    if (pictures.get(name) === chosen) dropPictures(name);
    // What the user has gone on to write meanwhile is not lost.
    if (form instanceof HTMLFormElement && typedIn(form, "message") === message) {
      dropWords(form);
      // A field is reset to what was drawn into it.
      redrawNow();
      form.reset();
    }
    redraw();
  }
  const reply = await keyedWrite(
    { prefix: name, scope: [about, message, attachments], name: "消息发送", tidyUp: empty },
    (clientRequestId) => {
      markSent(form, clientRequestId);
      return request({ message, attachments, clientRequestId });
    },
  );
  empty();
  notify(arrivalTexts[name]);
  return reply;
}

export function forgetPictures() {
  for (const name of pictures.keys()) dropPictures(name);
}
