import { byId } from "../common/dom";
import { topLayer } from "./layers";

let hiding: { toast: HTMLElement; timer: number } | undefined;

/** A short message over whatever is in front. A new message takes the place of the last one. */
export function showToast(message: string, { center = false, ms = 1800 } = {}) {
  const toast = frontToast();
  if (hiding) {
    clearTimeout(hiding.timer);
    if (hiding.toast !== toast) hiding.toast.classList.remove("show");
  }
  toast.textContent = message;
  toast.classList.toggle("center", center);
  toast.classList.add("show");
  hiding = { toast, timer: window.setTimeout(() => toast.classList.remove("show"), ms) };
}

/** How a request ended. */
export function notify(message: string) {
  showToast(message, { ms: 2600 });
}

/** For a read that failed in the background: it never takes the place of the word on what the user has just done. */
export function notifyUnlessInUse(message: string) {
  if (!hiding?.toast.classList.contains("show")) notify(message);
}

/** Screens and tabs that others look into for their messages have a toast of their own. */
function frontToast(): HTMLElement {
  const layer = topLayer();
  const front = layer
    ? layer.closest(".screen, #previewStage > *")
    : document.querySelector(".page:not(.hidden)");
  return front?.querySelector<HTMLElement>(":scope > .toast") ?? byId("toast");
}
