// @vitest-environment happy-dom
import { beforeAll, expect, test } from "vitest";
import { draw, followInputMethod } from "./draw";
import { html, type Markup } from "./markup";

// The last test sends composition events, which `draw` can only heed once this is set up.
beforeAll(followInputMethod);

function container(markup: Markup) {
  const element = document.body.appendChild(document.createElement("div"));
  draw(element, markup);
  // `field` looks the input up at each call, because a draw may replace it. The container stands
  // in the body, as an element outside the document cannot take focus.
  return { element, field: () => element.querySelector("input") as HTMLInputElement };
}

/**
 * The text around the rows and the spaces between them make the comparison cover text nodes as
 * well as elements.
 */
const rows = (ids: string) => html`前${[...ids].map((id) => html`<p data-id="${id}">${id}</p> `)}后`;

// The cases keep all rows, move one, mix new rows with old ones, leave one, and remove all.
test.each(["abc", "cab", "xbyc", "b", ""])(
  "rows abc become '%s', and those that stay are the same",
  (ids) => {
    const { element } = container(rows("abc"));
    // Taken before the second draw: `contains` then proves that the very same element stayed, not
    // just an equal one.
    const b = element.querySelector('[data-id="b"]');
    draw(element, rows(ids));
    expect(element.innerHTML).toBe(rows(ids).text);
    expect(element.contains(b)).toBe(ids.includes("b"));
  },
);

test.each([
  ["beside it", html`<p>新</p><label><input name="note" value="存"></label>`, true],
  ["all around it", html`<form><input name="note" value="存"></form>`, false],
])("typed text and focus outlast a change %s", (_where, next, isSameField) => {
  const { element, field } = container(html`<label><input name="note"></label>`);
  const before = field();
  before.focus();
  before.value = "我写的";
  draw(element, next);
  // The new form around the input makes `draw` build another element, so there the text and focus
  // must be carried over to it.
  expect([field().value, document.activeElement === field(), field() === before]).toEqual([
    "我写的",
    true,
    isSameField,
  ]);
});

test("an untouched field follows the markup, and no text or picture passes to another record", () => {
  const card = (id: string, value: string) =>
    html`<input data-id="${id}" value="${value}"><img src="${id}.png">`;
  const { element, field } = container(card("a", "1"));
  const picture = element.querySelector("img");
  draw(element, card("a", "2"));
  expect(field().value).toBe("2");
  // Typed for record a. The next draw has another `data-id`, so this text must not appear in b's
  // field, and a's picture element must leave the page.
  field().value = "给甲的";
  draw(element, card("b", ""));
  expect([field().value, picture?.isConnected]).toEqual(["", false]);
});

test.each([
  ["bc", "b"],
  ["xabc", "b"],
  ["ac", ""],
])("of the choices abc, b is chosen: among '%s' it is '%s'", (values, chosen) => {
  // The leading empty option is what the select falls back to when b is gone. Among "xabc" b moves
  // from index 2 to 3, so the choice must be kept by value, not by position.
  const choices = (all: string) =>
    html`<select name="task">${["", ...all].map((value) => html`<option value="${value}">${value}</option>`)}</select>`;
  const { element } = container(choices("abc"));
  const select = element.querySelector("select") as HTMLSelectElement;
  select.value = "b";
  draw(element, choices(values));
  expect(select.value).toBe(chosen);
});

test("nothing is drawn around a field while it composes, and letters given up do not come back", async () => {
  const { element, field } = container(html`<input name="search">旧`);
  field().dispatchEvent(new Event("compositionstart", { bubbles: true }));
  field().value = "chaoyang";
  draw(element, html`<input name="search" value="chaoyang">新`);
  // The markup held back still says "chaoyang", while the field is now empty. Drawing it later
  // must not bring the letters back.
  field().value = "";
  expect(element.textContent).toBe("旧");
  field().dispatchEvent(new Event("compositionend", { bubbles: true }));
  // Polled, because the draw held back need not happen within the event itself.
  await expect.poll(() => element.textContent).toBe("新");
  expect(field().value).toBe("");
});
