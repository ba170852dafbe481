import { byId } from "../common/dom";
import { draw, type Markup } from "../common/markup";
import { closeLayer, openLayer } from "./layers";

/** The bottom sheet for small matters that need no page. */
export function startMineSheet() {
  byId("mineSheetClose").addEventListener("click", closeMineSheet);
  byId("mineSheet").addEventListener("click", ({ target }) => {
    if (target === byId("mineSheet")) closeMineSheet();
  });
}

export function openMineSheet(title: string, markup: Markup) {
  byId("mineSheetTitle").textContent = title;
  draw(byId("mineSheetBody"), markup);
  openLayer(byId("mineSheet"));
}

export function closeMineSheet() {
  closeLayer(byId("mineSheet"));
}
