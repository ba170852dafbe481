import { type Field, isChoice } from "../common/draw";

/** What a form holds, by its fields: the text, or whether it is chosen */
export type Contents = Record<string, string | boolean>;

// Chrome before 88 throws at a list inside `:not()`.
export const fieldsIn = (form: HTMLElement) => [
  ...form.querySelectorAll<Field>("input:not([type=file]):not([type=password]), textarea, select"),
];

/** Where words are written. Numbers, dates and choices are none. */
export const isForWords = (field: Field): field is HTMLInputElement | HTMLTextAreaElement =>
  field.type === "textarea" || (field.type === "text" && !field.getAttribute("inputmode"));

export const keyOf = (field: Field) => (field.name || field.id) + (isChoice(field) ? `=${field.value}` : "");

const contentOf = (field: Field) => (isChoice(field) ? field.checked : field.value);

export const contentsOf = (fields: Field[]): Contents =>
  Object.fromEntries(fields.map((field) => [keyOf(field), contentOf(field)]));

/** Whether that has changed anything */
export function fillIn(form: HTMLElement, contents: Contents): boolean {
  const changed = fieldsIn(form).filter((field) => fillInOne(field, contents[keyOf(field)]));
  return changed.length > 0;
}

function fillInOne(field: Field, kept: string | boolean | undefined): boolean {
  const shown = contentOf(field);
  if (kept === undefined || kept === shown) return false;
  if (isChoice(field)) field.checked = kept === true;
  else field.value = String(kept);
  // The kept choice is no longer offered: the shown one stays.
  if (field instanceof HTMLSelectElement && field.selectedIndex < 0) field.value = String(shown);
  return contentOf(field) !== shown;
}

/** Puts back what was drawn. */
export function empty(form: HTMLElement) {
  for (const field of fieldsIn(form)) {
    if (isChoice(field)) field.checked = field.defaultChecked;
    else if (!(field instanceof HTMLSelectElement)) field.value = field.defaultValue;
    else for (const option of field.options) option.selected = option.defaultSelected;
  }
}
