/*
 * Ties the controls of conversations to what they do: each entry names a selector and a function,
 * and where needed the event or a condition. The handlers take what they need from the control or
 * from the open task.
 */
import type { Action } from "../backend/actions";
import { openTask } from "../detail/detail-screen";
import { isSignedUpOrPaid } from "../tasks/applications";
import { reportChat } from "./chat-report-screen";
import { openChatWithPublisher, openConversation, sendMedia, sendTyped } from "./chat-screen";

/** Conversations, and what is read anew from the server on demand. */
export const messageActions: Action[] = [
  {
    control: "[data-real-conversation]",
    run: ({ dataset }) => openConversation(dataset.realConversation ?? ""),
  },
  { control: "#contactTa", when: hasSignedUp, run: () => openChatWithPublisher(openTask()?.id ?? "") },
  { control: "#chatComposer", on: "submit", run: sendTyped },
  {
    control: "#chatImageUpload, #chatVideoUpload",
    on: "change",
    run: (picker) => sendMedia(picker as HTMLInputElement),
  },
  { control: "#chatReportForm", on: "submit", run: reportChat },
];

/**
 * Asks for the open task at each call, so the answer follows the screen. With no task open it is
 * false.
 */
function hasSignedUp() {
  const task = openTask();
  return task !== undefined && isSignedUpOrPaid(task.id);
}
