import { isRefusal } from "../../client/api-error";
import { forgetTyped, isBegun } from "../../client/form-drafts";
import { fieldsIn } from "../../client/form-fields";
import { refresh } from "../../client/remote";
import { syncAll } from "../../client/synchronise";
import { type Field, isChanged, isChoice } from "../../common/draw";
import { html, type Markup, type MarkupValue } from "../../common/markup";
import { redraw } from "../../shell/redraw";
import { notify } from "../../shell/toast";
import { field, options } from "./forms";
import { withConcern } from "./questions";

/**
 * The fields of one record's form. Typed text outlives a redraw, so each field says whose it is, and does not turn up
 * in another record's form. Where the owner is one version of a record, nothing typed outlives a colleague's newer one.
 */
export function fieldsOf(owner: string) {
  const named = (name: string) => html`name="${name}" data-of="${owner}"`;
  return {
    input: (caption: string, name: string, value: string | number, rules?: Markup, width: "" | "wide" = "") =>
      field(caption, html`<input ${named(name)} value="${value}" ${rules}>`, width),
    text: (caption: string, name: string, value: string, rules?: Markup) =>
      field(caption, html`<textarea ${named(name)} ${rules}>${value}</textarea>`, "wide"),
    choice: (
      caption: string,
      name: string,
      choices: Parameters<typeof options>[0],
      value = "",
      rules?: Markup,
    ) => field(caption, html`<select ${named(name)} ${rules}>${options(choices, value)}</select>`),
    tick: (caption: string, name: string, isTicked: boolean) =>
      html`<label class="kvl-admin-tick"><input type="checkbox" class="check" ${named(name)} ${isTicked && "checked"}>${caption}</label>`,
  };
}

export const wholeNumber = (least: number, most: number) =>
  html`type="number" min="${least}" max="${most}" step="1"`;

export const dateAndTime = () => html`type="datetime-local" max="9999-12-31T23:59"`;

export const saveButton = (text: string) =>
  html`<button type="submit" class="btn primary kvl-admin-save">${text}</button>`;

/**
 * One question names all that a save would change, as a key or the wheel may have changed it too. `subject` is the
 * record's name; `effects` is what the fields do not say.
 */
export function areChangesMeant(form: HTMLElement, subject: string, ...effects: (string | false)[]): boolean {
  const changes = changesIn(form);
  if (changes.length === 0) notify("没有改动，未保存");
  return changes.length > 0 && confirm(withConcern(`确认保存“${subject}”吗？`, ...changes, ...effects));
}

/** "价格（元）：88.00 → 80", a line for each field that differs from what is stored */
export const changesIn = (form: HTMLElement) =>
  fieldsIn(form)
    .filter((field) => isChanged(field) && !isSameNumber(field))
    .map(changeText);

const isSameNumber = (field: Field) =>
  field instanceof HTMLInputElement &&
  field.type === "number" &&
  field.value !== "" &&
  Number(field.value) === Number(field.defaultValue);

function changeText(field: Field): string {
  const caption = [...(field.labels?.[0]?.childNodes ?? [])].find((node) => node instanceof Text);
  return `${caption?.textContent}：${beforeAndNow(field)}`;
}

function beforeAndNow(field: Field): string {
  if (isChoice(field)) return field.checked ? "否 → 是" : "是 → 否";
  if (field instanceof HTMLTextAreaElement) return "已修改";
  if (field instanceof HTMLInputElement)
    return `${field.defaultValue || "（空）"} → ${field.value || "（空）"}`;
  const drawn = [...field.options].find((option) => option.hasAttribute("selected")) ?? field.options[0];
  return `${drawn?.text} → ${field.selectedOptions[0]?.text}`;
}

/** A form in the drawer that changes something of a user's */
export function actionForm(attributes: Markup, button: string, ...fields: MarkupValue[]): Markup {
  return html`<form class="kvl-ops-action-form kvl-admin-card" ${attributes}>${fields}<button type="submit" class="btn">${button}</button></form>`;
}

/** What the server has refused may have been decided on an old view: that is read again, in place. */
export async function readAgainIfRefused<Reply>(
  shown: { read: () => Promise<unknown> },
  write: Promise<Reply>,
) {
  try {
    return await write;
  } catch (error) {
    if (isRefusal(error)) void refresh(shown);
    throw error;
  }
}

/** What was saved no longer counts as typed: the next reading replaces it by what the server has stored. */
export function markSaved(form: HTMLElement) {
  for (const draft of [form, ...form.querySelectorAll<HTMLElement>("[data-draft]")]) forgetTyped(draft);
  for (const field of form.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>("input, textarea")) {
    field.defaultValue = field.value;
    if (field instanceof HTMLInputElement) field.defaultChecked = field.checked;
  }
  for (const option of form.querySelectorAll("option")) option.defaultSelected = option.selected;
}

/** Editors, by their drafts, that were unfolded or folded. This belongs to a page's state, which each opening makes anew. */
const unfolded = new WeakMap<object, Map<string, boolean>>();

/** At first those in which something is typed */
export const isUnfolded = (state: object, draft: string) => unfolded.get(state)?.get(draft) ?? isBegun(draft);

export function unfold(state: object, draft: string, isWanted = !isUnfolded(state, draft)) {
  unfolded.set(state, (unfolded.get(state) ?? new Map()).set(draft, isWanted));
  redraw();
}

/** The administrator's own app shows what was saved too. Only the page is waited for: its forms hold old versions. */
export async function readAfterSaving(page: { read: () => Promise<void> }, form: HTMLElement) {
  markSaved(form);
  void refresh({ read: syncAll });
  await page.read();
}

/** A field's text as the key of a table that it names */
export function choiceOf<Key extends string>(choices: Record<Key, unknown>, text = ""): Key | undefined {
  return Object.keys(choices).find((key): key is Key => key === text);
}
