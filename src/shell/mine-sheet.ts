import { byId } from "../common/dom";
import { draw } from "../common/draw";
import type { Markup } from "../common/markup";
import { closesBy, openLayer } from "./layers";
import { drawsItself } from "./redraw";

let shown: Markup | (() => Markup) | undefined;

/** The bottom sheet for small matters that need no page. */
export function startMineSheet() {
  closesBy(byId("mineSheet"), "#mineSheetClose");
  drawsItself(byId("mineSheet"), () => typeof shown === "function" && draw(byId("mineSheetBody"), shown()));
}

/** Content that is given as a function is redrawn when the data change. */
export function openMineSheet(title: string, content: Markup | (() => Markup)) {
  byId("mineSheetTitle").textContent = title;
  shown = content;
  if (typeof content !== "function") draw(byId("mineSheetBody"), content);
  openLayer(byId("mineSheet"));
}
