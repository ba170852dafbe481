/*
 * Pairs the selectors of chat, report and refresh controls with the functions that serve them. The
 * table only routes: the work is done in the screens' own modules, and one row is guarded by a
 * look at the open task.
 */
import { isSignedUpOrPaid } from "../marketplace/applications";
import { addEvidence, reportChat } from "../marketplace/chat-report-screen";
import { openChatWithPublisher, openConversation, sendMedia, sendTyped } from "../marketplace/chat-screen";
import { openTask } from "../marketplace/detail-screen";
import { refreshServicePage } from "../mine/service-page";
import type { Action } from "./actions";

/** Conversations, and what is read anew from the server on demand. */
export const messageActions: Action[] = [
  {
    control: "[data-real-conversation]",
    // The fallback only satisfies the type: the selector matches no element without the attribute.
    run: ({ dataset }) => openConversation(dataset.realConversation ?? ""),
  },
  { control: "#contactTa", when: hasSignedUp, run: () => openChatWithPublisher(openTask()?.id ?? "") },
  { control: "#chatComposer", on: "submit", run: sendTyped },
  {
    control: "#chatImageUpload, #chatVideoUpload",
    on: "change",
    run: (picker) => sendMedia(picker as HTMLInputElement),
  },
  {
    control: "#chatReportUpload",
    on: "change",
    run: (picker) => addEvidence(picker as HTMLInputElement),
  },
  { control: "#chatReportForm", on: "submit", run: reportChat },
  { control: "[data-real-refresh]", run: refreshServicePage },
];

function hasSignedUp() {
  const task = openTask();
  // Without an open task the answer is false, and no sign-up is looked for.
  return task !== undefined && isSignedUpOrPaid(task.id);
}
