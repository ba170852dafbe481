import { closest } from "../common/dom";
import { selectorOf } from "../common/draw";
import { statusMessage } from "../common/problem";
import { markField } from "../shell/field-fault";
import { drawsItself } from "../shell/redraw";
import { secondTapCatcher } from "../shell/second-tap";
import { notify } from "../shell/toast";
import { ApiError, isUnanswered } from "./api-error";
import type { Action } from "./area";
import { readAnew } from "./synchronise";

let table: Action[] = [];

/** Looks up every click, submit and change before any screen sees it. The first action that fits is taken. */
export function startActions(actions: Action[]) {
  table = actions;
  drawsItself(document.body, markBusy);
  for (const type of ["click", "submit", "change"] as const) {
    document.addEventListener(type, (event) => dispatch(type, event), { capture: true });
  }
  document.addEventListener("submit", refuseToSend);
}

function dispatch(type: "click" | "submit" | "change", event: Event) {
  if (event instanceof MouseEvent && isOnBusy(event)) return stop(event);
  for (const action of table) {
    if ((action.on ?? "click") !== type) continue;
    const control = closest(event.target, action.control);
    if (!control || (action.when && !action.when(control))) continue;
    stop(event);
    void carryOut(action, control);
    return;
  }
}

/**
 * A form that neither an action nor its screen has taken would be sent by the browser: the page would load anew, with
 * what was typed in its address, a password too. The forms that a host has beside the app are its own.
 */
function refuseToSend(event: Event) {
  const form = closest(event.target, "#previewStage form");
  if (!form || event.defaultPrevented) return;
  event.preventDefault();
  throw new Error(`nothing handles ${selectorOf(form)}`);
}

function stop(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** A tap on a busy control arrives at what lies around it, such as a card that would open. */
function isOnBusy({ target, clientX: x, clientY: y }: MouseEvent): boolean {
  return marked.some(({ control }) => {
    const { left, right, top, bottom } = control.getBoundingClientRect();
    const isAround = target instanceof Node && target.contains(control);
    return isAround && x >= left && x <= right && y >= top && y <= bottom;
  });
}

/**
 * Running actions: a second press on the same control is ignored, even after a redraw has replaced the element.
 * `disabled` is left to the screen.
 */
const busy = new Set<{ action: Action; selector: string }>();

async function carryOut(action: Action, control: HTMLElement) {
  const selector = selectorOf(control);
  if ([...busy].some((running) => running.action === action && running.selector === selector)) return;
  const running = { action, selector };
  const catchSecondTap = secondTapCatcher((under) => {
    const next = under.closest(action.control);
    return next !== null && selectorOf(next) !== selector;
  });
  busy.add(running);
  markBusy();
  try {
    await action.run(control);
  } catch (error) {
    notify(statusMessage(error));
    if (error instanceof ApiError && error.code === "PASSWORD_INCORRECT") {
      const field = control.querySelector<HTMLInputElement>('[autocomplete="current-password"]');
      if (field) markField(field, error.message);
    }
    // Without an answer, the write may have been carried out all the same: the screen has to show how things stand.
    if (isUnanswered(error)) void readAnew();
  } finally {
    busy.delete(running);
    markBusy();
    // A second tap must not press what now stands there: the control's opposite, or that of the next record.
    catchSecondTap();
  }
}

/** With the `aria-disabled` that the screen gave them */
let marked: { control: Element; own: string | null }[] = [];

function markBusy() {
  for (const { control, own } of marked) {
    // What was drawn anew meanwhile has its own back.
    if (!control.classList.contains("busy")) continue;
    control.classList.remove("busy");
    if (own === null) control.removeAttribute("aria-disabled");
    else control.setAttribute("aria-disabled", own);
  }
  marked = [...busy].flatMap(({ action, selector }) =>
    [...document.querySelectorAll(action.control)]
      .filter((control) => selectorOf(control) === selector)
      .map((control) => control.querySelector('button[type="submit"]') ?? control)
      .map((control) => ({ control, own: control.getAttribute("aria-disabled") })),
  );
  for (const { control } of marked) {
    control.classList.add("busy");
    control.setAttribute("aria-disabled", "true");
  }
}
