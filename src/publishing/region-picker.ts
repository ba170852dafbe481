/*
 * Lets the user choose provinces and cities in a layer and passes the result on as one text.
 * Opening parses the given text into a Selection, which is held with the active province in one
 * module variable. Each click runs a handler from a table that changes this state, and a redraw
 * then paints the layer from it. startRegionPicker has to run beforehand, since it connects both
 * the clicks and the drawing.
 */
import { byId, icon, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself, redraw } from "../shell/redraw";
import { provinces } from "./provinces";
import {
  isTouched,
  type Province,
  regionNames,
  type Selection,
  selectionOf,
  toggleCity,
  toggleWhole,
} from "./regions";

/** It works on a selection of its own: the form hears of it only when it is confirmed. */
interface Picker {
  selection: Selection;
  active: Province;
  choose: (regions: string) => void;
}

/**
 * Stays set after the layer closes, until the next opening replaces it. While it is undefined
 * nothing is drawn and no handler runs.
 */
let picker: Picker | undefined;

const layer = () => byId("publisherRegionLayer");

export function openRegionPicker(regions: string, choose: Picker["choose"]) {
  const selection = selectionOf(regions);
  // The first province with something chosen in it is shown, so that an earlier choice is in view.
  const active = provinces.find((province) => isTouched(selection, province)) ?? provinces[0];
  // Set before the layer opens, because the drawing reads it.
  picker = active && { selection, active, choose };
  openLayer(layer());
  layer().querySelector("[data-region-province].on")?.scrollIntoView({ block: "center" });
}

export function startRegionPicker() {
  drawsItself(layer(), () => picker && draw(byId("publisherRegionBody"), content(picker)));
  for (const [name, handle] of Object.entries(controls)) {
    // Each key is also the end of an attribute's name: "city" answers clicks on data-region-city,
    // and the attribute's value goes to the handler.
    onInside(layer(), "click", `[data-region-${name}]`, (control) => {
      if (picker) handle(picker, control.getAttribute(`data-region-${name}`) ?? "");
      redraw();
    });
  }
}

const controls: Record<string, (picker: Picker, value: string) => void> = {
  close: () => closeLayer(layer()),
  province(picker, name) {
    // An unknown name leaves the active province as it was.
    picker.active = provinces.find((province) => province.name === name) ?? picker.active;
  },
  whole: ({ selection, active }) => toggleWhole(selection, active),
  city: ({ selection, active }, city) => toggleCity(selection, active, city),
  "select-all"(picker) {
    // Pressed with everything whole, it clears everything. The cities are emptied either way, as
    // none may stand beside its whole province.
    const names = isAll(picker.selection) ? [] : provinces.map(({ name }) => name);
    picker.selection = { whole: new Set(names), cities: new Set() };
  },
  reset(picker) {
    picker.selection = selectionOf("");
  },
  confirm({ selection, choose }) {
    // Everything whole and nothing chosen both give the empty text: the first through isAll, the
    // second because regionNames has nothing to join.
    closeLayer(layer());
    choose(isAll(selection) ? "" : regionNames(selection)); // without any, all may sign up
  },
};

/**
 * Counts whole provinces only. One whose cities are all picked singly does not count.
 */
const isAll = ({ whole }: Selection) => whole.size === provinces.length;

const pressed = (isOn: boolean) => html`class="${isOn && "on"}" aria-pressed="${String(isOn)}"`;

function content({ selection, active }: Picker): Markup {
  const { whole, cities } = selection;
  const wholeText = active.name.endsWith("市")
    ? "全市"
    : active.name.endsWith("特别行政区")
      ? "全区"
      : "全省";
  // Compared by identity, which holds because the active province is taken from the same
  // catalogue.
  const provinceButton = (province: Province) =>
    html`<button type="button" data-region-province="${province.name}" ${pressed(province === active)}>${province.name}${isTouched(selection, province) && icon("check", "small")}</button>`;
  return html`<p class="region-note fine">用户在所选地区可以报名做任务<button type="button" class="link"
  data-region-select-all aria-pressed="${String(isAll(selection))}">${isAll(selection) ? "取消全选" : "全选"}</button></p>
<div class="region-lists">
  <nav aria-label="省份">${provinces.map(provinceButton)}</nav>
  <section data-region-cities="${active.name}">
    <h2>${active.name}</h2>
    <button type="button" data-region-whole="${active.name}" ${pressed(whole.has(active.name))}>${wholeText}</button>
    ${active.cities.map((city) => html`<button type="button" data-region-city="${city}" ${pressed(cities.has(city))}>${city}</button>`)}
  </section>
</div>
<footer class="screen-foot">
  <small role="status">已选择：${whole.size}个省份，${cities.size}个城市</small>
  <button type="button" class="btn" data-region-reset>重置</button>
  <button type="button" class="btn primary" data-region-confirm>我选好了</button>
</footer>`;
}
