import type { TaskBody } from "../../contract/publishing";
import type { OwnTask } from "../../contract/tasks";
import { allows } from "../../rules/task-states";
import { api, type Sent } from "../client/api";
import { isRefusal } from "../client/api-error";
import { requestKey, storedReply } from "../client/keyed-writes";
import type { OnProgress } from "../client/progress";
import { dropOwnTask, ownTask, readOwnTask, takeOwnTask } from "../publisher/own-tasks";
import { isDecided, isServersFailure, presentKey } from "./draft-keys";
import { bodyOf, formOfTask, newDraftKey, type PublishForm } from "./form";
import { isHeld, sentAddress } from "./held-pictures";
import { isKept, keep } from "./kept-forms";
import { beginFromNewer } from "./newer-versions";

/* A form has one draft on the server, however often it is sent and whichever reply is lost. */

const running = new WeakMap<PublishForm, Promise<unknown>>();

/** The draft of a copy may still be on its way when the form is submitted or left. */
function inTurn<Result>(form: PublishForm, run: () => Promise<Result>): Promise<Result> {
  const result = (running.get(form) ?? Promise.resolve()).then(run, run);
  running.set(form, result);
  return result;
}

/** A form keeps its keys itself, for all tabs and over a reload; a lost reply is asked for like any other. */
const replyTo = <Reply>(key: string, request: Sent<Reply>) =>
  request.catch((error) => storedReply<Reply>(key, error));

export const saveDraft = (form: PublishForm) => inTurn(form, () => save(form));

export function removeDraft(form: PublishForm) {
  return inTurn(form, async () => {
    if (!form.taskId) return;
    await api("DELETE /publisher/tasks/:id", { id: form.taskId });
    dropOwnTask(form.taskId);
  });
}

interface Submission {
  /** The sum that the publisher saw */
  expectedChargeCents?: number;
  onProgress?: OnProgress;
}

/** Writes the form into its draft, pays for it and hands it to the platform. */
export function submitForReview(form: PublishForm, { onProgress, ...asCharged }: Submission = {}) {
  return inTurn(form, async () => {
    const earlier = await submittedUnheard(form);
    if (earlier) return earlier;
    const again = unheardSubmission(form, asCharged);
    try {
      const { id, version } = (again && ownTask(form.taskId)) ?? (await save(form, onProgress));
      const idempotencyKey = requestKey("publisher-task-submit-review");
      const body = again ?? { ...asCharged, expectedVersion: version, idempotencyKey };
      // Stored before it is sent: after a reload in between, the next press would pay for a second task.
      const sentBody = JSON.stringify(bodyOf(form));
      await keep(form, { isInDoubt: true, sentBody, submissionSentAs: body });
      const { task } = await replyTo(body.idempotencyKey, api("POST /tasks/:id/submit-review", { id, body }));
      takeOwnTask(task);
      return task;
    } catch (error) {
      const task = await submittedUnheard(form).catch(() => Promise.reject(error));
      if (task) return task;
      if (isRefusal(error)) keep(form, { isInDoubt: false });
      // Some servers keep even a failure under its key. It stays in doubt, and the task's version lets only one through.
      else if (again && isServersFailure(error)) keep(form, { submissionSentAs: null });
      throw error;
    }
  });
}

/** Nothing has changed since a submission that has had no answer: it goes out again as it was. */
function unheardSubmission(form: PublishForm, { expectedChargeCents }: Submission) {
  const { isInDoubt, sentBody, submissionSentAs: before } = form;
  const isSame =
    before?.expectedVersion === ownTask(form.taskId)?.version &&
    before?.expectedChargeCents === expectedChargeCents &&
    sentBody === JSON.stringify(bodyOf(form));
  return isInDoubt && isSame ? before : null;
}

/** The task, if a submission whose reply was lost has been carried out. */
export async function submittedUnheard(form: PublishForm): Promise<OwnTask | null> {
  if (!form.isInDoubt || !form.taskId) return null;
  const task = await readOwnTask(form.taskId);
  return allows(task, "submit") ? null : task;
}

/** From now on the form makes a new task. */
const leaveTask = (form: PublishForm) =>
  keep(form, { taskId: "", draftKey: newDraftKey(form.mode), isInDoubt: false });

/** What he has typed here may be another task, or the same one: only the publisher knows. */
function refuseAsSentElsewhere(form: PublishForm): never {
  leaveTask(form);
  throw new Error("该表单已在另一个页面提交过，请先查看“待上架”；再次提交将发布一个新任务");
}

/** Two people may correct one task: the second must not take his own words for sent. */
function checkNotCorrectedElsewhere(form: PublishForm, task: OwnTask) {
  // After a lost reply it is his own submission that is being reviewed, and so it may be when a host calls again: only a
  // form on the screen knows whether it is in doubt.
  if (task.status !== "platform_review" || form.isInDoubt || !isKept(form)) return;
  const holdsSame = JSON.stringify(bodyOf(form)) === JSON.stringify(bodyOf(formOfTask(task, "edit")));
  if (holdsSame) return;
  throw new Error("该任务已在别处提交，正在平台审核；这里的修改没有提交，请等待审核结果");
}

