import { html, type Markup } from "./markup";

/** A fixed element of the page. Its absence is a fault of the page, not a case to handle. */
export function byId<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  const element = document.getElementById(id);
  if (!element) throw new Error(`no element #${id} in the page`);
  return element as Kind;
}

export function fieldOf(form: HTMLElement, name: string): HTMLInputElement {
  const field = form.querySelector<HTMLInputElement>(`[name="${name}"]`);
  if (!field) throw new Error(`no field ${name} in the form`);
  return field;
}

export function show(element: Element, isShown = true) {
  element.classList.toggle("hidden", !isShown);
}

export function hide(element: Element) {
  show(element, false);
}

export function isShown(element: HTMLElement): boolean {
  return !element.classList.contains("hidden");
}

/** Handles an event on whatever stands inside a container and matches the selector, also after redraws. */
export function onInside<Type extends keyof HTMLElementEventMap>(
  container: HTMLElement,
  type: Type,
  selector: string,
  handle: (control: HTMLElement, event: HTMLElementEventMap[Type]) => void,
) {
  container.addEventListener(type, (event) => {
    const control = closest(event.target, selector);
    if (control && container.contains(control)) handle(control, event);
  });
}

export function closest(target: EventTarget | null, selector: string): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(selector) : null;
}

/** Lets Enter and Space press elements that only have the role of a button. */
export function pressWithKeys(container: HTMLElement) {
  container.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" && event.key !== " ") return;
    const control = event.target as HTMLElement;
    if (control.localName === "button" || control.getAttribute("role") !== "button") return;
    event.preventDefault();
    control.click();
  });
}

export function icon(name: string, size: "" | "small" = ""): Markup {
  return html`<svg class="icon ${size}" aria-hidden="true"><use href="#i-${name}"/></svg>`;
}
