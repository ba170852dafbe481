import { byId } from "../common/dom";
import { html } from "../common/markup";
import { redraw, redrawNow } from "../shell/redraw";
import type { Fault } from "./checks";

/** What was found wrong last. It stands at its field until the publisher changes something. */
let fault: Fault | null = null;

export function markFault(next: Fault) {
  fault = next;
  redrawNow();
  const note = document.getElementById("publisherFault");
  const place = note?.previousElementSibling;
  note?.scrollIntoView({ block: "center", behavior: "smooth" });
  const controls = "input:not([type=hidden]), textarea, select, [data-step-summary], button.row, .tile";
  const control = place?.matches(controls) ? place : place?.querySelector(controls);
  if (control instanceof HTMLElement) control.focus({ preventScroll: true });
}

export function clearFault() {
  fault = null;
  redraw();
}

export function startFaults() {
  for (const layer of ["publisherPage", "publisherStepLayer"])
    byId(layer).addEventListener("input", clearFault);
}

/** Stands right after the row or field that it is about. */
export function faultNote(field: string, stepNumber?: number) {
  if (fault?.field !== field || fault.stepNumber !== stepNumber) return null;
  return html`<p class="publishing-fault" id="publisherFault" role="alert">${fault.message}</p>`;
}
