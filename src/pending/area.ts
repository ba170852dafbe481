import "./pending.css";
import type { Area } from "../client/area";
import { mayCountOthers } from "../publisher/basic-server";
import { publisherPage } from "../publisher/publisher-page";
import { ownTaskCounts } from "../tasks/own-task-counts";
import { openPendingCenter, startPendingCenter } from "./pending-center-screen";

/** 待处理: what waits for the user, as a worker and as a publisher. */
export const pending: Area = {
  start: startPendingCenter,
  async readNews() {
    if (ownTaskCounts.value.hasTasks && (publisherPage.shown() || (await mayCountOthers())))
      await ownTaskCounts.read();
  },
  host: { korvelOpenPendingCenter: openPendingCenter },
};
