import type { Field } from "../common/draw";
import { drawsItself } from "./redraw";
import { notify } from "./toast";

let fault: { field: Field; message: string } | undefined;

export function startFieldFaults() {
  // Drawing a form anew wipes off what is said here, so it is said again.
  drawsItself(document.body, mark);
  document.addEventListener("invalid", tellInvalid, { capture: true });
}

/** In place of the browser, whose sentence is in the phone's language. Of a form's faulty fields it tells the first. */
function tellInvalid(event: Event) {
  event.preventDefault();
  const field = event.target as Field;
  if ([...(field.form?.elements ?? [])].find(isFaulty) !== field) return;
  const message = faultOf(field);
  markField(field, message);
  field.focus();
  const line = field.closest(".field");
  // A search field has no line of its own.
  if (line) line.scrollIntoView({ block: "nearest" });
  else notify(message);
}

const isFaulty = (element: Element) => {
  const { willValidate, validity } = element as Field;
  return willValidate && !validity.valid;
};

function faultOf(field: Field): string {
  const { valueMissing, tooShort, badInput, rangeUnderflow, rangeOverflow, stepMismatch } = field.validity;
  const { minLength, min, max, step } = field as HTMLInputElement;
  if (valueMissing) return field instanceof HTMLSelectElement ? "请选择一项" : "请填写此项";
  if (tooShort) return `至少填写${minLength}个字符`;
  if (badInput) return field.type === "number" ? "请填写数字" : "请填写完整的日期和时间";
  if (rangeUnderflow) return `不能小于${min}`;
  if (rangeOverflow) return `不能大于${max}`;
  if (stepMismatch) return Number(step) < 1 ? "最多填写两位小数" : "请填写整数";
  return field.title || "格式不正确";
}

/** Marks a field, and says under it what is wrong, until something else is typed there. */
export function markField(field: Field, message = "") {
  unmarkField();
  fault = { field, message };
  mark();
  field.addEventListener("input", unmarkField, { once: true });
  field.form?.addEventListener("reset", unmarkField, { once: true });
}

const lineOf = ({ field }: { field: Field }) => field.closest(".field");

function mark() {
  const line = fault && lineOf(fault);
  if (!line || line.classList.contains("bad")) return;
  line.classList.add("bad");
  if (!fault?.message) return;
  const note = document.createElement("small");
  note.dataset.fieldFault = "";
  note.textContent = fault.message;
  line.append(note);
}

export function unmarkField() {
  const line = fault && lineOf(fault);
  line?.classList.remove("bad");
  line?.querySelector("[data-field-fault]")?.remove();
  fault = undefined;
}
