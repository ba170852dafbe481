import { byId, onInside, show } from "../common/dom";
import { redrawNow } from "./redraw";

const tabs = ["home", "hall", "discover", "mine"] as const;
export type Tab = (typeof tabs)[number];

let current: Tab = "home";

export const currentTab = () => current;

export function startTabs() {
  onInside(bar(), "click", "[data-page]", (button) => showTab(button.dataset.page as Tab));
}

export function showTab(tab: Tab) {
  current = tab;
  for (const button of bar().querySelectorAll<HTMLElement>("[data-page]")) {
    const isCurrent = button.dataset.page === tab;
    button.classList.toggle("on", isCurrent);
    button.toggleAttribute("aria-current", isCurrent);
  }
  for (const name of tabs) show(byId(name), name === tab);
  redrawNow();
}

const bar = () => document.querySelector(".bottom") as HTMLElement;