async function save(form: PublishForm, onProgress?: OnProgress): Promise<OwnTask> {
  if (form.taskId) {
    try {
      const draft = await readOwnTask(form.taskId);
      if (!allows(draft, "edit") && form.mode !== "edit") refuseAsSentElsewhere(form);
      checkNotCorrectedElsewhere(form, draft);
      // What went out without an answer raised the version, and so did the platform's word on it.
      const isRejectedUnheard =
        form.isInDoubt && draft.status === "rejected" && draft.version > form.taskVersion + 1;
      if (beginFromNewer(form, draft))
        throw new Error("该任务已在其他设备上修改，现在显示的是最新内容，请核对后重新提交");
      if (isRejectedUnheard) {
        keep(form, { isInDoubt: false });
        throw new Error(`上次提交的内容未通过平台审核：${draft.platformReason}。请修改后重新提交`);
      }
      return await edit(form, draft, onProgress).catch(async (error) => {
        // The other may have submitted while this correction was on its way.
        if (isRefusal(error) && error.status === 409)
          checkNotCorrectedElsewhere(form, await readOwnTask(draft.id));
        throw error;
      });
    } catch (error) {
      if (!isRefusal(error) || error.status !== 404 || form.mode === "edit") throw error;
      // The form's draft was deleted on another device: it gets a new one.
      leaveTask(form);
    }
  }
  const isRepeated = form.unanswered !== null;
  const task = await create(form, onProgress);
  // A repeated request creates the draft as it was at the first attempt, and the form may have changed since.
  return isRepeated ? edit(form, task, onProgress) : task;
}

async function create(form: PublishForm, onProgress?: OnProgress): Promise<OwnTask> {
  const { sourceTaskId } = form;
  const intent = sourceTaskId ? "clone" : "create";
  const idempotencyKey = presentKey(form.draftKey);
  // Another tab may have heard that it was refused.
  const unanswered = form.unanswered?.idempotencyKey === idempotencyKey ? form.unanswered : null;
  const attempt = unanswered ?? {
    idempotencyKey,
    body: { ...bodyOf(form), reviewMode: "standard" as const },
  };
  const content = await withPictures(attempt.body);
  keep(form, { unanswered: attempt });
  try {
    const body = { ...content, intent, ...(sourceTaskId && { sourceTaskId }), idempotencyKey } as const;
    const { task } = await replyTo(idempotencyKey, api("POST /tasks", { body, onProgress }));
    // The form that a slow device has given meanwhile may have a draft of its own, which may even be paid for.
    if (form.taskId && form.taskId !== task.id) return task;
    return takeReply(form, attempt.body, task);
  } catch (error) {
    const isUsed = isRefusal(error) && error.code === "IDEMPOTENCY_KEY_REUSED";
    if (!isUsed && !(await isDecided(error, idempotencyKey, unanswered !== null))) throw error;
    keep(form, { unanswered: null });
    if (isUsed) refuseAsSentElsewhere(form);
    // That was about what the form held before.
    if (unanswered) return create(form, onProgress);
    throw error;
  }
}

async function edit(
  form: PublishForm,
  { id, version, reviewMode }: OwnTask,
  onProgress?: OnProgress,
): Promise<OwnTask> {
  const sent = bodyOf(form);
  const { unheardEdit, editSentAs: before } = form;
  // If it was carried out, it has raised the version.
  const isRepeated =
    before && version - before.expectedVersion <= 1 && JSON.stringify(unheardEdit) === JSON.stringify(sent);
  const editSentAs = isRepeated
    ? before
    : { expectedVersion: version, idempotencyKey: requestKey("publisher-task-edit") };
  const body = { ...(await withPictures(sent)), reviewMode, ...editSentAs };
  keep(form, { unheardEdit: sent, editSentAs });
  try {
    const request = api("PATCH /publisher/tasks/:id", { id, body, onProgress });
    const { task } = await replyTo(body.idempotencyKey, request);
    return takeReply(form, sent, task);
  } catch (error) {
    if (isRefusal(error) || (isRepeated && isServersFailure(error))) keep(form, { editSentAs: null });
    throw error;
  }
}

async function withPictures(body: TaskBody): Promise<TaskBody> {
  const stepDetails = body.stepDetails.map(async (step) => ({
    ...step,
    asset: await sentAddress(step.asset),
  }));
  return { ...body, stepDetails: await Promise.all(stepDetails) };
}

/** Pictures travel once: from now on the form names them by the server's addresses. */
function takeReply(form: PublishForm, sent: TaskBody, task: OwnTask): OwnTask {
  for (const step of form.steps.filter(({ asset }) => isHeld(asset))) {
    const position = sent.stepDetails.findIndex(({ asset }) => asset === step.asset);
    step.asset = task.stepDetails[position]?.asset ?? step.asset;
  }
  keep(form, {
    taskId: task.id,
    taskVersion: task.version,
    unanswered: null,
    unheardEdit: null,
    editSentAs: null,
  });
  takeOwnTask(task);
  return task;
}
