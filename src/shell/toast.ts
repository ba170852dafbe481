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
  // In an element of its own, which is hidden once the toast has gone: what is hidden itself announces nothing.
  const words = document.createElement("span");
  words.textContent = message;
  toast.textContent = "";
  toast.append(words);
  toast.classList.toggle("center", center);
  toast.classList.add("show");
  hiding = { toast, timer: window.setTimeout(() => toast.classList.remove("show"), ms) };
}

/** A toast with the outcome of a request; it stays a little longer. */
export function notify(message: string) {
  showToast(message, { ms: 2600 });
}

/** For errors of background reads, which must not replace a toast about what the user has just done. */
export function notifyUnlessInUse(message: string) {
  // One that has gone with its page, or lies under the next, is seen by nobody.
  const isInSight = hiding?.toast.matches(".show") && !hiding.toast.closest(".hidden, [inert]");
  if (!isInSight) notify(message);
}

/** Before a wait: whether anything has been told since. */
export function markToast(): () => boolean {
  const then = hiding;
  return () => hiding !== then;
}

/** Some screens and tabs have a toast element of their own, whose id hosts rely on. */
function frontToast(): HTMLElement {
  const layer = topLayer();
  const front = layer
    ? layer.closest(".screen, #previewStage > *")
    : document.querySelector(".page:not(.hidden)");
  return front?.querySelector<HTMLElement>(":scope > .toast") ?? byId("toast");
}
