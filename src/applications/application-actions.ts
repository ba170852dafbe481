/*
 * Carries out what a worker does in the lists: cancelling a sign-up, rating its publisher and
 * removing a favourite. Cancelling and rating run as writes tied to the task, return the changed
 * record and close their dialogs through one shared helper. Ratings and favourites are changed in
 * the local lists once the write has gone through, and those lists are then read again.
 */
import { api } from "../client/api";
import { isRefusal } from "../client/api-error";
import type { Action } from "../client/area";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { writeOrCheck } from "../client/unkeyed-writes";
import { markPlace } from "../shell/place";
import { notify } from "../shell/toast";
import { writeOn } from "../tasks/application-writes";
import { rememberOwnRating } from "../tasks/ratings";
import { favoriteMark, favorites } from "../tasks/task-marks";
import { closeApplicationsCancel, pendingCancel } from "./application-dialogs";
import { paidApplications } from "./past-applications";
import { closeApplicationRating, ratingToSend } from "./rating-dialog";

/** What a worker does in his lists: giving a task up, rating it, no longer keeping it. */
export const applicationActions: Action[] = [
  { control: '[data-applications-cancel="confirm"]', run: cancelApplication },
  { control: "#applicationsRatingSubmit", run: ratePublisher },
  { control: "[data-real-favorite-remove]", run: removeFavorite },
];

async function cancelApplication() {
  // Held in a constant because the shared variable is cleared when the dialog closes and may name
  // another sign-up by the time the answer comes.
  const application = pendingCancel;
  if (!application) return closeApplicationsCancel();
  const { id, taskId, revision: version } = application;
  // Closes the dialog only while it still asks about this very sign-up.
  const tidyUp = () => pendingCancel === application && closeApplicationsCancel();
  const cancelling = writeOn(taskId, async () => {
    await keyedWrite(
      { prefix: "cancel-application", scope: [id], version, name: "取消报名", tidyUp },
      (idempotencyKey, expectedRevision) =>
        api("POST /applications/:id/cancel", { id, body: { expectedRevision, idempotencyKey } }),
    );
    // The changed record is built here from the old one; the server's reply is not used for it.
    return { ...application, status: "cancelled" };
  });
  await closeOnAnswer(cancelling, closeApplicationsCancel);
  notify("报名已取消，名额已由后端释放");
}

async function ratePublisher() {
  const chosen = ratingToSend();
  if (!chosen) return;
  const { application, stars, tags } = chosen;
  const { id, taskId } = application;
  const rate = async () => {
    const body = { rating: stars, tags, content: "真实任务完成评价" };
    // This request carries no idempotency key, so the list has to tell whether a rating arrived.
    // It counts as done if the same sign-up shows the same number of stars; tags are not compared.
    const isRated = () => paidApplications.items.some((paid) => paid.id === id && paid.rating === stars);
    await writeOrCheck(api("POST /applications/:id/review", { id, body }), paidApplications, isRated);
    return { ...application, rating: stars };
  };
  try {
    // The local changes below need the returned record and are skipped if the write throws.
    const rated = await closeOnAnswer(writeOn(taskId, rate), closeApplicationRating);
    rememberOwnRating(rated, stars, tags);
    paidApplications.change((items) => items.map((item) => (item.id === rated.id ? rated : item)));
    notify("评价已提交到真实后端");
  } finally {
    // Runs after a failure too, when the list may no longer match the server. Nobody waits for it,
    // so the action ends without it.
    void refresh(paidApplications);
  }
}

/** After a refusal too nothing is left to ask. Without an answer the dialog stays for another try. */
async function closeOnAnswer<Result>(write: Promise<Result>, close: () => void) {
  // Marked before the wait begins: if the user has moved on by the time the answer comes, nothing
  // is closed.
  const isStillOpen = markPlace();
  const result = await write.catch((error) => {
    if (isRefusal(error) && isStillOpen()) close();
    throw error;
  });
  if (isStillOpen()) close();
  return result;
}

async function removeFavorite({ dataset }: HTMLElement) {
  const id = dataset.realFavoriteRemove ?? "";
  const mark = favoriteMark(id);
  // Without a key a lost answer leaves the outcome open. The mark settles it: if the task is no
  // longer marked, the removal counts as done.
  await writeOrCheck(api("DELETE /tasks/:id/favorite", { id }), mark, () => !mark.value);
  mark.set(false);
  // Takes the entry out at once, ahead of the new read that is started below.
  favorites.change((items) => items.filter(({ taskId }) => taskId !== id));
  notify("已取消收藏");
  void refresh(favorites);
}
