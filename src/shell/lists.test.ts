// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { moreOf, startLists } from "./lists";

const newList = () => ({ hasMore: true, problem: "", readMore: vi.fn(async () => {}) });

test("a list that is still drawn keeps its button, one that was left long ago is let go", () => {
  startLists();
  const [shown, left] = [newList(), newList()];
  document.body.innerHTML = `${moreOf(shown)}${moreOf(left)}`;
  // Redrawing `shown` keeps it near the front of the 30 that are kept, while each new list pushes
  // `left` further back, until it drops out at the 29th visit.
  for (let visit = 0; visit < 100; visit++) for (const list of [shown, newList()]) moreOf(list);
  for (const button of document.querySelectorAll("button")) button.click();
  expect([shown, left].map(({ readMore }) => readMore.mock.calls.length)).toEqual([1, 0]);
});
