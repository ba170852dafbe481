import type { OwnTask } from "../../contract/tasks";
import { allows } from "../../rules/task-states";
import type { Action } from "../client/area";
import { byId, onInside } from "../common/dom";
import { statusMessage } from "../common/problem";
import { openMyTasks } from "../publisher/my-tasks";
import { taskOf } from "../publisher/own-tasks";
import { deleteRecord } from "../publisher/task-actions";
import { topLayer } from "../shell/layers";
import { notify } from "../shell/toast";
import { formOfTask } from "./form";
import { openForm } from "./form-screen";
import { keep, keptForms, keptOr, openedForm, restoredForms } from "./kept-forms";
import { beginFromNewer } from "./newer-versions";
import { saveDraft } from "./requests";
import { mayBeSent } from "./sent-forms";
import { openTypePage } from "./type-page";

/* Besides the type page, a form opens from a task of one's own, and by itself after a reload. */

export function startCorrecting() {
  onInside(byId("publisherPage"), "click", '[data-task-action="edit"]', async (control) => {
    const task = taskOf(control);
    if (!task) return;
    if (!allows(task, "edit")) return notify(whyNotEditable(task));
    const form = await keptOr(formOfTask(task, "edit"));
    beginFromNewer(form, task);
    openForm(form);
  });
}

function whyNotEditable({ status }: OwnTask) {
  return status === "platform_review"
    ? "修改内容正在平台审核，请等待审核结果"
    : "按平台规则，仅草稿或平台驳回的任务可以修改；展示中或已暂停任务可下架后使用“重新发布”生成新草稿";
}

export const copyAction: Action = {
  control: '[data-task-action="republish"], [data-workspace-tool="clone"]',
  async run(control) {
    const task = taskOf(control);
    if (!task) return notify("未找到真实任务");
    const form = await keptOr(formOfTask(task, "clone"));
    openForm(form);
    // It may hold the price of weeks ago.
    if (form.isChanged && !mayBeSent(form)) notify("已恢复上次未提交的填写内容，请核对单价、名额和步骤");
    // The form does not wait for its draft; if there is none by the submission, that makes it.
    if (!form.taskId && !form.isChanged) saveDraft(form).catch((error) => notify(statusMessage(error)));
  },
};

/** The form of a copy opens from its record only. */
export const deleteAction: Action = {
  control: '[data-task-action="delete-record"]',
  async run(control) {
    const task = taskOf(control);
    if (!task) return;
    const hasCopy = (await keptForms()).some((form) => form.isChanged && form.sourceTaskId === task.id);
    await deleteRecord(task, hasCopy ? "，尚未提交的“重新发布”内容也会一并丢失" : undefined);
  },
};

let hasResumed = false;

/** Once for each user: a phone drops the page while its owner pays or looks for a picture. */
export async function resumeForm() {
  if (hasResumed) return;
  hasResumed = true;
  const forms = await restoredForms();
  // On a slow device he may have opened one himself by now.
  for (const form of forms.filter((form) => form.isOpen && form !== openedForm())) {
    if (topLayer()) {
      keep(form, { isOpen: false });
      continue;
    }
    if (form.mode === "create") openTypePage();
    else openMyTasks(form.mode === "edit" ? "rejected" : "ended");
    openForm(form);
  }
}

export function forgetResuming() {
  hasResumed = false;
}
