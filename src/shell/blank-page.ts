import { byId } from "../common/dom";
import { setAside } from "../common/draw";

/** The initial content of each fixed element of the page */
const blank = new Map<Element, Node[]>();

export function rememberBlankPage() {
  for (const element of byId("previewStage").querySelectorAll("*")) {
    if (!element.closest(".kvl-auth-gate, svg")) blank.set(element, [...element.childNodes]);
  }
}

/**
 * Resets hidden screens at sign-out. Only visible screens are redrawn, so the others would keep the last user's
 * data.
 */
export function blankWhatIsHidden() {
  for (const [element, nodes] of blank) {
    if (element instanceof HTMLInputElement && ["checkbox", "radio"].includes(element.type)) {
      element.checked = element.defaultChecked;
    } else if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
      element.value = element.defaultValue;
    } else if (element.closest(".hidden, .toast:not(.show)")) {
      setAside(element);
      element.append(...nodes);
    } else element.scrollTop = 0;
  }
}
