// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { bodyOf, newForm, newStep, putStep, removeStep } from "./form";

test("the entry address follows the step that it came from, and no other", () => {
  const form = newForm("其他");
  const first = newStep({ type: "url", asset: "https://a.example" });
  putStep(form, first);
  // The entry already holds the first step's key, so a second url step leaves it alone. Removing
  // the first step later empties the entry; the second does not move up.
  putStep(form, newStep({ type: "url", asset: "https://b.example" }));
  expect(bodyOf(form).taskUrl).toBe("https://a.example");
  putStep(form, { ...first, asset: "https://c.example" });
  expect(bodyOf(form).taskUrl).toBe("https://c.example");
  removeStep(form, first.key);
  expect(bodyOf(form).taskUrl).toBe("");
});

// The price is rounded to whole cents: 0.095 is 9.5 cents and becomes 0.10. The quantity is cut,
// so 10.9 gives 10.
test.each([
  ["0.095", "10.9", "0.10", 10],
  ["１。５", "1,000", "1.50", 1000],
  ["1，5", "10,5", "1.50", 10],
  ["0,125", "10", "0.13", 10],
  ["1e3", "-10", "0.00", 0],
])("%s × %s is sent as %s × %i", (unitReward, quantity, sentReward, totalSlots) => {
  expect(bodyOf({ ...newForm("其他"), unitReward, quantity })).toMatchObject({
    unitReward: sentReward,
    totalSlots,
  });
});
