import { liveMembership } from "../backend/account";
import { platform } from "../backend/platform";
import { unreadInConversations, unreadTotal } from "../chat/unread-counts";

/** The platform state as host pages know it, in names and shape. It is a copy: a host may change it without harm. */
export function platformForHost() {
  const {
    announcements,
    rules,
    violationNotices,
    officialMessages,
    unreadNotifications,
    homeConfig,
    commerce,
    ...same
  } = platform;
  const { membership, inventory = [], ...others } = commerce ?? { orders: [] };
  const snapshot = {
    ...same,
    homeConfig: homeConfig && { config: homeConfig },
    content: { announcement: announcements, rule: rules, violation_notice: violationNotices },
    commerce: {
      ...others,
      membership: membership ? { ...membership, active: liveMembership() !== undefined } : null,
      // {"refresh":3,"top":12}
      inventory: Object.fromEntries(inventory.map(({ type, quantity }) => [type, quantity])),
    },
    officialMessages: officialMessages.items,
    conversationUnreadCount: unreadInConversations(),
    officialUnreadCount: officialMessages.unreadCount,
    notificationUnreadCount: unreadNotifications,
    messageUnreadCount: unreadTotal(),
  };
  return JSON.parse(JSON.stringify(snapshot));
}
