import { expect, type Locator, type Page } from "@playwright/test";
import axe from "axe-core";
import { findCovered } from "./covered";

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

/** One fault must not hide those of the screens that follow. */
const softly = expect.configure({ soft: true });

/** What the page shows now lies open, has no barrier, and fits a small phone, also with its text twice as large. */
export async function expectUsable(page: Page, screen: string) {
  await expectUncovered(page, screen);
  if (await page.evaluate(() => !window.axe)) await page.evaluate(axe.source);
  // Looked for again while there are some: text that fades in or out is too pale for a moment.
  await softly.poll(() => page.evaluate(findBarriers), `barriers on ${screen}`).toEqual([]);
  await page.setViewportSize({ width: 360, height: 640 });
  await expectUncovered(page, `${screen} on a small phone`);
  softly(await page.evaluate(findMissingIcons), `icons that are not there: ${screen}`).toEqual([]);
  softly(await page.evaluate(findZoomingFields), `fields that a phone zooms in on: ${screen}`).toEqual([]);
  softly(await page.evaluate(findLowControls), `too low for a finger: ${screen}`).toEqual([]);
  softly(await page.evaluate(findOverflow), `wider than a small phone: ${screen}`).toEqual([]);
  await softly.poll(() => page.evaluate(findCutLargeText), `cut at twice the size: ${screen}`).toEqual([]);
  await page.setViewportSize({ width: 390, height: 844 });
}

/** Looks once: a message that nobody could see would pass as soon as it has gone. */
export async function expectUncovered(page: Page, screen: string) {
  softly(await page.evaluate(findCovered), `covered on ${screen}`).toEqual([]);
}

/** Presses the control and looks under the finger at once: a real second tap may come late on a busy machine. */
export async function expectSecondTapCaught(control: Locator) {
  const second = await control.page().evaluateHandle(() => ({
    hit: new Promise<string | undefined>((resolve) => {
      const look = ({ clientX, clientY }: MouseEvent) =>
        setTimeout(() => resolve(document.elementFromPoint(clientX, clientY)?.className));
      addEventListener("click", look, { capture: true, once: true });
    }),
  }));
  await control.click();
  expect(await second.evaluate(({ hit }) => hit)).toBe("second-tap");
}

/** A name that `icons.svg` does not have draws nothing. */
function findMissingIcons(): string[] {
  const names = [...document.querySelectorAll("use")].map((use) => use.getAttribute("href") ?? "");
  return names.filter((name) => !document.querySelector(name));
}

/** An iPhone enlarges the page when a field with less than 16 px gets the focus, and leaves it so. */
function findZoomingFields(): string[] {
  return [...document.querySelectorAll("input:not([type=checkbox], [type=radio]), select, textarea")]
    .filter((field) => field.checkVisibility() && Number.parseFloat(getComputedStyle(field).fontSize) < 16)
    .map((field) => field.outerHTML.slice(0, 200));
}

/** The dots under the posters may be low: a swipe turns these too. */
function findLowControls(): string[] {
  const controls = ":is(button, a, input, select, [role=button]):not(:disabled, .dots *, [inert] *)";
  return [...document.querySelectorAll(controls)]
    .filter((control) => control.checkVisibility({ opacityProperty: true, visibilityProperty: true }))
    .filter((control) => {
      const { height } = (control.closest("label") ?? control).getBoundingClientRect();
      return height > 0 && height < 31;
    })
    .map((control) => control.outerHTML.slice(0, 200));
}

async function findBarriers(): Promise<string[]> {
  const { violations } = await window.axe.run({ resultTypes: ["violations"], preload: false });
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}

/** What stands out of the frame, except in the strips that are there to be pushed sideways. */
function findOverflow(): string[] {
  const frame = (document.querySelector("#kvlAdminPage:not(.hidden)") ??
    document.querySelector(".app")) as HTMLElement;
  const { left, right } = frame.getBoundingClientRect();
  return [
    ...frame.querySelectorAll(
      ":not(.tabs *, .chips *, [role=group][tabindex] *, [aria-hidden=true], [aria-hidden=true] *, svg *)",
    ),
  ].flatMap((element) => {
    const box = element.getBoundingClientRect();
    const isOut = box.width > 0 && (box.left < left - 1 || box.right > right + 1);
    return isOut ? [element.outerHTML.slice(0, 200)] : [];
  });
}

/**
 * Doubles all text as a phone's setting does, and names what then leaves its box or the frame. An ellipsis may
 * shorten a line, and what scrolls is not cut.
 */
function findCutLargeText(): string[] {
  const frame = (document.querySelector("#kvlAdminPage:not(.hidden)") ??
    document.querySelector(".app")) as HTMLElement;
  const all = [
    ...frame.querySelectorAll<HTMLElement>(":not([inert], [inert] *, [aria-hidden=true] *, svg, svg *)"),
  ];
  // Rows out of sight are laid out when they come into it.
  const isSeen = { opacityProperty: true, contentVisibilityAuto: true };
  const shown = all.filter((element) => element.checkVisibility(isSeen));
  const sizes = shown.map((element) => Number.parseFloat(getComputedStyle(element).fontSize));
  const styles = shown.map((element) => element.getAttribute("style"));
  for (const [position, element] of shown.entries())
    element.style.fontSize = `${2 * (sizes[position] ?? 0)}px`;

  function isCut(text: Node, size: number) {
    const range = document.createRange();
    range.selectNode(text);
    const { left, right, top, bottom, width } = range.getBoundingClientRect();
    // A line's box is higher than its letters.
    const slack = size * 0.3;
    let [across, down] = [width > 0, width > 0];
    for (let box = text.parentElement; box && frame.contains(box); box = box.parentElement) {
      const style = getComputedStyle(box);
      if (style.display === "inline" || style.display === "contents") continue;
      if (
        style.textOverflow === "ellipsis" ||
        (style.overflowX === "auto" && box.matches(".tabs, .chips, [role=group]"))
      )
        across = false;
      if (style.webkitLineClamp !== "none" || style.overflowY === "auto") down = false;
      const edge = box.getBoundingClientRect();
      if (across && (left < edge.left - 2 || right > edge.right + 2)) return true;
      if (down && (top + slack < edge.top || bottom - slack > edge.bottom)) return true;
      // A badge stands out of what it marks.
      if (style.position === "absolute") break;
    }
    return false;
  }

  // The dot between two facts is cut off where a line wraps.
  const cut = shown.flatMap((element, position) =>
    [...element.childNodes]
      .filter((node) => node instanceof Text && /[^\s·]/.test(node.data))
      .filter((node) => isCut(node as Text, 2 * (sizes[position] ?? 0)))
      .map(({ textContent }) => `${element.parentElement?.className} > ${element.className}: ${textContent}`),
  );
  for (const [position, element] of shown.entries()) element.style.cssText = styles[position] ?? "";
  return cut;
}

declare global {
  interface Window {
    axe: typeof axe;
  }
}
