import { dropDraft, keepDraft, readDrafts } from "../client/drafts";
import { topLayer } from "../shell/layers";
import { currentTab, isTab, showTab } from "../shell/tabs";
import { openApplications } from "../tasks/applications";

/** Workers leave the app to do a task, and phones drop it meanwhile: it opens again on that task. */
const NAME = "open-task";

export const keepPlace = (taskId: string) => void keepDraft(NAME, { taskId, tab: currentTab() });
export const dropPlace = () => void dropDraft(NAME);

/** Only to a sign-up that still runs, and only while the user has gone nowhere else. */
export async function returnToPlace(showTask: (taskId: string) => void) {
  const [kept] = await readDrafts(NAME);
  const { taskId, tab }: { taskId?: unknown; tab?: unknown } = Object(kept);
  const application = openApplications().find((open) => open.taskId === taskId);
  if (topLayer()) return;
  if (!application || !isTab(tab) || currentTab() !== "home") return dropPlace();
  showTab(tab);
  showTask(application.taskId);
}
