import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";

const ROWS_A_STRETCH = 10;
const STRETCHES_ABOVE = 1;
const STRETCHES_BELOW = 3;

/**
 * A virtual list: rows are grouped into stretches, and only those near the viewport are drawn; the others keep their
 * height. Each stretch is drawn separately, so scrolling redraws one at a time.
 */
export function longList() {
  let rowsOf: (stretch: number) => Markup[] = () => [];
  let rowCount = 0;
  let inSight = 0;
  const rowHeights: number[] = [];
  /** Of rows that were never drawn: without a good guess, browsers that do not hold the place (Safari) jump. */
  let usualHeight = 0;

  /** Placeholders for a screen's markup. Call `fill` after each drawing of it. */
  function places<Item>(items: Item[], row: (item: Item) => Markup): Markup {
    rowCount = items.length;
    rowsOf = (at) => items.slice(at * ROWS_A_STRETCH, (at + 1) * ROWS_A_STRETCH).map(row);
    const length = Math.ceil(rowCount / ROWS_A_STRETCH);
    return html`${Array.from({ length }, (_, at) => html`<div data-stretch="${at}"></div>`)}`;
  }

  const lengthOf = (at: number) => Math.min(ROWS_A_STRETCH, rowCount - at * ROWS_A_STRETCH);
  const isNear = (at: number, middle: number) =>
    at >= middle - STRETCHES_ABOVE && at <= middle + STRETCHES_BELOW;

  function fill(scroller: HTMLElement) {
    const stretches = stretchesIn(scroller);
    inSight = Math.max(0, Math.min(inSight, stretches.length - 1));
    stretches.forEach(drawStretch);
    const shown = stretches[inSight];
    if (!usualHeight && shown?.offsetHeight) {
      usualHeight = shown.offsetHeight / lengthOf(inSight);
      stretches.forEach(drawStretch);
    }
    // It may have been scrolled, or have become shorter, while another list stood in its place.
    follow(scroller);
  }

  function drawStretch(stretch: HTMLElement, at: number) {
    // An estimated height is kept until it is measured, so that a redraw never shifts the visible rows.
    const height = (rowHeights[at] ?? (usualHeight || 100)) * lengthOf(at);
    draw(stretch, isNear(at, inSight) ? html`${rowsOf(at)}` : html`<div style="height: ${height}px"></div>`);
  }

  /** Call on each scroll event of the list's container. */
  function follow(scroller: HTMLElement) {
    const stretches = stretchesIn(scroller);
    const { top } = scroller.getBoundingClientRect();
    const isPast = (at: number) => (stretches[at]?.getBoundingClientRect().bottom ?? Number.NaN) <= top;
    let first = inSight;
    while (isPast(first)) first++;
    while (first > 0 && !isPast(first - 1)) first--;
    if (first === inSight) return;
    stretches.forEach((stretch, at) => {
      if (isNear(at, inSight)) rowHeights[at] = stretch.offsetHeight / lengthOf(at);
    });
    const before = inSight;
    inSight = Math.min(first, stretches.length - 1);
    stretches.forEach((stretch, at) => {
      if (isNear(at, before) !== isNear(at, inSight)) drawStretch(stretch, at);
    });
  }

  /** Brings a row into view that does not stand in the page. */
  function reach(scroller: HTMLElement, row: number) {
    stretchesIn(scroller)[Math.floor(row / ROWS_A_STRETCH)]?.scrollIntoView();
    follow(scroller);
  }

  const rowsInSight = () => ({ first: inSight * ROWS_A_STRETCH, last: (inSight + 2) * ROWS_A_STRETCH - 1 });

  return { places, fill, follow, reach, rowsInSight };
}

const stretchesIn = (scroller: HTMLElement) => [...scroller.querySelectorAll<HTMLElement>("[data-stretch]")];
