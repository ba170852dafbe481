import { byId } from "../common/dom";

const AGAIN_AFTER_MS = 3000;

/** Called last: the page lies whole and alive before its user. */
export function tellArrival() {
  byId("lateScript").remove();
  askAgainForStyles();
}

/** On a bad line the script may come without the stylesheet: all screens would stand unstyled below one another. */
function askAgainForStyles() {
  const link = document.querySelector<HTMLLinkElement>('link[rel="stylesheet"]');
  if (!link || getComputedStyle(document.documentElement).getPropertyValue("--ink")) return;
  const again = link.cloneNode() as HTMLLinkElement;
  again.addEventListener("error", () => setTimeout(askAgainForStyles, AGAIN_AFTER_MS));
  link.replaceWith(again);
}
