import { expect, type Page } from "@playwright/test";
import axe from "axe-core";

/** What can be read on a screen, and the buttons that lead there from the screen before. */
export type Walk = [
  text: string | RegExp,
  ...way: (string | RegExp | ((page: Page) => Promise<unknown>))[],
][];

/** Goes from screen to screen, and expects of each that everybody can use it. */
export async function walkThrough(page: Page, walk: Walk) {
  const inReach = page.locator(":not([inert], [inert] *)").filter({ visible: true });
  for (const [text, ...way] of walk) {
    for (const step of way) {
      if (typeof step === "function") await step(page);
      else await page.getByRole("button", { name: step }).and(inReach).last().click();
    }
    await expect(page.getByText(text).and(inReach).last()).toBeVisible();
    await expectUsable(page, String(text));
  }
}

const softly = expect.configure({ soft: true });

/** What the page shows now has no barrier, and fits a small phone. */
export async function expectUsable(page: Page, screen: string) {
  if (await page.evaluate(() => !window.axe)) await page.evaluate(axe.source);
  // Once more when there are some: what fades in or out is pale for a moment.
  await softly.poll(() => page.evaluate(findBarriers), `barriers on ${screen}`).toEqual([]);
  await page.setViewportSize({ width: 360, height: 640 });
  softly(await page.evaluate(findOverflow), `wider than a small phone: ${screen}`).toEqual([]);
  await page.setViewportSize({ width: 390, height: 844 });
}

async function findBarriers(): Promise<string[]> {
  const { violations } = await window.axe.run({ resultTypes: ["violations"], preload: false });
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}

/** What stands out of the frame, except in the strips that are there to be pushed sideways. */
function findOverflow(): string[] {
  const frame = document.querySelector(".app") as HTMLElement;
  const { left, right } = frame.getBoundingClientRect();
  return [...frame.querySelectorAll(":not(.tabs *, .chips *, svg *)")].flatMap((element) => {
    const box = element.getBoundingClientRect();
    const isOut = box.width > 0 && (box.left < left - 1 || box.right > right + 1);
    return isOut ? [element.outerHTML.slice(0, 200)] : [];
  });
}

declare global {
  interface Window {
    axe: typeof axe;
  }
}
