/*
 * Wires one task's management center into the app: submit controls run through the actions table,
 * other presses and field edits through listeners on the publisher page, and hosts get functions
 * for export and reward settlement. A control is tied to its task by withTask, which takes the
 * task the control belongs to or else the one on view. No task is stored here, so each press works
 * with what the page shows at that moment. The back button's mark is derived from the kind of the
 * shown view.
 */
import "./workspace.css";
import type { OwnTask } from "../../contract/tasks";
import type { Area } from "../client/area";
import { byId, onInside } from "../common/dom";
import { openTaskPreview } from "../detail/detail-screen";
import { ownTask, taskOf } from "../publisher/own-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { groupNamed } from "../publisher/submissions";
import { openTaskDialog } from "../publisher/task-dialogs";
import { askToApproveTask } from "../review/batch-dialogs";
import { shownSubmission } from "../review/submission-page";
import { openTaskReviews } from "../review/task-reviews";
import { confirmShown } from "../shell/dialog";
import { drawsItself } from "../shell/redraw";
import { notify } from "../shell/toast";
import { downloadAgain, exportRange, followExportFields, openExport } from "./export-page";
import { createExport, downloadExport } from "./exports";
import { delistRules, openWorkspace } from "./home";
import { buildWorkbook, buildXmlTable } from "./own-workbook";
import { privacyNotice } from "./privacy-notice";
import { openRecommendation, saveRecommendation } from "./recommendation";
import { rewardSettlement } from "./reward-settlement";
import { followTimes, openReplies, openTimes, removeReply, saveReplies, saveTimes } from "./settings";

/** One task's management center and its tools. */
export const workspace: Area = {
  start: startWorkspace,
  actions: [
    { control: '[data-workspace-tool="bulkApproveTask"]', run: withTask(({ id }) => askToApproveTask(id)) },
    { control: '[data-tool-submit="reply"]', run: saveReplies },
    { control: '[data-tool-submit="time"]', run: saveTimes },
    { control: '[data-tool-submit="recommend"]', run: withTask(saveRecommendation) },
    { control: '[data-publisher-dialog="recommend-confirm"]', run: confirmShown },
    { control: '[data-tool-submit="export-approved"]', run: exportRange },
    { control: "[data-export-history-id]", run: ({ dataset }) => downloadAgain(dataset.exportHistoryId) },
  ],
  // Reads only while the management center itself is on view; over its tools the result is false
  // and nothing is fetched.
  readNews: async () => shownKind() === "workspace" && publisherPage.shown()?.read?.(),
  host: {
    // An open submission decides before the shown view; with neither, hosts get an empty text and
    // not undefined.
    korvelGetPublisherWorkspaceTaskId: () => shownSubmission()?.taskId ?? shownTask()?.id ?? "",
    // Resolves only after the download. If that fails, the promise rejects although the export
    // already exists on the server.
    async korvelCreateApprovedExport(wish: Parameters<typeof createExport>[0]) {
      const reply = await createExport(wish);
      await downloadExport(reply.export);
      return reply;
    },
    korvelDownloadApprovedExport: downloadExport,
    korvelBuildApprovedExport: buildXmlTable,
    korvelBuildApprovedXlsx: buildWorkbook,
    KVLRewardSettlement: rewardSettlement,
  },
};

const shownKind = () => publisherPage.shown()?.kind ?? "";
const shownTask = () => ownTask(publisherPage.shown()?.id);

/**
 * Turns a handler that needs a task into one that takes a control. The lookup happens at the
 * press, not at binding, and the handler is not called without a task; the user gets a message in
 * its place.
 */
function withTask(handle: (task: OwnTask, data: DOMStringMap) => unknown) {
  return (control: HTMLElement) => {
    const task = taskOf(control) ?? shownTask();
    return task ? handle(task, control.dataset) : notify("未找到当前真实任务");
  };
}

const TIME_FIELDS =
  'input[id^="publisherTime"], [name="publisherTimeMode"], input[id^="publisherExpiryPause"]';

function startWorkspace() {
  const page = byId("publisherPage");
  const pressed = (selector: string, handle: Parameters<typeof withTask>[0]) =>
    onInside(page, "click", selector, withTask(handle));

  // One selector serves two ways: with a workspaceTarget the press goes straight to that group of
  // submissions, without one to the management center.
  pressed('[data-task-action="workspace"]', ({ id }, { workspaceTarget }) =>
    workspaceTarget ? openTaskReviews(id, groupNamed(workspaceTarget)) : openWorkspace(id),
  );
  pressed("[data-workspace-view][data-task-id]", ({ id }, { workspaceView }) =>
    openTaskReviews(id, groupNamed(workspaceView)),
  );
  pressed('[data-task-action="task-detail"], [data-workspace-link="查看任务"]', (task) =>
    openTaskPreview(task),
  );
  pressed("[data-delist-rules]", (task) => openTaskDialog(task, "下架退款规则", delistRules));
  pressed('[data-workspace-tool="replies"]', ({ id }) => openReplies(id));
  pressed('[data-workspace-tool="time"]', ({ id }) => openTimes(id));
  pressed('[data-workspace-tool="recommend"]', ({ id }) => openRecommendation(id));
  pressed('[data-workspace-tool="export"], [data-workspace-link="导出数据"]', openExport);
  pressed("[data-reply-remove]", (_task, { replyRemove }) => removeReply(Number(replyRemove)));
  pressed("[data-approved-export-privacy]", () => publisherPage.open(privacyNotice));
  // Browsers may send both events for one edit, so the two followers must bear being called twice
  // with the same values.
  for (const type of ["input", "change"] as const) {
    onInside(page, type, 'input[id^="publisherApprovedExport"]', followExportFields);
    onInside(page, type, TIME_FIELDS, followTimes);
  }
  drawsItself(page, markWayBack);
}

/**
 * Anchored at the start only, so a kind that merely begins with one of these words counts as well.
 */
const inside = /^(task-reviews|submission|member-chat|replies|time|recommend|export)/;

/** Hosts find the way out of these views by a mark on the page's back button. */
function markWayBack() {
  const { dataset } = byId("publisherPageBack");
  // "workspace" leads back to "tasks", "export" to "workspace"; any other kind gives false. The
  // mark is then deleted, because a dataset would store false as the text "false".
  const target = shownKind() === "workspace" ? "tasks" : inside.test(shownKind()) && "workspace";
  if (target) dataset.workspaceBack = target;
  else delete dataset.workspaceBack;
}
