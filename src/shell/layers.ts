import { closest, hide, isShown, show } from "../common/dom";
import { moved } from "./place";
import { redrawNow } from "./redraw";
import { catchSecondTap } from "./second-tap";

/** What is open over the tabs, the topmost last: screens, sheets and dialogs. What is opened last lies on top. */
let open: HTMLElement[] = [];

/** The control from which each was opened: the focus goes back to it. */
const openers = new WeakMap<HTMLElement, Element | null>();

export function openLayer(layer: HTMLElement) {
  const wasOnTop = topLayer() === layer;
  if (!wasOnTop) openers.set(layer, document.activeElement);
  // While nobody is signed in, the gate stays over whatever else opens.
  const gates = open.filter((other) => other.matches(".kvl-auth-gate") && !other.contains(layer));
  show(layer);
  arrange([...open.filter((other) => other !== layer && !gates.includes(other)), layer, ...gates]);
  redrawNow();
  // A page that was on top already only turns to its next record, and the user may tap on as fast as he likes.
  if (!wasOnTop || layer.matches(".dialog, .sheet")) catchSecondTap();
  if (topLayer() === layer && !layer.contains(document.activeElement)) enter(layer);
}

function enter(place: HTMLElement) {
  place.tabIndex = -1;
  place.focus({ preventScroll: true });
}

/** Raises a layer to the top, open or not. The returned function restores the previous order. */
export function liftLayer(layer: HTMLElement): () => void {
  const above = open.includes(layer) ? open.slice(open.indexOf(layer) + 1) : [];
  openLayer(layer);
  return () => {
    const stillOpen = above.filter((other) => open.includes(other));
    arrange([...open.filter((other) => !stillOpen.includes(other)), ...stillOpen]);
  };
}

export function closeLayer(layer: HTMLElement) {
  const wasOnTop = topLayer() === layer;
  const card = layer.matches(".dialog, .sheet") && layer.firstElementChild;
  if (wasOnTop && card) catchSecondTap(card);
  hide(layer);
  if (!open.includes(layer)) return;
  for (const inner of open) if (layer.contains(inner)) hide(inner);
  arrange(open.filter(isShown));
  if (!wasOnTop) return;
  // What a dialog has done may take away the row from which it was opened.
  redrawNow();
  returnTo(openers.get(layer));
}

/** Gives the focus to the control that had opened what is closed now, or where that has gone, to what is in front. */
export function returnTo(opener: Element | null | undefined) {
  const front = topLayer() ?? document.querySelector<HTMLElement>(".page:not(.hidden)");
  const isPhone = !matchMedia("(pointer: fine)").matches;
  // For a field, a phone would open its keyboard.
  const mayHaveFocus =
    opener instanceof HTMLElement && !(isPhone && opener.matches("input, textarea, select"));
  if (mayHaveFocus && front?.contains(opener) && opener.getClientRects().length > 0) {
    // Who has typed on a phone counts as a user of the keyboard, for whom the control would be framed.
    opener.focus({ preventScroll: true, ...(isPhone && { focusVisible: false }) });
  } else if (front) {
    // Of a tab, the part that scrolls: with the focus around it, no key would scroll it any more.
    enter(front.querySelector<HTMLElement>(".page > .screen-body") ?? front);
  }
}

export function closeAllLayers() {
  for (const layer of [...open].reverse()) closeLayer(layer);
}

/** A sheet or dialog closes by the controls named, and by a tap beside it unless that would drop words or pictures. */
export function closesBy(layer: HTMLElement, controls: string, close = () => closeLayer(layer)) {
  layer.addEventListener("click", ({ target }) => {
    const isBeside = target === layer && !holdsWork(layer);
    if (isBeside) catchSecondTap(layer);
    if (isBeside || closest(target, controls)) close();
  });
}

const holdsWork = (layer: HTMLElement) =>
  layer.querySelector("[data-picture]") !== null ||
  [...layer.querySelectorAll("textarea")].some(({ value }) => value.trim() !== "");

export const openLayers = () => open.filter(isShown);
export const topLayer = () => openLayers().pop();

function arrange(layers: HTMLElement[]) {
  open = layers;
  open.forEach((layer, position) => void layer.style.setProperty("--layer", String(position + 1)));
  shutOutBeside(topLayer());
  moved();
}

let shutOut: Element[] = [];

/** Makes everything `inert` but the top layer and its toast, so that keyboard and screen reader stay inside it. */
function shutOutBeside(top: Element | undefined) {
  const beside: Element[] = [];
  for (let inner = top; inner?.parentElement?.closest("#previewStage"); inner = inner.parentElement) {
    for (const other of inner.parentElement.children) {
      if (other !== inner && !other.matches(".toast, #submitSuccess")) beside.push(other);
    }
  }
  for (const element of shutOut) if (!beside.includes(element)) element.removeAttribute("inert");
  for (const element of beside) element.toggleAttribute("inert", true);
  shutOut = beside;
}
