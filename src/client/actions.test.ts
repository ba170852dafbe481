// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { drawsItself, redrawNow } from "../shell/redraw";
import { followTaps } from "../shell/second-tap";
import { startActions } from "./actions";

const at = { clientX: 100, clientY: 100, bubbles: true };
const cover = () => document.querySelector(".second-tap");

beforeEach(() => vi.useFakeTimers());

test("a second press does not decide on the record that has moved under the finger", async () => {
  const button = (id: string) => `<button data-pay="${id}"></button>`;
  followTaps();
  // The action takes its own button away, so the second one moves to where the finger still is.
  startActions([{ control: "[data-pay]", run: () => document.querySelector('[data-pay="1"]')?.remove() }]);
  document.body.innerHTML = button("1") + button("2");
  // Stands in for a layout: the first remaining button counts as the one under the finger, "1"
  // before the press and "2" after it.
  document.elementFromPoint = () => document.querySelector("[data-pay]");
  const pressed = document.querySelector("button");
  pressed?.dispatchEvent(new PointerEvent("pointerdown", at));
  pressed?.dispatchEvent(new MouseEvent("click", at));

  // The cover must still be there 800 ms after the press and be gone at 1100 ms, so its end may
  // lie anywhere between.
  await vi.advanceTimersByTimeAsync(800);
  expect(cover()).not.toBeNull();
  await vi.advanceTimersByTimeAsync(300);
  expect(cover()).toBeNull();
});

test("the browser sends no form of the app's, also where a selector has a slip, but a host's", () => {
  // The selector is one letter short of the form's attribute, so no action matches the form.
  startActions([{ control: "[data-pasword]", on: "submit", run: () => {} }]);
  document.body.innerHTML = `<main id="previewStage"><form data-password></form></main><form></form>`;
  const submitted = () => new Event("submit", { bubbles: true, cancelable: true });
  // In document order: the form within the preview stage is the app's, the one outside it the
  // host's.
  const [own, host] = document.forms;
  const event = submitted();
  expect(() => own?.dispatchEvent(event)).toThrow("nothing handles form[data-password");
  // The app's form is held back even though handling it threw. For the host's, dispatchEvent
  // returns true, which means that nobody prevented it.
  expect([event.defaultPrevented, host?.dispatchEvent(submitted())]).toEqual([true, true]);
});

test("a control says that its write runs, also when it is drawn anew, and then has its own word back", async () => {
  document.body.innerHTML = '<main></main><p id="toast"></p>';
  let isLocked = "false";
  const screen = document.querySelector("main") as HTMLElement;
  drawsItself(screen, () =>
    draw(screen, html`<button id="open" aria-disabled="${isLocked}"></button><button id="pay"></button>`),
  );
  const answers = [() => Promise.resolve(), () => Promise.reject(new Error("余额不足"))];
  // The answer is taken at the press, not after the 100 ms, so the first button's write succeeds
  // and the second's fails.
  const run = () => new Promise((resolve) => setTimeout(resolve, 100)).then(answers.shift());
  startActions([{ control: "main button", run }]);
  redrawNow();
  const buttons = () => [...document.querySelectorAll("button")];
  const said = () => buttons().map((button) => button.getAttribute("aria-disabled"));

  for (const button of buttons()) button.click();
  expect(said()).toEqual(["true", "true"]);
  // Draws twice while both writes run, the markup giving the first button "true" and then "false".
  // Neither draw may undo the busy state.
  for (isLocked of ["true", "false"]) redrawNow();
  expect(said()).toEqual(["true", "true"]);
  await vi.runAllTimersAsync();
  // The first button returns to "false", the word last drawn for it. The second had no such
  // attribute, so it is removed again, also after a failure.
  expect(said()).toEqual(["false", null]);
});
