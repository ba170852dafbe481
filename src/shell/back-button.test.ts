// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { handleAndroidBack } from "./back-button";
import { closeLayer, openLayer } from "./layers";

// Nothing is laid out here: an element has a size unless it says otherwise.
vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockImplementation(function (this: HTMLElement) {
  // A `data-flat` element measures 40 by 0, everything else 40 by 40. This is how a test makes a
  // control count as having no size.
  return new DOMRect(0, 0, 40, this.matches("[data-flat]") ? 0 : 40);
});

/**
 * The texts of the pressed controls in order, so a test can tell which one was chosen and not only
 * that something closed.
 */
const pressed: string[] = [];

/** Opens layers one over the other. A control marked `data-leaves` closes its layer. */
function open(...layers: string[]) {
  document.body.innerHTML = layers.join("");
  // Opened in the order given, so the last argument lies on top.
  for (const layer of [...document.body.children] as HTMLElement[]) {
    openLayer(layer);
    layer.addEventListener("click", ({ target }) => {
      const control = target as HTMLElement;
      pressed.push(control.textContent ?? "");
      if (control.matches("[data-leaves]")) closeLayer(layer);
      // A part marked `data-inner` is no layer of its own. It is hidden by its class, while the
      // layer around it stays open.
      control.closest("[data-inner]")?.classList.add("hidden");
    });
  }
}

beforeEach(() => {
  // The layers of the last test are still in the document here. They are closed before `open`
  // replaces the markup, so that none counts as open in the next test.
  for (const layer of [...document.body.children]) closeLayer(layer as HTMLElement);
  pressed.length = 0;
});

test("pressed again and again it leads home one layer at a time", () => {
  open(
    `<section class="screen"><button id="detailBack" data-leaves>detail</button></section>`,
    `<section class="kvl-real-service"><button data-real-close data-leaves>service</button></section>`,
    `<div class="dialog"><button>确认提交</button><button id="submitConfirmCancel" data-leaves>confirmation</button></div>`,
  );
  // Three layers take three presses; the fourth finds nothing left and gives false. The confirming
  // button in the dialog must not appear among the pressed ones.
  expect([1, 2, 3, 4].map(handleAndroidBack)).toEqual([true, true, true, false]);
  expect(pressed).toEqual(["confirmation", "service", "detail"]);
});

// Each case gives its name, one layer and the text of the control that must be pressed. Decoys
// stand beside it: 取消报名 begins like 取消 but would withdraw an entry, so matching the start of the
// words is not enough.
test.each([
  [
    "an unlisted dialog by its words",
    `<div role="dialog"><button>关闭快审</button><button>取消报名</button><button>取消</button></div>`,
    "取消",
  ],
  [
    "a page by its label",
    `<section><button>取消报名</button><button aria-label="返回">x</button></section>`,
    "x",
  ],
  [
    "a value",
    `<section><i data-publisher-dialog="save">存</i><i data-publisher-dialog="close">关</i></section>`,
    "关",
  ],
  [
    "what is hidden or has no size is skipped",
    `<section><p class="hidden"><b id="aBack">a</b></p><b id="bBack" data-flat>b</b><b class="workspace-back">c</b></section>`,
    "c",
  ],
])("finds the way back: %s", (_case, layer, control) => {
  open(layer);
  expect(handleAndroidBack()).toBe(true);
  expect(pressed).toEqual([control]);
});

test("a dialog inside a screen closes before the screen", () => {
  open(`<section>
    <button id="publisherPageBack">screen</button>
    <div class="sheet" data-inner><button aria-label="关闭">sheet</button></div>
  </section>`);
  // The first press hides the sheet, and only then may the second reach the back button of the
  // screen that holds it.
  handleAndroidBack();
  handleAndroidBack();
  expect(pressed).toEqual(["sheet", "screen"]);
});

test("a covered control is never pressed, nor one that only scrolls", () => {
  open(
    `<section><button id="detailBack">detail</button></section>`,
    `<section><button id="publisherScrollTop" aria-label="返回悬赏列表顶部">top</button></section>`,
  );
  // The top layer has no way out: its button is labelled 返回 but only scrolls. The search must not
  // go on to the covered `detailBack` below, so the answer is false.
  expect(handleAndroidBack()).toBe(false);
  expect(pressed).toEqual([]);
});

test("under the sign-in gate nothing moves; its legal text closes", () => {
  open(`<section><button id="detailBack">detail</button></section>`);
  document.body.insertAdjacentHTML(
    "beforeend",
    `<section class="kvl-auth-gate"><section><button data-auth-legal-close>legal</button></section></section>`,
  );
  openLayer(document.querySelector(".kvl-auth-gate") as HTMLElement);
  // The first `section` in the document is the detail screen. Opening it after the gate makes it
  // the newest layer, and the gate must still win.
  openLayer(document.querySelector("section") as HTMLElement);
  const legal = document.querySelector("[data-auth-legal-close]")?.parentElement as HTMLElement;
  // The legal text was added without `open`, so its click is not recorded in `pressed`. This
  // listener hides it instead.
  legal.addEventListener("click", () => legal.classList.add("hidden"));
  // The first press closes the legal text. The second finds only the gate, which offers no way
  // back, and `pressed` stays empty because the screen's button was never reached.
  expect([handleAndroidBack(), handleAndroidBack()]).toEqual([true, false]);
  expect(pressed).toEqual([]);
});
