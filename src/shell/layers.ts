import { closest, hide, isShown, show } from "../common/dom";
import { redrawNow } from "./redraw";

/**
 * What is open over the tabs, the topmost last: screens, sheets and dialogs. Whatever is opened last
 * lies on top of its kind, wherever it stands in the page.
 */
const open: HTMLElement[] = [];

export function openLayer(layer: HTMLElement) {
  forget(layer);
  open.push(layer);
  layer.style.setProperty("--layer", String(open.length));
  show(layer);
  redrawNow();
}

export function closeLayer(layer: HTMLElement) {
  forget(layer);
  hide(layer);
}

export function closeAllLayers() {
  for (const layer of [...open]) closeLayer(layer);
}

/** A sheet or dialog closes by a tap beside it and by the controls named. */
export function closesBy(layer: HTMLElement, controls: string, close = () => closeLayer(layer)) {
  layer.addEventListener("click", ({ target }) => {
    if (target === layer || closest(target, controls)) close();
  });
}

export function topLayer(): HTMLElement | undefined {
  return open.filter(isShown).pop();
}

function forget(layer: HTMLElement) {
  const position = open.indexOf(layer);
  if (position >= 0) open.splice(position, 1);
}
