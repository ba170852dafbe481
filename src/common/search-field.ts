import { onInside } from "./dom";

const PAUSE_MS = 200;

/** Calls `search` once typing pauses or Enter is pressed, but not while an input method is composing a word. */
export function onSearch(container: HTMLElement, field: string, search: (text: string) => void) {
  let timer = 0;
  function plan(input: HTMLElement, isComposing: boolean, delayMs = PAUSE_MS) {
    clearTimeout(timer);
    if (isComposing || !(input instanceof HTMLInputElement)) return;
    timer = window.setTimeout(() => search(input.value.trim()), delayMs);
  }
  onInside(container, "input", field, (input, event) =>
    plan(input, event instanceof InputEvent && event.isComposing),
  );
  onInside(container, "compositionend", field, (input) => plan(input, false));
  onInside(container, "keydown", field, (input, { key, isComposing }) => {
    if (key !== "Enter" || isComposing) return;
    plan(input, false, 0);
    // Closes the keyboard, which covers the results.
    input.blur();
  });
}
