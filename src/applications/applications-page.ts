import { byId } from "../common/dom";
import { redrawNow } from "../shell/redraw";
import { pageOfViews, readOrTell } from "../shell/views";

/** Holds 我的报名, and behind it 浏览记录. */
export const applicationsPage = pageOfViews("applicationsPage");

/** The shown view has been turned to another of its tabs. */
export function showAnotherList() {
  redrawNow();
  byId("applicationsPageBody").scrollTop = 0;
  void readOrTell(applicationsPage.shown());
}
