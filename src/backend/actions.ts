import { closest } from "../common/dom";
import { notify } from "../shell/toast";
import { statusMessage } from "./api";

/** A control that changes something on the server. */
export interface Action {
  /** Selector of the control; for a `submit` that of the form. */
  control: string;
  on?: "click" | "submit" | "change";
  /** Without it, or when it fails, the control reaches its screen. */
  when?: (control: HTMLElement) => boolean;
  run: (control: HTMLElement) => unknown;
}

let table: Action[] = [];

/** Looks up every click, submit and change before any screen sees it. The first action that fits is taken. */
export function startActions(actions: Action[]) {
  table = actions;
  for (const type of ["click", "submit", "change"] as const) {
    document.addEventListener(type, (event) => dispatch(type, event), { capture: true });
  }
}

function dispatch(type: "click" | "submit" | "change", event: Event) {
  for (const action of table) {
    if ((action.on ?? "click") !== type) continue;
    const control = closest(event.target, action.control);
    if (!control || (action.when && !action.when(control))) continue;
    event.preventDefault();
    event.stopImmediatePropagation();
    void carryOut(action, control);
    return;
  }
}

/** A control whose request runs takes no second press. Whether it is enabled stays its screen's business. */
const busy = new WeakSet<HTMLElement>();

async function carryOut(action: Action, control: HTMLElement) {
  const pressed = control.querySelector<HTMLElement>('button[type="submit"]') ?? control;
  if (busy.has(pressed)) return;
  busy.add(pressed);
  pressed.classList.add("busy");
  try {
    await action.run(control);
  } catch (error) {
    notify(statusMessage(error));
  } finally {
    busy.delete(pressed);
    pressed.classList.remove("busy");
  }
}
