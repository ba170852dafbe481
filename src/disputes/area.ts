import "./basic-server";
import "./disputes.css";
import type { Area } from "../client/area";
import { servicePage } from "../shell/service-page";
import { listedDisputes, openDisputeCenter, startDisputeList } from "./dispute-list";
import { disputeActions, forgetDispute, openDisputeView, startDisputeView } from "./dispute-view";

/** 申诉维权: the cases about an order, for both of its sides. */
export const disputes: Area = {
  start() {
    startDisputeList();
    startDisputeView();
  },
  actions: disputeActions,
  entries: {
    "rights-protection": openDisputeCenter,
    "order-dispute": ({ id }) => (id ? openDisputeView(id) : openDisputeCenter()),
  },
  // The other side writes, and the time left runs down, while the user is looking.
  async readNews() {
    const view = servicePage.shown();
    if (view?.kind.startsWith("rights-")) await view.read?.();
  },
  forget: forgetDispute,
  hostState: () => ({ orderDisputes: listedDisputes() }),
};
