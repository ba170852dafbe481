import type { ServerApplication } from "../../contract/applications";
import { ownApplications, takeOver } from "./applications";
import { syncPublicTasks, syncTask } from "./tasks";

/** A worker's write on a task, which gives the sign-up as it is afterwards. */
export async function writeOn(taskId: string, write: () => Promise<ServerApplication>) {
  try {
    const application = await write();
    takeOver(application);
    return application;
  } finally {
    // After a refusal too: it mostly means that the task or the sign-up has moved on meanwhile.
    void Promise.allSettled([ownApplications.read(), syncTask(taskId), syncPublicTasks()]);
  }
}
