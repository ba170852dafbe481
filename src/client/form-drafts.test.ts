// @vitest-environment happy-dom
import { beforeAll, expect, test } from "vitest";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { drawsItself, redrawNow } from "../shell/redraw";
import { formDrafts, olderWords } from "./form-drafts";

// Registers the input and click listeners on the body and the filling in after each drawing.
// Without it, nothing typed here would be kept.
beforeAll(() => formDrafts.start?.());

const draftOf = { draft: "content 7" };

/** An article's editor, as the console has it */
function editor() {
  const screen = document.body.appendChild(document.createElement("div"));
  let stored = { version: 1, title: "旧标题", order: "1" };
  drawsItself(screen, () =>
    draw(
      screen,
      html`<form data-draft="${draftOf.draft}" data-draft-version="${stored.version}" data-version="${stored.version}">${olderWords(draftOf.draft)}
<input type="text" name="title" value="${stored.title}"><input type="number" name="order" value="${stored.order}"></form>`,
    ),
  );
  const field = (name: string) => screen.querySelector(`[name=${name}]`) as HTMLInputElement;
  // Two drawings, since the offer of older words is worked out while drawing, but a newer version
  // is only noticed afterwards.
  const shown = () => {
    redrawNow();
    redrawNow();
    return [field("title").value, field("order").value, screen.querySelector(".lines")?.textContent];
  };
  return {
    shown,
    type(name: string, text: string) {
      // Setting a value fires no event, so the draft learns of it only through the one sent next.
      field(name).value = text;
      field(name).dispatchEvent(new Event("input", { bubbles: true }));
    },
    save(title: string, order: string) {
      stored = { version: stored.version + 1, title, order };
      return shown();
    },
    reopen() {
      // Takes the fields away, so that what the next drawing shows can only come from the record
      // or the draft.
      draw(screen, html``);
      return shown();
    },
    press: (name: string) =>
      [...screen.querySelectorAll("button")].find(({ textContent }) => textContent === name)?.click(),
  };
}

test("words for an earlier version are offered, and never sent with a newer one", () => {
  const { shown, type, save, reopen, press } = editor();
  expect(shown()).toEqual(["旧标题", "1", undefined]);
  type("title", "我的标题");
  type("order", "5");
  // A half-typed number of a record is no draft.
  expect(reopen()).toEqual(["我的标题", "1", undefined]);
  // Typed again to show that version 2 empties the form first: 5 gives way to the stored 2.
  type("order", "5");
  expect(save("同事的标题", "2")).toEqual(["同事的标题", "2", "我的标题"]);
  expect(reopen()).toEqual(["同事的标题", "2", "我的标题"]);
  press("填入之前的文字");
  expect(shown()).toEqual(["我的标题", "2", undefined]);
  // Version 3 holds the very words of the draft, so nothing differs and the draft is dropped
  // without an offer.
  expect(save("我的标题", "2")).toEqual(["我的标题", "2", undefined]);
  type("title", "又改一次");
  expect(save("同事的标题", "2")).toEqual(["同事的标题", "2", "又改一次"]);
  press("不用了");
  expect(reopen()).toEqual(["同事的标题", "2", undefined]);
});
