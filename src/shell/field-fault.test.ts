// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { markField, startFieldFaults } from "./field-fault";
import { drawsItself, redrawNow } from "./redraw";

test("what is wrong stands under its field until something else is typed, also when the form is drawn anew", () => {
  // Drawn into the form, so that the second drawing has something different to write.
  let sessions = 1;
  drawsItself(document.body, () =>
    draw(
      document.body,
      html`<form>${sessions}<label class="field">密码<input name="password"></label></form>`,
    ),
  );
  startFieldFaults();
  redrawNow();
  const field = document.querySelector("input") as HTMLInputElement;
  const line = () => [field.closest(".bad") !== null, field.parentElement?.textContent];

  markField(field, "不正确");
  sessions = 2;
  redrawNow();
  expect(line()).toEqual([true, "密码不正确"]);
  // The listener that `markField` put on the field runs `unmarkField`, which also forgets the
  // fault. The redraw after it therefore has nothing to mark again.
  field.dispatchEvent(new Event("input"));
  redrawNow();
  expect(line()).toEqual([false, "密码"]);
});

test("of what a form lacks the first is told, in the app's language and not in the browser's", () => {
  document.body.innerHTML = `<form>
<label class="field">手机号<input name="phone" required></label><label class="field">密码<input name="password" required></label>
</form>`;
  startFieldFaults();
  const form = document.querySelector("form") as HTMLFormElement;
  const isLeftToBrowser: boolean[] = [];
  // An `invalid` event does not bubble, so the form must listen while capturing. The listener on
  // the document captures earlier, and its `preventDefault` already shows here.
  form.addEventListener("invalid", (event) => isLeftToBrowser.push(!event.defaultPrevented), true);

  expect(form.checkValidity()).toBe(false);
  // One event for each empty field: the browser's message is held back for both, though only the
  // first gets a line of its own.
  expect(isLeftToBrowser).toEqual([false, false]);
  expect([...document.querySelectorAll(".bad")].map((line) => line.textContent)).toEqual([
    "手机号请填写此项",
  ]);
  expect(document.activeElement).toBe(form.querySelector("input"));
});
