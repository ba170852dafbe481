import { byId } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { drawsItself } from "../shell/redraw";

/** A question of the commerce page, with what its main button does. */
export interface CommerceDialog {
  /** The product or task that it is about */
  about: string;
  title: string;
  draw: () => Markup;
  confirm: () => Promise<unknown>;
}

let shown: CommerceDialog | undefined;

export const shownDialog = () => shown;

export function startCommerceDialog() {
  const layer = byId("commerceDialog");
  closesBy(layer, '[data-commerce-dialog="close"]', () => closeDialog(shown));
  drawsItself(layer, () => {
    if (shown)
      draw(
        byId("commerceDialogCard"),
        html`<header class="head"><h2 id="commerceDialogTitle">${shown.title}</h2></header>${shown.draw()}`,
      );
  });
}

export function openDialog(dialog: CommerceDialog) {
  shown = dialog;
  openLayer(byId("commerceDialog"));
}

/** Only while it is still this one: a late reply leaves alone what was opened since. */
export function closeDialog(dialog: CommerceDialog | undefined) {
  if (dialog !== shown) return;
  shown = undefined;
  closeLayer(byId("commerceDialog"));
  draw(byId("commerceDialogCard"), html``);
}

export function closeDialogAbout(id: string) {
  if (shown?.about === id) closeDialog(shown);
}

export const buttons = (cancel: string, main: Markup) =>
  html`<div class="actions even"><button type="button" class="btn" data-commerce-dialog="close">${cancel}</button>${main}</div>`;
