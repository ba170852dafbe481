import type { Area } from "../backend/area";
import { html } from "../common/markup";
import { forgetOwnTasks } from "./own-tasks";
import { startPublisherDialog } from "./publisher-dialog";
import { publisherPage } from "./publisher-page";

/** The publisher's center: all his tasks, and what he does to them. */
export const publisher: Area = {
  start() {
    publisherPage.start();
    startPublisherDialog();
  },
  entries: {
    "publish-center": () => publisherPage.open({ kind: "tasks", title: "管理悬赏", draw: () => html`` }),
  },
  forget: forgetOwnTasks,
};
