import type { Action } from "../backend/actions";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { platform, syncPlatformState } from "../backend/platform";
import { session } from "../backend/session";
import { closeDetail, openTask } from "../detail/detail-screen";
import { closeTaskBlockConfirm, closeTaskInfoPage, closeTaskMenu, isReportOpen } from "../detail/task-menu";
import { reportToSend } from "../detail/task-report";
import { notify, showToast } from "../shell/toast";
import { showAuth } from "../sign-in/sign-in-gate";
import { syncApplications } from "../tasks/applications";
import { rememberOwnRating } from "../tasks/ratings";
import { syncPublicTasks } from "../tasks/tasks";
import { closeApplicationsCancel, pendingCancel } from "./application-dialogs";
import { closeApplicationRating, ratingToSend } from "./rating-dialog";

/** What a worker does around a task: giving it up, rating it, keeping, hiding or reporting it. */
export const applicationActions: Action[] = [
  { control: '[data-applications-cancel="confirm"]', run: cancelApplication },
  { control: "#applicationsRatingSubmit", run: ratePublisher },
  { control: '[data-menu-action="favorite-task"]', run: toggleFavorite },
  { control: "#taskBlockOk", run: blockTask },
  { control: "#taskInfoAction", when: isReportOpen, run: reportTask },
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

async function toggleFavorite() {
  closeTaskMenu();
  const task = openTask();
  if (!task) return notify("未找到真实任务");
  const isKept = platform.favorites.some(({ taskId }) => taskId === task.id);
  await api(isKept ? "DELETE /tasks/:id/favorite" : "PUT /tasks/:id/favorite", { id: task.id });
  await syncPlatformState(["favorites"]);
  notify(isKept ? "已取消收藏" : __DEMONSTRATION__ ? "任务已收藏" : "任务已收藏到真实账号");
}

const LEAVE_AFTER_MS = 700;

async function blockTask() {
  if (!session()) return showAuth("请先登录后再屏蔽任务");
  const task = openTask();
  if (!task) return notify("未找到可屏蔽的真实任务");
  await api("PUT /tasks/:id/block", { id: task.id });
  await syncPlatformState(["taskBlocks"]);
  closeTaskBlockConfirm();
  showToast(`已屏蔽“${task.title}”`);
  setTimeout(() => openTask()?.id === task.id && closeDetail(), LEAVE_AFTER_MS);
}

async function reportTask() {
  const task = openTask();
  const report = reportToSend();
  if (!task || !report) return notify("请选择举报原因，填写说明并上传证据");
  await keyedWrite({ prefix: "report", scope: [task.id, report] }, (idempotencyKey) =>
    api("POST /reports", { body: { targetType: "task", targetId: task.id, ...report, idempotencyKey } }),
  );
  await syncPlatformState(["reports"]);
  closeTaskInfoPage();
  notify("举报已提交到平台真实工单");
}
