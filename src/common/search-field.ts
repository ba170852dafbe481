import { onInside } from "./dom";

const PAUSE_MS = 200;

/**
 * Tells what is searched for, once the typing pauses or Enter is pressed. The letters from which an input method
 * is composing a word are no search yet.
 */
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
    // The keyboard covers what was found.
    input.blur();
  });
}
