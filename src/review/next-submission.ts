import { publisherPage } from "../publisher/publisher-page";
import { setOut } from "../shell/place";
import { showToast } from "../shell/toast";
import { openSubmission, queueOf, shownSubmission, submissionPages } from "./submission-page";
import { openTaskReviews } from "./task-reviews";

interface Reviewed {
  id: string;
  taskId: string;
}

const othersWaiting = (reviewed: Reviewed) => queueOf(reviewed).items.filter(({ id }) => id !== reviewed.id);

/** Before it is said that nothing waits any more, the server is asked. False when it could not be. */
export async function findNext(reviewed: Reviewed): Promise<boolean> {
  try {
    if (othersWaiting(reviewed).length === 0) await queueOf(reviewed).read();
    return true;
  } catch {
    return false;
  }
}

/** Opens the task's oldest other submission that waits, or else its list. */
export function openNext(reviewed: Reviewed) {
  const others = othersWaiting(reviewed);
  const nextId = others[0]?.id ?? "";
  if (nextId) openSubmission(nextId, others[0]);
  else
    openTaskReviews(reviewed.taskId, "pending", publisherPage[submissionPages.shown() ? "replace" : "open"]);
  return { advanced: nextId !== "", remaining: others.length, nextId };
}

/** Opens the previous or next waiting submission, loading more of the queue if needed. False when there is none. */
export async function turnPage(direction: string | undefined): Promise<boolean> {
  const shown = shownSubmission();
  if (shown?.status !== "pending") return false;
  const step = direction === "prev" ? -1 : 1;
  const queue = queueOf(shown);
  const position = () => queue.items.findIndex(({ id }) => id === shown.id);
  const isKnown = () => position() >= 0 && position() + step < queue.items.length;
  const isStillHere = setOut();
  if (!isKnown() && !queue.hasMore) await queue.read();
  while (!isKnown() && queue.hasMore) await queue.readMore();
  if (!isStillHere() || position() < 0) return false;
  const neighbour = queue.items[position() + step];
  if (neighbour) openSubmission(neighbour.id, neighbour);
  else showToast(step < 0 ? "已是第一条" : "已是最后一条");
  return neighbour !== undefined;
}
