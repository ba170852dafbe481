import { byId, isShown } from "../common/dom";
import { draw, setAside } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "./layers";
import { drawsItself, redraw } from "./redraw";

/** A question or a small matter that needs no page. It lies over whatever the user is looking at. */
export interface Dialog {
  title: string;
  /** What stands under the title. Drawn anew whenever a model or one of its fields changes. */
  draw: () => Markup;
  /** What the button does whose action is `confirmShown`. It closes the dialog itself, when it has succeeded. */
  confirm?: (dialog: Dialog) => unknown;
  /** It was closed, or another has taken its place. */
  left?: () => void;
  /** The id of the record that it is about */
  about?: string;
  /** For an area whose dialogs have a frame of their own */
  frame?: Frame;
}

/** The frames in `dialogs.html`, each for one dialog at a time. They differ in their look, and hosts know their ids. */
const frames = [
  "publisherDialog",
  "personalDialog",
  "commerceDialog",
  "publisherStepLayer",
  "mineSheet",
  "passwordDialog",
] as const;
type Frame = (typeof frames)[number];
const usual: Frame = "publisherDialog";

const current = new Map<string, Dialog>();

const titleOf = (frame: Frame) => byId(frame).querySelector("h2") as HTMLElement;
const bodyOf = (frame: Frame) => byId(frame).querySelector("section > :last-child") as HTMLElement;

const waysOut = [
  "#mineSheetClose",
  "[data-step-layer-close]",
  '[data-publisher-dialog="close"]',
  '[data-personal-dialog="close"]',
  '[data-commerce-dialog="close"]',
].join();

export function startDialogs() {
  for (const frame of frames) {
    const layer = byId(frame);
    closesBy(layer, waysOut, () => closeDialog(frame));
    layer.addEventListener("input", redraw);
    drawsItself(layer, () => {
      const dialog = current.get(frame);
      if (!dialog) return;
      draw(titleOf(frame), html`${dialog.title}`);
      draw(bodyOf(frame), dialog.draw());
    });
  }
}

export function openDialog(dialog: Dialog) {
  const { frame = usual } = dialog;
  leave(frame);
  current.set(frame, dialog);
  openLayer(byId(frame));
}

export const shownDialog = (frame: Frame = usual) => (isShown(byId(frame)) ? current.get(frame) : undefined);

/** After a wait, name the dialog in which it began: one that was opened meanwhile stays. */
export function closeDialog(which: Dialog | Frame = usual) {
  const dialog = typeof which === "string" ? current.get(which) : which;
  const frame = dialog?.frame ?? usual;
  if (!dialog || dialog !== current.get(frame)) return;
  closeLayer(byId(frame));
  leave(frame);
}

/** Nothing that was typed into one dialog may turn up in the next. */
function leave(frame: Frame) {
  const left = current.get(frame);
  current.delete(frame);
  setAside(titleOf(frame));
  setAside(bodyOf(frame));
  left?.left?.();
}

/** The `run` of a button that does what its dialog said when it opened, whatever has been read since. */
export function confirmShown(button: HTMLElement) {
  const dialog = current.get(button.closest(".dialog, .sheet")?.id ?? "");
  return dialog?.confirm?.(dialog);
}

/** What a field of the open dialog holds; before its first drawing, what it will start with. */
export function typedInDialog(fieldId: string, initial = ""): string {
  return document.querySelector<HTMLInputElement>(`#${fieldId}`)?.value ?? initial;
}

/** The way out beside the button that confirms. Hosts find it by the name of its area. */
export function dialogButtons(
  confirm: Markup,
  cancel = "取消",
  area: "publisher" | "personal" | "commerce" = "publisher",
): Markup {
  return html`<div class="actions even"><button type="button" class="btn" data-${area}-dialog="close">${cancel}</button>${confirm}</div>`;
}
