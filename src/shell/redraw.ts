import { isShown } from "../common/dom";

/**
 * Screens register how they draw themselves; whoever changes what the app knows calls `redraw`. Each shown
 * screen is then drawn once, however many changes came together. A drawing reads the models and nothing else.
 */
const drawings: { screen: HTMLElement; draw: () => void }[] = [];
let planned = false;

export function drawsItself(screen: HTMLElement, draw: () => void) {
  drawings.push({ screen, draw });
}

export function redraw() {
  if (planned) return;
  planned = true;
  queueMicrotask(redrawNow);
}

export function redrawNow() {
  planned = false;
  for (const { screen, draw } of drawings) {
    if (!isShown(screen)) continue;
    try {
      draw();
    } catch (error) {
      leaveUncaught(error);
    }
  }
}

/** One screen that cannot be drawn stops no other. It is a bug all the same: the browser reports it, and a test fails. */
export function leaveUncaught(error: unknown) {
  queueMicrotask(() => {
    throw error;
  });
}
