// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { markField, startFieldFaults } from "./field-fault";
import { drawsItself, redrawNow } from "./redraw";

test("what is wrong stands under its field until something else is typed, also when the form is drawn anew", () => {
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
  field.dispatchEvent(new Event("input"));
  redrawNow();
  expect(line()).toEqual([false, "密码"]);
});
