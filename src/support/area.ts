/*
 * Connects the support pages to the app: form submissions, named entries, the reading of news,
 * clearing at sign-out and an upload function for the host. The first import is there for its
 * effect alone, as loading it registers the corrections to support replies.
 */
import "./basic-server";
import "./support.css";
import type { Area } from "../client/area";
import { uploadForHost } from "../host/picture-upload";
import { forgetPictures } from "./message-forms";
import { createTicket, openFeedback, sendFeedback } from "./new-ticket";
import { openTicketList, readTicketNews, startTicketList } from "./ticket-list";
import { openTicket, startTicketView, ticketActions } from "./ticket-view";

/** 在线客服 and 意见反馈: the way to a human. */
export const support: Area = {
  // Both attach listeners to the service page, and the second also begins the repeated reading of
  // an open ticket.
  start() {
    startTicketList();
    startTicketView();
  },
  actions: [
    { control: "[data-phase6-support-create]", on: "submit", run: createTicket },
    { control: "[data-phase6-feedback-create]", on: "submit", run: sendFeedback },
    ...ticketActions,
  ],
  entries: {
    support: openTicketList,
    feedback: openFeedback,
    "support-ticket": ({ id }) => (id ? openTicket(id) : openTicketList()),
  },
  readNews: readTicketNews,
  forget: forgetPictures,
  host: {
    korvelUploadSupportAttachment: (source: Blob | string) =>
      uploadForHost(source, "support_attachment", "support-attachment.jpg"),
  },
};
