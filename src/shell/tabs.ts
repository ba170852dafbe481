/*
 * Switches between the four main pages and remembers the current one. A press in the bottom bar
 * and a direct call both go through `showTab`, which marks the button, shows one page, draws it
 * and then tells the listeners.
 */
import { byId, onInside, show } from "../common/dom";
import { moved } from "./place";
import { redrawNow } from "./redraw";

const tabs = ["home", "hall", "discover", "mine"] as const;
export type Tab = (typeof tabs)[number];

export const isTab = (name: unknown): name is Tab => tabs.some((tab) => tab === name);

let current: Tab = "home";

export const currentTab = () => current;

export function startTabs() {
  onInside(bar(), "click", "[data-page]", (button) => showTab(button.dataset.page as Tab));
}

const listeners: ((tab: Tab) => unknown)[] = [];

/** A tab shows at once what is known; here its area reads what has changed since. */
export function whenTabOpens(listener: (tab: Tab) => unknown) {
  listeners.push(listener);
}

export function showTab(tab: Tab) {
  current = tab;
  moved();
  for (const button of bar().querySelectorAll<HTMLElement>("[data-page]")) {
    const isCurrent = button.dataset.page === tab;
    button.classList.toggle("on", isCurrent);
    button.setAttribute("aria-current", String(isCurrent));
  }
  for (const name of tabs) show(byId(name), name === tab);
  // Hidden screens are skipped in a redraw, so the page must be shown first. Drawing at once, not
  // in a microtask, puts it before the listeners.
  redrawNow();
  for (const listener of listeners) listener(tab);
}

const bar = () => document.querySelector(".bottom") as HTMLElement;
