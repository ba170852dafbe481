// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { html } from "../common/markup";
import { closeDialog, type Dialog, openDialog, shownDialog, startDialogs } from "./dialog";

const field = () => document.querySelector("input") as HTMLInputElement;

test("a late reply leaves alone what was opened since, and nothing typed passes on to it", () => {
  document.body.innerHTML = readFileSync("src/shell/dialogs.html", "utf8");
  startDialogs();
  const left: string[] = [];
  const dialog = (title: string, frame?: Dialog["frame"]): Dialog => {
    return { title, frame, draw: () => html`<input>`, left: () => left.push(title) };
  };
  const [asked, next, purchase] = [dialog("拒绝"), dialog("备注"), dialog("购买", "commerceDialog")];
  openDialog(asked);
  field().value = "理由";
  // Both use the usual frame, so this replaces the first dialog: `leave` reports "拒绝" and sets its
  // typed text aside.
  openDialog(next);
  openDialog(purchase);
  // No longer current in its frame, `asked` is ignored here, so `left` does not report it twice.
  // `purchase` is still current in a frame of its own and does close.
  closeDialog(asked);
  closeDialog(purchase);
  expect([shownDialog(), field().value, left]).toEqual([next, "", ["拒绝", "购买"]]);
});
