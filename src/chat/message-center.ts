/*
 * Opens the service page with the task conversations; its read refreshes the unread counts, and
 * each draw builds the list anew.
 */
import { html } from "../common/markup";
import { openService } from "../shell/service-page";
import { conversationList } from "./conversations";
import { syncUnreadCounts } from "./unread-counts";

export function openMessageCenter() {
  openService({
    kind: "notifications",
    title: "消息中心",
    read: syncUnreadCounts,
    draw: () => html`<section class="kvl-real-card kvl-task-conversation-card">
  <h2>任务会话</h2>
  ${conversationList()}
</section>`,
  });
}
