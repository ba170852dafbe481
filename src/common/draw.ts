import type { Markup } from "./markup";

const drawn = new WeakMap<Element, string>();

/**
 * Patches a container's DOM to match the markup. Unchanged elements are kept, so a field keeps its keyboard, a
 * picture does not flicker and a pressed button stays under the finger. What the user has typed or chosen wins over
 * the markup. While an input method (IME) composes inside, drawing waits.
 */
export function draw(container: Element, markup: Markup) {
  if (composing?.isConnected && container.contains(composing)) return void waiting.set(container, markup);
  waiting.delete(container);
  if (drawn.get(container) === markup.text) return;
  drawn.set(container, markup.text);
  if (!container.firstChild) {
    container.innerHTML = markup.text;
    return;
  }
  const wanted = document.createElement("template");
  wanted.innerHTML = markup.text;
  const restore = keepWhatUserDid(container);
  patchChildren(container, wanted.content);
  restore();
}

/** What the page that holds the app has added itself is not. */
export function isDrawn(element: Element | null): boolean {
  return element !== null && (drawn.has(element) || isDrawn(element.parentElement));
}

/** Detaches a container's content; the returned function puts it back as it was. */
export function setAside(container: Element): () => void {
  const nodes = [...container.childNodes];
  const empty = () => {
    drawn.delete(container);
    waiting.delete(container);
    container.textContent = "";
  };
  empty();
  return () => {
    empty();
    container.append(...nodes);
  };
}

let composing: Element | null = null;
const waiting = new Map<Element, Markup>();
/** While the drawings that waited for it are made: they may hold its half-typed word. */
let composed: Element | null = null;

/** Tracks IME composition: a field that is redrawn while a Chinese word is being composed keeps the raw pinyin. */
export function followInputMethod() {
  document.addEventListener("compositionstart", ({ target }) => {
    composing = target as Element;
  });
  for (const type of ["compositionend", "focusout"]) {
    document.addEventListener(type, () => {
      // Some browsers write the word into the field only after this event.
      if (waiting.size > 0) setTimeout(drawWaiting, 0, composing);
      composing = null;
    });
  }
}

function drawWaiting(field: Element | null) {
  composed = field;
  for (const [container, markup] of [...waiting]) draw(container, markup);
  composed = null;
}

function patchChildren(parent: Element, wanted: ParentNode) {
  const present = new Map<string, Element[]>();
  for (let child = parent.lastElementChild; child; child = child.previousElementSibling) {
    const identity = identityOf(child);
    const alike = present.get(identity);
    if (alike) alike.push(child);
    else present.set(identity, [child]);
  }
  const pairs = [...wanted.childNodes].map((next) => ({
    next,
    old: next instanceof Element ? present.get(identityOf(next))?.pop() : undefined,
  }));
  // Remove first: moving a kept element past the others would cost it the focus.
  for (const alike of present.values()) for (const gone of alike) gone.remove();
  for (const node of [...parent.childNodes]) if (!(node instanceof Element)) node.remove();

  let place = parent.firstChild;
  for (const { next, old } of pairs) {
    if (old && old === place) place = old.nextSibling;
    else parent.insertBefore(old ?? next, place);
    if (old && !old.isEqualNode(next)) patch(old, next as Element);
  }
}

function patch(old: Element, next: Element) {
  const wanted = isField(old) && !isChanged(old) ? (next.cloneNode(true) as Field) : null;
  for (const name of old.getAttributeNames()) if (!next.hasAttribute(name)) old.removeAttribute(name);
  for (const { name, value } of next.attributes) {
    if (old.getAttribute(name) !== value) old.setAttribute(name, value);
  }
  // An empty placeholder that is the target of its own `draw` keeps its content.
  if (drawn.has(old) && !next.firstChild) return;
  drawn.delete(old);
  patchChildren(old, next);
  if (wanted) takeOver(old as Field, wanted);
}

/**
 * What decides whether an element is reused. A picture with another `src` is replaced, so that the old one does not
 * show while it loads; so is an option with another value, so that the selection does not move to its neighbour.
 * An empty class is none: a control that was marked as busy keeps one.
 */
function identityOf(element: Element) {
  const subject = element.getAttribute(element.localName === "option" ? "value" : "src");
  return `${selectorOf(element)} ${(element.getAttribute("class") ?? "").split(" ", 1)[0]} ${subject}`;
}

/** A selector that finds the same control after a redraw: its id, else its name or data attributes. */
export function selectorOf(element: Element): string {
  if (element.id) return `${element.localName}#${CSS.escape(element.id)}`;
  let selector = element.localName;
  for (const name of element.getAttributeNames()) {
    if (name === "name" || name.startsWith("data-") || (name === "value" && isChoice(element))) {
      selector += `[${name}="${CSS.escape(element.getAttribute(name) ?? "")}"]`;
    }
  }
  return selector;
}

export type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const fields = "input, textarea, select";
export const isField = (element: Element): element is Field => element.matches(fields);

/** When a control had to be replaced, its successor gets its value, focus and selection. */
function keepWhatUserDid(container: Element): () => void {
  const active = container.contains(document.activeElement) ? document.activeElement : null;
  const changed = [...container.querySelectorAll<Field>(fields)].filter(isChanged);
  const successorOf = <Kind extends Element>(element: Kind) =>
    element.isConnected ? element : container.querySelector<Kind>(selectorOf(element));

  return () => {
    for (const field of changed) {
      const successor = successorOf(field);
      if (successor) takeOver(successor, field);
    }
    if (!(active instanceof HTMLElement) || active === document.activeElement) return;
    const successor = successorOf(active);
    successor?.focus({ preventScroll: true });
    if (hasCaret(active) && hasCaret(successor)) {
      successor.setSelectionRange(active.selectionStart, active.selectionEnd);
    }
  };
}

/** The position of what was drawn as chosen */
export const drawnChoice = ({ options }: HTMLSelectElement) =>
  Math.max(
    0,
    [...options].findIndex((option) => option.hasAttribute("selected")),
  );

/** Whether the user has typed or chosen something else than what was drawn */
export function isChanged(field: Field): boolean {
  if (field instanceof HTMLSelectElement) return field.selectedIndex !== drawnChoice(field);
  if (isChoice(field)) return field.checked !== field.defaultChecked;
  return field === composed || field.value !== field.defaultValue;
}

function takeOver(successor: Field, field: Field) {
  // A script cannot fill in a file field.
  if (field.type === "file") return;
  if (isChoice(field) && isChoice(successor)) successor.checked = field.checked;
  else if (successor.value !== field.value) successor.value = field.value;
}

function hasCaret(element: Element | null): element is HTMLInputElement | HTMLTextAreaElement {
  return (
    (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) &&
    element.selectionStart !== null
  );
}

export function isChoice(element: Element): element is HTMLInputElement & { type: "checkbox" | "radio" } {
  return element instanceof HTMLInputElement && (element.type === "checkbox" || element.type === "radio");
}
