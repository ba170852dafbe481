/*
 * Registers the "notifications" screen, which the messages entry of the Mine tab opens; it reads
 * and draws the task conversations and nothing else.
 */
import { syncPlatformState } from "../backend/platform";
import { html } from "../common/markup";
import { conversationList } from "../marketplace/conversations";
import { addServiceScreen } from "./service-page";

export function startMessageCenter() {
  addServiceScreen("notifications", {
    title: "消息中心",
    read: () => syncPlatformState(["conversations"]),
    draw: () => html`<section class="kvl-real-card kvl-task-conversation-card">
  <h2>任务会话</h2>
  ${conversationList()}
</section>`,
  });
}
