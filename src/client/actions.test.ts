// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { followTaps } from "../shell/second-tap";
import { startActions } from "./actions";

const at = { clientX: 100, clientY: 100, bubbles: true };
const cover = () => document.querySelector(".second-tap");

beforeEach(() => vi.useFakeTimers());

test("a second press does not decide on the record that has moved under the finger", async () => {
  const button = (id: string) => `<button data-pay="${id}"></button>`;
  followTaps();
  startActions([{ control: "[data-pay]", run: () => document.querySelector('[data-pay="1"]')?.remove() }]);
  document.body.innerHTML = button("1") + button("2");
  document.elementFromPoint = () => document.querySelector("[data-pay]");
  const pressed = document.querySelector("button");
  pressed?.dispatchEvent(new PointerEvent("pointerdown", at));
  pressed?.dispatchEvent(new MouseEvent("click", at));

  await vi.advanceTimersByTimeAsync(800);
  expect(cover()).not.toBeNull();
  await vi.advanceTimersByTimeAsync(300);
  expect(cover()).toBeNull();
});
