/** Markup in which every value is escaped. Only `html` makes it. */
export class Markup {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
  toString() {
    return this.text;
  }
}

export type MarkupValue = string | number | boolean | null | undefined | Markup | readonly MarkupValue[];

/** Builds markup from a template. Texts are escaped, other markup passes as it is, lists are joined;
 *  nothing is written for null, undefined and false, so that `${open && html`…`}` reads well. */
export function html(parts: TemplateStringsArray, ...values: MarkupValue[]): Markup {
  let text = parts[0] as string;
  for (let i = 0; i < values.length; i++) text += written(values[i]) + parts[i + 1];
  return new Markup(text);
}

function written(value: MarkupValue): string {
  if (typeof value === "string") return escapeText(value);
  if (value instanceof Markup) return value.text;
  if (typeof value === "number") return String(value);
  if (Array.isArray(value)) {
    let text = "";
    for (const item of value) text += written(item);
    return text;
  }
  return value === true ? "true" : "";
}

const special = /[&<>"']/;
const entities: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

function escapeText(text: string): string {
  return special.test(text) ? text.replace(/[&<>"']/g, (character) => entities[character] as string) : text;
}

const drawn = new WeakMap<Element, string>();

/**
 * Replaces what a container shows. The same markup again does nothing; a redraw keeps the focus, the
 * selection, what was typed or chosen and not yet written into the markup, and how far strips were scrolled.
 */
export function draw(container: Element, markup: Markup) {
  if (drawn.get(container) === markup.text) return;
  const restore = container.firstChild ? keepWhatUserDid(container) : null;
  container.innerHTML = markup.text;
  drawn.set(container, markup.text);
  restore?.();
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const strips = ".tabs, .chips";

function keepWhatUserDid(container: Element): () => void {
  const active = container.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
  const focused = active && { key: keyOf(active), selection: selectionOf(active) };
  const changed = [...container.querySelectorAll<Field>("input, textarea, select")]
    .filter(isChanged)
    .map((field) => ({ key: keyOf(field), field }));
  const scrolled = [...container.querySelectorAll(strips)].map((strip) => strip.scrollLeft);

  return () => {
    for (const { key, field } of changed) {
      const successor = container.querySelector<Field>(key);
      if (successor) takeOver(successor, field);
    }
    if (scrolled.some(Boolean)) {
      container.querySelectorAll(strips).forEach((strip, position) => {
        strip.scrollLeft = scrolled[position] ?? 0;
      });
    }
    if (!focused) return;
    const successor = container.querySelector<HTMLElement>(focused.key);
    successor?.focus({ preventScroll: true });
    if (focused.selection && successor instanceof HTMLInputElement) {
      successor.setSelectionRange(...focused.selection);
    } else if (focused.selection && successor instanceof HTMLTextAreaElement) {
      successor.setSelectionRange(...focused.selection);
    }
  };
}

function isChanged(field: Field): boolean {
  if (field instanceof HTMLSelectElement) {
    return [...field.options].some((option) => option.selected !== option.defaultSelected);
  }
  if (field instanceof HTMLInputElement && (field.type === "checkbox" || field.type === "radio")) {
    return field.checked !== field.defaultChecked;
  }
  return field.value !== field.defaultValue;
}

function takeOver(successor: Field, field: Field) {
  if (field instanceof HTMLInputElement && successor instanceof HTMLInputElement) {
    // The browser lets nobody but the user choose files.
    if (field.type === "file") return;
    successor.checked = field.checked;
  }
  successor.value = field.value;
}

function selectionOf(element: HTMLElement): [number, number] | null {
  if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return null;
  const { selectionStart, selectionEnd } = element;
  return selectionStart === null || selectionEnd === null ? null : [selectionStart, selectionEnd];
}

/** A selector that finds the same control after a redraw: its id, else its name or data attributes. */
function keyOf(element: Element): string {
  if (element.id) return `#${CSS.escape(element.id)}`;
  const telling = [...element.attributes].filter(
    ({ name }) => name === "name" || name.startsWith("data-") || (name === "value" && isChoice(element)),
  );
  return element.localName + telling.map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`).join("");
}

function isChoice(element: Element) {
  return element instanceof HTMLInputElement && (element.type === "checkbox" || element.type === "radio");
}
