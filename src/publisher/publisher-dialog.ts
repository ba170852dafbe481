import { byId, isShown } from "../common/dom";
import { draw, setAside } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { drawsItself, redraw } from "../shell/redraw";

export interface Dialog {
  title: string;
  /** What stands under the title. Drawn anew whenever a model or one of its fields changes. */
  draw: () => Markup;
  /** It was closed, or another has taken its place. */
  left?: () => void;
}

const layer = () => byId("publisherDialog");
const card = () => byId("publisherDialogCard");

let current: Dialog | undefined;

export function startPublisherDialog() {
  closesBy(layer(), '[data-publisher-dialog="close"]', () => closeDialog());
  card().addEventListener("input", redraw);
  drawsItself(layer(), () => {
    if (current) draw(card(), html`<h2 id="publisherDialogTitle">${current.title}</h2>${current.draw()}`);
  });
}

/** One at a time, over the publisher's page. */
export function openDialog(dialog: Dialog) {
  leave();
  current = dialog;
  openLayer(layer());
}

export const shownDialog = () => (isShown(layer()) ? current : undefined);

/** After a wait, name the dialog in which it began: one that was opened meanwhile stays. */
export function closeDialog(dialog = current) {
  if (dialog !== current) return;
  closeLayer(layer());
  leave();
}

/** Nothing that was typed into one dialog may turn up in the next. */
function leave() {
  const left = current;
  current = undefined;
  setAside(card());
  left?.left?.();
}

/** What a field of the open dialog holds; before its first drawing, what it will start with. */
export function typedInDialog(fieldId: string, initial = ""): string {
  return card().querySelector<HTMLInputElement>(`#${fieldId}`)?.value ?? initial;
}

/** 取消 beside the button that confirms */
export function dialogButtons(confirm: Markup): Markup {
  return html`<div class="actions even"><button type="button" class="btn" data-publisher-dialog="close">取消</button>${confirm}</div>`;
}
