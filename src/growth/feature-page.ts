import { byId } from "../common/dom";
import { redrawNow } from "../shell/redraw";
import { pageOfViews, type View } from "../shell/views";

export type PageKey = "newbie" | "reward" | "invite" | "daily";

/** Shows one of the four pages, each with a main view and, one step from it, its subpages. */
export const featurePage = pageOfViews("featurePage");

export const shownPageKey = () => byId("featurePage").dataset.action;

/** Begins anew with a view: back from it closes the page. */
export function beginWith(key: PageKey, view: View) {
  featurePage.close();
  byId("featurePage").dataset.action = key;
  featurePage.open(view);
}

/** One subpage takes the place of another, so back leads to the main view, or out if the user came straight in. */
export function openSubpage(view: View) {
  if (featurePage.shown()?.kind === shownPageKey()) featurePage.open(view);
  else featurePage.replace(view);
}

/** For when the same view shows another list. */
export function redrawFromTop() {
  redrawNow();
  byId("featurePageBody").scrollTop = 0;
}
