import { icon } from "../common/dom";
import { html } from "../common/markup";
import { pageOfViews, type View } from "./views";

/** The page for views that need none of their own: favourites, messages, settings and the like. */
export const servicePage = pageOfViews("kvlRealServicePage");

export function openService(view: View, { replaces = false } = {}) {
  servicePage[replaces ? "replace" : "open"]({ headButton: refreshButton, ...view });
}

const refreshButton = () =>
  html`<button type="button" data-real-refresh aria-label="刷新">${icon("refresh")}</button>`;
