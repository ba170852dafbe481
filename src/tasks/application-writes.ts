import type { ServerApplication } from "../../contract/applications";
import { api, isRefusal } from "../backend/api";
import { ownApplications, takeOver } from "./applications";
import { syncPublicTasks, syncTask } from "./tasks";

/**
 * A worker's write on a task. One that got no answer may have arrived all the same: when `findOut` then gives the
 * sign-up, the write is done.
 */
export async function writeOn(
  taskId: string,
  write: () => Promise<ServerApplication>,
  findOut: () => Promise<ServerApplication | undefined>,
): Promise<ServerApplication> {
  try {
    const application = await write().catch(async (error) => {
      const arrived = !isRefusal(error) && (await findOut().catch(() => undefined));
      if (!arrived) throw error;
      return arrived;
    });
    takeOver(application);
    return application;
  } finally {
    // After a refusal too: it mostly means that the task or the sign-up has moved on meanwhile.
    void Promise.allSettled([ownApplications.read(), syncTask(taskId), syncPublicTasks()]);
  }
}

/** The same for a sign-up that exists, and that shows by itself whether the write has arrived. */
export function changeApplication(
  { id, taskId }: ServerApplication,
  write: () => Promise<ServerApplication>,
  hasArrived: (application: ServerApplication) => boolean,
) {
  return writeOn(taskId, write, async () => {
    const { application } = await api("GET /applications/:id", { id });
    return hasArrived(application) ? application : undefined;
  });
}
