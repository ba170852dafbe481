import { api, type ReplyOf } from "../client/api";
import { remote } from "../client/remote";

type Listed = ReplyOf<"GET /publisher/tasks">;

/** What waits on the tasks that the user has published. Read it again after a review. */
export const ownTaskCounts = remote<ReturnType<typeof countsIn>>(
  async () => countsIn(await api("GET /publisher/tasks", { query: { limit: 1 } })),
  { hasTasks: false, openCount: 0, listed: null },
);

/** Every page of own tasks has the counts over all of them. */
export function countsIn({ taskCounts, applicationCounts }: Listed): {
  hasTasks: boolean;
  openCount: number;
  listed: Pick<Listed, "taskCounts" | "applicationCounts"> | null;
} {
  const { doing, pending, member_rejected, appealed } = applicationCounts;
  return {
    hasTasks: Object.values(taskCounts).some(Boolean),
    openCount: doing + pending + member_rejected + appealed,
    listed: { taskCounts, applicationCounts },
  };
}
