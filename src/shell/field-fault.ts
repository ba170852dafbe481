import { drawsItself } from "./redraw";

let fault: { field: HTMLInputElement; message: string } | undefined;

/** Drawing a form anew wipes off what is said here, so it is said again. */
export function startFieldFaults() {
  drawsItself(document.body, mark);
}

/** Marks a field, and says under it what is wrong, until something else is typed there. */
export function markField(field: HTMLInputElement, message = "") {
  unmarkField();
  fault = { field, message };
  mark();
  field.addEventListener("input", unmarkField, { once: true });
  field.form?.addEventListener("reset", unmarkField, { once: true });
}

const lineOf = ({ field }: { field: HTMLInputElement }) => field.closest(".field");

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
