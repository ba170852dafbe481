import type { Action } from "../backend/actions";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { refresh } from "../backend/remote";
import { notify } from "../shell/toast";
import { syncApplications } from "../tasks/applications";
import { rememberOwnRating } from "../tasks/ratings";
import { favorites } from "../tasks/task-marks";
import { syncPublicTasks } from "../tasks/tasks";
import { closeApplicationsCancel, pendingCancel } from "./application-dialogs";
import { closeApplicationRating, ratingToSend } from "./rating-dialog";

/** What a worker does in his lists: giving a task up, rating it, no longer keeping it. */
export const applicationActions: Action[] = [
  { control: '[data-applications-cancel="confirm"]', run: cancelApplication },
  { control: "#applicationsRatingSubmit", run: ratePublisher },
  { control: "[data-real-favorite-remove]", run: removeFavorite },
];

async function cancelApplication() {
  const application = pendingCancel();
  if (!application) return closeApplicationsCancel();
  const { id, revision } = application;
  try {
    await keyedWrite(
      { prefix: "cancel-application", scope: [id], version: revision },
      (idempotencyKey, expectedRevision) =>
        api("POST /applications/:id/cancel", { id, body: { expectedRevision, idempotencyKey } }),
    );
    closeApplicationsCancel();
  } finally {
    // After a refusal too: the sign-up has mostly moved on meanwhile.
    await Promise.allSettled([syncPublicTasks(), syncApplications()]);
  }
  notify(__DEMONSTRATION__ ? "报名已取消，名额已退回" : "报名已取消，名额已由后端释放");
}

async function ratePublisher() {
  const rating = ratingToSend();
  if (!rating) return;
  const { application, stars, tags } = rating;
  await api("POST /applications/:id/review", {
    id: application.id,
    body: { rating: stars, tags, content: "真实任务完成评价" },
  });
  rememberOwnRating(application, stars, tags);
  closeApplicationRating();
  await syncApplications();
  notify(__DEMONSTRATION__ ? "评价成功" : "评价已提交到真实后端");
}

async function removeFavorite({ dataset }: HTMLElement) {
  await api("DELETE /tasks/:id/favorite", { id: dataset.realFavoriteRemove ?? "" });
  await refresh(favorites);
  notify("已取消收藏");
}
