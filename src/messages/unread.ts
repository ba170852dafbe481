import { unreadInConversations } from "../chat/conversations";
import { byId } from "../common/dom";
import { draw } from "../common/draw";
import { setCount, unreadBadge } from "../shell/badge";
import { drawsItself } from "../shell/redraw";
import { unreadNotifications } from "./notifications";
import { officialMessages } from "./official-messages";

/** Three kinds of messages are counted apart. Nothing is counted twice, so the badges show their sum. */
export const unreadTotal = () =>
  unreadNotifications.value + officialMessages.value.unreadCount + unreadInConversations();

/** On the tab 我的, and on the entry that it leads to. */
export function startUnreadBadges() {
  drawsItself(document.body, () => {
    const total = unreadTotal();
    setCount("mineTabUnread", total);
    byId("mineTabNews").textContent = total > 0 ? `${total}条未读消息` : "";
    draw(byId("mineUnread"), unreadBadge(total, Number.POSITIVE_INFINITY));
  });
}
