/*
 * Ties the chat's controls to what they run; the selectors must match the ids and data attributes
 * in the markup, such as `data-chat-resend` from `sendingState`.
 */
import type { Action } from "../client/area";
import { openTask } from "../detail/open-task";
import { reportChat } from "./chat-report-screen";
import { openTaskChat, sendTyped } from "./chat-screen";
import { outgoingByKey, sendOutgoing } from "./outgoing";

export const chatActions: Action[] = [
  { control: "#contactTa:not(.locked)", run: contactPublisher },
  { control: "#chatComposer", on: "submit", run: sendTyped },
  { control: "[data-chat-resend]", run: sendAgain },
  { control: "#chatReportForm", on: "submit", run: reportChat },
];

function contactPublisher() {
  const task = openTask();
  return task && openTaskChat(task.id, task.publisherId);
}

/**
 * A key that no longer belongs to an outgoing message does nothing.
 */
function sendAgain({ dataset }: HTMLElement) {
  const message = outgoingByKey(dataset.chatResend);
  return message && sendOutgoing(message);
}
