import { byId } from "../common/dom";
import { moved } from "../shell/place";
import { redrawNow } from "../shell/redraw";
import { pageOfViews } from "../shell/views";

/** Holds 我的报名, and behind it 浏览记录. */
export const applicationsPage = pageOfViews("applicationsPage");

/** The shown view has been turned to another of its tabs. */
export function showAnotherList() {
  moved();
  redrawNow();
  byId("applicationsPageBody").scrollTop = 0;
  applicationsPage
    .shown()
    ?.read?.()
    .catch(() => {});
}
