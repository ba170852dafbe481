import { byId } from "../common/dom";
import { draw } from "../common/draw";
import type { Markup } from "../common/markup";
import { closesBy, openLayer } from "./layers";

/** The bottom sheet for small matters that need no page. */
export function startMineSheet() {
  closesBy(byId("mineSheet"), "#mineSheetClose");
}

export function openMineSheet(title: string, markup: Markup) {
  byId("mineSheetTitle").textContent = title;
  draw(byId("mineSheetBody"), markup);
  openLayer(byId("mineSheet"));
}
