import { html, type Markup } from "../common/markup";
import { redraw } from "./redraw";

const ROWS_A_STRETCH = 25;
const STRETCHES_AROUND = 2;

/**
 * A list of thousands of rows, drawn at the cost of a hundred: only the stretches around the one in sight have
 * their rows, the others just the height that they had.
 */
export function longList() {
  let inSight = 0;
  const heights: number[] = [];

  function draw<Item>(items: Item[], row: (item: Item) => Markup): Markup {
    const count = Math.ceil(items.length / ROWS_A_STRETCH);
    const middle = Math.min(inSight, count - 1);
    const stretches = Array.from({ length: count }, (_, at) => {
      const own = items.slice(at * ROWS_A_STRETCH, (at + 1) * ROWS_A_STRETCH);
      if (Math.abs(at - middle) <= STRETCHES_AROUND)
        return html`<div data-stretch="${at}">${own.map(row)}</div>`;
      const height = (heights[at] ?? heights[0] ?? 100) * own.length;
      return html`<div data-stretch="${at}" style="height: ${height}px"></div>`;
    });
    return html`${stretches}`;
  }

  /** Call it whenever what holds the list has scrolled. */
  function follow(scroller: HTMLElement) {
    const stretches = [...scroller.querySelectorAll<HTMLElement>("[data-stretch]")];
    const { top } = scroller.getBoundingClientRect();
    const first = stretches.findIndex((stretch) => stretch.getBoundingClientRect().bottom > top);
    if (first < 0 || first === inSight) return;
    stretches.forEach(({ childElementCount, offsetHeight }, at) => {
      if (childElementCount > 0) heights[at] = offsetHeight / childElementCount;
    });
    inSight = first;
    redraw();
  }

  return { draw, follow };
}
