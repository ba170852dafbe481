import { api } from "../backend/api";
import { remote } from "../backend/remote";

/** What waits on the tasks that the user has published. Read it again after a review. */
export const ownTaskCounts = remote(
  async () => {
    const { items, applicationCounts } = await api("GET /publisher/tasks", { query: { limit: 1 } });
    const { doing, pending, member_rejected, appealed } = applicationCounts;
    return { hasTasks: items.length > 0, openCount: doing + pending + member_rejected + appealed };
  },
  { hasTasks: false, openCount: 0 },
);
