import { PICTURE_BYTES, SCREENSHOT_TOO_LARGE } from "../../contract/choices";
import { closest, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { statusMessage } from "../common/problem";
import { openPicture } from "./picture-viewer";
import { openPicker, type PictureSize, shrinkPicture } from "./pictures";
import { redraw } from "./redraw";
import { showToast } from "./toast";

/**
 * Turns a compressed picture into what the request carries: `dataUrlOf`, or `uploadAs(purpose)` for a file's id. The
 * name is that of the chosen file; a draft has none.
 */
export type Pack<Packed> = (
  picture: Blob,
  onProgress: (share: number) => void,
  name: string,
) => Promise<Packed>;

interface PictureFormOptions<Packed> {
  most: number;
  pack: Pack<Packed>;
  size?: PictureSize;
  /** Of the hidden file field, the button that opens it, and the list of previews */
  ids: { picker: string; button?: string; previews?: string };
  /** What one picture is called; its number follows. */
  name: string;
  addText?: string;
  /** Said when the button is pressed once too often. Without it the button goes when the form is full. */
  fullText?: string;
  /** Carries a picture's position on its remove button. */
  removeAttribute?: `data-${string}`;
  removeLabel?: string;
  /** Marks the hidden file field. */
  pickerAttribute?: `data-${string}`;
  /** The message for a file that is refused; by default, one that is too large. */
  refusalOf?: (file: File) => string | undefined;
  /** Without it, what was chosen goes when the form is closed: `draftPictures(name)`. */
  draft?: PictureDraft;
}

/** Keeps pictures until they are sent. A `File` is as the user chose it, any other has been made smaller. */
export interface PictureDraft {
  /** `show` is called with what is kept, and with none once they have been sent. */
  follow: (show: (pictures: Blob[]) => void) => void;
  keep: (pictures: Blob[]) => void;
  /** What is typed from now on, while pictures are still uploading, is not part of what is sent. */
  beginSending: () => void;
}

/** The pictures of one opening of a form. Make a new one for the next: nothing chosen here can reach it. */
export interface PictureForm<Packed> {
  /** Previews and button, wherever a screen draws them. They need no listeners. */
  draw: () => Markup;
  /** Including those that are still uploading */
  count: () => number;
  /** Waits for the uploads, and fails if one of them does. Called again, it gives the same values. */
  packed: () => Promise<Packed[]>;
  /** The form is closed: frees the previews. A `packed` that waits is still answered. */
  drop: () => void;
}

interface Chosen<Packed> {
  key: number;
  /** As it was chosen, until it is shrunk */
  blob: Blob;
  /** Empty until it is shrunk */
  previewUrl: string;
  isUnwanted?: boolean;
  /** How much of it has been sent; nothing once it is ready. */
  share: number | undefined;
  packed: Promise<Packed>;
}

interface Controls {
  choose: () => void;
  add: (files: File[]) => void;
  remove: (key: number) => void;
}

const openForms = new Map<number, Controls>();
let lastKey = 0;

export function startPictureForms() {
  const formOf = (control: HTMLElement) =>
    openForms.get(Number(closest(control, "[data-picture-form]")?.dataset.pictureForm));
  const on = (type: "click" | "change", selector: string, handle: (control: HTMLElement) => void) =>
    onInside(document.body, type, `[data-picture-form] ${selector}`, handle);

  on("click", ".proof-upload", (button) => formOf(button)?.choose());
  on("click", ".remove", (button) => formOf(button)?.remove(Number(button.parentElement?.dataset.picture)));
  on("click", "img", (preview) => {
    if (preview instanceof HTMLImageElement) openPicture(preview.src, preview.alt);
  });
  on("change", "input", (picker) => {
    if (picker instanceof HTMLInputElement) formOf(picker)?.add([...(picker.files ?? [])]);
  });
}

export function pictureForm<Packed>(options: PictureFormOptions<Packed>): PictureForm<Packed> {
  const { most, pack, size, ids, draft, fullText, refusalOf = tooLarge } = options;
  const formKey = ++lastKey;
  let chosen: Chosen<Packed>[] = [];
  // Shrunk one after the other: an old phone has no memory for three photos at once.
  let shrinking: Promise<unknown> = Promise.resolve();
  openForms.set(formKey, { choose, add, remove });
  draft?.follow(show);

  function choose() {
    if (chosen.length < most) openPicker(ids.picker);
    else if (fullText) showToast(fullText);
  }

  function add(files: File[]) {
    const fitting = files.filter((file) => !refusalOf(file));
    const room = most - chosen.length;
    const problem = files.map(refusalOf).find(Boolean) ?? (fitting.length > room && fullText);
    if (problem) showToast(problem);
    fitting.slice(0, room).forEach(take);
    keep();
    redraw();
  }

  function show(pictures: Blob[]) {
    if (!openForms.has(formKey)) return;
    freePreviews();
    chosen = [];
    pictures.slice(0, most).forEach(take);
    redraw();
  }

  function take(blob: Blob) {
    const packed = shrink(blob).then((small) => send(picture, small, blob instanceof File ? blob.name : ""));
    const picture: Chosen<Packed> = { key: ++lastKey, blob, previewUrl: "", share: 0, packed };
    chosen.push(picture);
    packed.catch((error) => {
      if (isShown(picture)) showToast(statusMessage(error));
      takeOut(picture);
      // A `File` was never shrunk, so the picture itself is at fault and leaves the draft. A shrunk one could only
      // not be uploaded: it stays, and a reload tries again.
      if (picture.blob instanceof File) keep();
    });
  }

  function shrink(blob: Blob): Promise<Blob> {
    if (!(blob instanceof File)) return Promise.resolve(blob);
    const shrunk = shrinking.then(() => shrinkPicture(blob, size));
    shrinking = shrunk.catch(() => {});
    return shrunk;
  }

  function keep() {
    if (openForms.has(formKey)) draft?.keep(chosen.map(({ blob }) => blob));
  }

  const isShown = (picture: Chosen<Packed>) => openForms.has(formKey) && chosen.includes(picture);

  async function send(picture: Chosen<Packed>, shrunk: Blob, name: string) {
    if (picture.isUnwanted) throw new Error("图片已删除");
    if (isShown(picture)) picture.previewUrl = URL.createObjectURL(shrunk);
    picture.blob = shrunk;
    // Stored only when the last one has been shrunk, because storing writes all pictures.
    if (!chosen.some(({ blob }) => blob instanceof File)) keep();
    const tell = (share: number | undefined) => {
      picture.share = share;
      redraw();
    };
    tell(0);
    const packed = await pack(shrunk, tell, name);
    tell(undefined);
    return packed;
  }

  function remove(key: number) {
    const picture = chosen.find((picture) => picture.key === key);
    if (!picture) return;
    picture.isUnwanted = true;
    takeOut(picture);
    keep();
  }

  function takeOut(picture: Chosen<Packed>) {
    URL.revokeObjectURL(picture.previewUrl);
    chosen = chosen.filter((other) => other !== picture);
    redraw();
  }

  async function packed(): Promise<Packed[]> {
    const onTheirWay = chosen.filter(({ share }) => share !== undefined);
    if (onTheirWay.length === 0) return Promise.all(chosen.map((picture) => picture.packed));
    // A picture that the user removes meanwhile is skipped; one whose upload fails is an error.
    const arrival = (picture: Chosen<Packed>) =>
      picture.packed.catch((error) => (picture.isUnwanted ? undefined : Promise.reject(error)));
    await Promise.all(onTheirWay.map(arrival));
    return packed();
  }

  function drop() {
    openForms.delete(formKey);
    freePreviews();
  }

  function freePreviews() {
    for (const { previewUrl } of chosen) URL.revokeObjectURL(previewUrl);
  }

  return {
    draw: () => drawForm(formKey, chosen, options),
    count: () => chosen.length,
    packed() {
      draft?.beginSending();
      return packed();
    },
    drop,
  };
}

const tooLarge = (file: File) => (file.size > PICTURE_BYTES ? SCREENSHOT_TOO_LARGE : undefined);

function drawForm<Packed>(formKey: number, chosen: Chosen<Packed>[], options: PictureFormOptions<Packed>) {
  const { most, ids, name, addText = "上传截图", fullText, removeAttribute = "data-position" } = options;
  const tiles = chosen.map(
    ({ key, previewUrl, share }, position) => html`<div class="tile" data-picture="${key}">
  ${previewUrl && html`<img src="${previewUrl}" alt="${name}${position + 1}">`}
  ${share !== undefined && sendingMark(share)}
  <button type="button" class="remove" ${removeAttribute}="${position}" aria-label="${options.removeLabel ?? `删除第${position + 1}张截图`}">${icon("close", "small")}</button>
</div>`,
  );
  const isHidden = chosen.length >= most && !fullText;
  return html`<div class="tiles picture-form" data-picture-form="${formKey}">
  <div class="contents" id="${ids.previews ?? `${ids.picker}Previews`}">${tiles}</div>
  <button type="button" class="proof-upload ${isHidden && "hidden"}" id="${ids.button ?? `${ids.picker}Button`}">${icon("camera")}${addText}<small>${chosen.length}/${most}</small></button>
  <input type="file" id="${ids.picker}" ${options.pickerAttribute} accept="image/*" ${most > 1 && "multiple"} aria-label="${addText}" hidden>
</div>`;
}

/** The upload progress over a preview. Its parent must be positioned. */
export function sendingMark(share: number): Markup {
  const percent = Math.round(share * 100);
  return html`<span class="sending" role="progressbar" aria-label="图片上传中"
  aria-valuenow="${percent}">${percent > 0 ? `${percent}%` : "处理中…"}<i class="progress" style="--done: ${percent}%"></i></span>`;
}
