import type { OwnTask } from "../../contract/tasks";
import { yuanText } from "../../rules/money";
import { copyOf } from "../common/copy-of";
import { byId } from "../common/dom";
import { tellHost } from "../host/host-hooks";
import { taskForHost } from "../publisher/host-records";
import { openMyTasks } from "../publisher/my-tasks";
import { publisherPage } from "../publisher/publisher-page";
import { readAfterWrite } from "../publisher/task-writes";
import { closeDialog } from "../shell/dialog";
import { closeLayer } from "../shell/layers";
import { notify } from "../shell/toast";
import { bodyOf, type PublishForm } from "./form";
import { dropForm, dropOwnCopy, isKept, keptForms, openedForm } from "./kept-forms";
import { submittedUnheard } from "./requests";

export const sending = new Map<PublishForm, number>();

/** How much of a form has been sent, while it is on its way */
export const sentShare = (form: PublishForm) => sending.get(form);

/** It is on its way, or its answer was lost. */
export const mayBeSent = (form: PublishForm) => form.isInDoubt || sending.has(form);

/** A submission whose reply was lost shows as done as soon as the server can be asked. */
export async function settleDoubt(form: PublishForm) {
  const task = sending.has(form) ? null : await submittedUnheard(form);
  if (task && !sending.has(form)) finishSubmission(form, task);
}

/** Also of forms that the publisher has left. Never fails. */
export async function settleSubmissions() {
  await Promise.allSettled((await keptForms()).map(settleDoubt));
}

export function finishSubmission(form: PublishForm, task: OwnTask) {
  if (!isKept(form)) return;
  const text = submittedText(form, task);
  putAway(form, dropForm);
  notify(text);
  tellOfSubmission(task);
}

/** After a lost answer, the form may have been changed before its publisher heard that it had gone out. */
function submittedText(form: PublishForm, { rewardBudgetCents, serviceFeeCents }: OwnTask): string {
  const isChanged = form.sentBody && form.sentBody !== JSON.stringify(bodyOf(form));
  return isChanged
    ? `之前填写的内容已提交审核，支付了¥${yuanText(rewardBudgetCents + serviceFeeCents)}；之后的修改没有提交，可在“待上架”列表查看`
    : "任务已提交平台审核，可在“待上架”列表查看";
}

export function finishSentElsewhere(form: PublishForm) {
  const wasOpen = openedForm() === form;
  putAway(form, dropOwnCopy);
  if (wasOpen) notify("该任务已在另一个页面提交，可在“待上架”列表查看");
}

/** A form that has been paid for must not stay where it could be changed. */
function putAway(form: PublishForm, drop: (form: PublishForm) => void) {
  const isOpen = openedForm() === form;
  drop(form);
  if (!isOpen) return;
  closeDialog("publisherStepLayer");
  for (const id of ["publisherNameLayer", "publisherRegionLayer"]) closeLayer(byId(id));
  publisherPage.close();
  openMyTasks("platform_review");
}

export function tellOfSubmission(task: OwnTask) {
  tellHost("korvel:task-platform-review-requested", copyOf(taskForHost(task)));
  void readAfterWrite();
}
