/*
 * Times two ways to fill the hall's list, by the app's own drawing and by assigning the finished
 * markup, and gives the median of each. Both include the layout, which the browser would otherwise
 * put off until after the clock has stopped.
 */
import { draw } from "../../src/common/draw";
import type { Markup } from "../../src/common/markup";
import { drawHall } from "../../src/hall/hall-screen";
import { bestTasks, syncPublicTasks } from "../../src/tasks/tasks";

/** Runs inside the page: draws the hall again and again, each time in another order. */
export async function measureHall(rounds = 40) {
  await syncPublicTasks();
  const list = document.getElementById("hallTasks") as HTMLElement;
  // Reading the height forces the browser to lay out the list at once.
  const laidOut = () => list.offsetHeight;
  const redraws: number[] = [];
  const assignments: number[] = [];
  for (let round = 0; round < rounds; round++) {
    // Reversed each round, so that every redraw has real work to do.
    bestTasks.change((tasks) => [...tasks].reverse());
    redraws.push(
      timed(() => {
        drawHall();
        return laidOut();
      }),
    );
    const markup = list.innerHTML;
    // Emptied and laid out off the clock, so that the assignment starts from nothing and pays only
    // for its own work.
    draw(list, { text: "" } as Markup);
    laidOut();
    assignments.push(
      timed(() => {
        list.innerHTML = markup;
        return laidOut();
      }),
    );
  }
  return { rows: list.children.length, redrawMs: median(redraws), assignMs: median(assignments) };
}

function timed(run: () => unknown): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}

/**
 * Sorts the given array in place; of 40 values it takes the 21st.
 */
function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number;
}
