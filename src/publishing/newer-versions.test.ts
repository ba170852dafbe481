// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Id } from "../../contract/common";
import type { OwnTask } from "../../contract/tasks";
import { MICROS_PER_CENT } from "../../rules/money";
import { bodyOf, formOfTask, newForm, newStep, type PublishForm, priceCents, putStep } from "./form";
import { holdPicture, shownAddress } from "./held-pictures";
import { keptOr } from "./kept-forms";
import { beginFromNewer, putInOlder } from "./newer-versions";

const first = { ...newForm("其他"), title: "注册", unitReward: "2.00", quantity: "10" };
putStep(first, newStep({ type: "image", instruction: "点击注册", asset: "https://a.example/1.jpg" }));

/** The draft as the server has it once this form is written into it */
function stored(form: PublishForm, version: number): OwnTask {
  // bodyOf gives the price only as text, so the micros are worked out here: 2.00 is 200 cents,
  // times MICROS_PER_CENT.
  const unitRewardMicros = String(priceCents(form) * MICROS_PER_CENT);
  const task: Partial<OwnTask> = { ...bodyOf(form), id: "task" as Id<"task">, status: "draft", version };
  return { ...(task as OwnTask), unitRewardMicros };
}

const elsewhere = { ...first, title: "别处修改", unitReward: "3.00" };
/**
 * A zero-width space and a soft hyphen: bodyOf takes them out, which leaves the 先注册 that the
 * stored task of the third case holds.
 */
const copied = { ...first, description: "\u200b先\u00ad注册" };
/**
 * The body that was sent names a picture on this device where the stored task has a web address.
 * The second case expects the two to count as the same edit.
 */
const withPicture = { ...first, steps: first.steps.map((step) => ({ ...step, asset: "step-picture:1" })) };

// The form holds version 2. Version 3 replaces what was typed unless it matches the unheard edit,
// and version 1 changes nothing.
test.each([
  ["another device's", stored(elsewhere, 3), null, ["别处修改", "3.00"]],
  ["its own, whose answer was lost", stored(first, 3), bodyOf(withPicture), ["改了标题", "5.00"]],
  ["its own, copied", stored({ ...first, description: "先注册" }, 3), bodyOf(copied), ["改了标题", "5.00"]],
  ["an older one, from a list that was read before", stored(elsewhere, 1), null, ["改了标题", "5.00"]],
])("where the next version is %s, the form holds what it should", (_whose, task, unheardEdit, held) => {
  const form = {
    ...formOfTask(stored(first, 2), "edit"),
    title: "改了标题",
    unitReward: "5.00",
    unheardEdit,
  };
  beginFromNewer(form, task);
  expect([form.title, form.unitReward]).toEqual(held);
});

test("the words written here come back with their picture, and the newer version is to be checked anew", async () => {
  // The form has to be among the kept ones: pictures that no kept form names are dropped when
  // unused ones are cleared.
  const form = await keptOr({ ...formOfTask(stored(first, 2), "edit"), isChanged: true });
  for (const step of form.steps) step.asset = holdPicture(new Blob(["picture"]));
  // The unsaved step has the same key as the listed one but other words, and those are the words
  // expected back.
  for (const step of form.steps) form.leftStep = { ...step, instruction: "点击右上角注册" };
  beginFromNewer(form, stored(elsewhere, 3));
  // newForm starts with the rules accepted, so false here can only come from taking the newer
  // version.
  expect(form.rulesAccepted).toBe(false);
  putInOlder(form);
  // A picture that had been dropped would give an empty address instead of a blob one.
  expect(form.steps.map(({ instruction, asset }) => [instruction, shownAddress(asset)])).toEqual([
    ["点击右上角注册", expect.stringContaining("blob:")],
  ]);
});
