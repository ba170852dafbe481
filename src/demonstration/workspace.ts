/*
 * Answers the publisher's requests for reviewing submissions, changing a task's settings and
 * recording exports. Submissions and tasks belong to the publisher record and are changed through
 * its functions, while settings and the export list are kept here, per task, under a storage key
 * of their own. A settings answer therefore joins two stores. `pauseExpiredTasks` carries out the
 * pauses that `changeSettings` has stored, and reports the outcome through `announce`.
 */
import type {
  ApplicationStatus,
  ApproveSubmissions,
  ReviewSubmission,
  ServerApplication,
} from "../../contract/applications";
import { EXPORT_HOURS, REJECTION_TOO_SHORT, SHORTEST_REASON } from "../../contract/choices";
import type { ApplicationExport, CreateExport, PreviewExport } from "../../contract/exports";
import type { ChangeTaskSettings, ReadTaskSettings, TaskSettings } from "../../contract/publisher";
import { isOpenStatus } from "../../rules/applications";
import { addHours } from "../../rules/deadlines";
import { approvalTimes, signUpList } from "../../rules/own-tasks";
import { taskDisplayNo } from "../../rules/task-number";
import { changedSettings } from "../../rules/task-settings";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { stampText } from "../common/time-text";
import { submissionForHost } from "../publisher/host-records";
import { statusTexts } from "../publisher/own-tasks";
import { withFiles } from "../publisher/proofs";
import { type Kept, keep, readKept } from "./kept";
import {
  announce,
  changeTask,
  leaveOffer,
  logOperation,
  logOutcome,
  moveSubmission,
  ownTaskOf,
  published,
  savePublished,
  showPublished,
  submissionOf,
  submissionsOf,
} from "./publisher";
import { refuse } from "./publisher-center";

type OfTask = SimulatedRequest<typeof ReadTaskSettings>;
type OfSubmission = SimulatedRequest<typeof ReviewSubmission>;

/** Reviews, a task's settings and its exports, without a server */
export const workspaceAnswers = {
  "GET /publisher/applications": ({ query }: SimulatedRequest) => listed(published().submissions, query),
  "GET /publisher/tasks/:id/applications": ({ id, query }: OfTask) =>
    listed(submissionsOf(ownTaskOf(id)), query),
  "GET /publisher/applications/:id": ({ id }: OfSubmission) => ({ application: withFiles(submissionOf(id)) }),
  "POST /publisher/applications/batch-review": approveMany,
  "POST /publisher/applications/:id/review": review,
  "GET /publisher/tasks/:id/settings": ({ id }: OfTask) => ({ settings: settingsOf(id) }),
  "PUT /publisher/tasks/:id/settings": changeSettings,
  "GET /publisher/tasks/:id/application-exports/preview"({
    id,
    query,
  }: SimulatedRequest<typeof PreviewExport>) {
    // The count and first time come from the same list that `recordExport` counts, so a preview
    // and an export over the same period agree. With no approvals the answer is 0 and null.
    const times = approvalTimes(submissionsOf(ownTaskOf(id)), query.get("startAt"), query.get("endAt"));
    return { rowCount: times.length, firstApprovedAt: times[0] ?? null };
  },
  "POST /publisher/tasks/:id/application-exports": recordExport,
  "GET /publisher/application-exports": ({ query }: SimulatedRequest) => ({
    items: keptFor(query.get("taskId") ?? "").exports,
  }),
};

/**
 * `status` may occur several times in the query, and all its values are passed on.
 */
const listed = (submissions: ServerApplication[], query: URLSearchParams) =>
  signUpList(submissions.map(withFiles), query.getAll("status") as ApplicationStatus[]);

/** Of any revision: the one that the app names is out of date only when a host has just handed in the next proof. */
function review({ id, body }: OfSubmission) {
  const submission = submissionOf(id);
  // Has to be read before `moveSubmission`, since the announcement at the end depends on the state
  // before the decision.
  const wasPending = submission.status === "pending";
  if (body.decision === "approve") {
    // Approving twice succeeds without moving or announcing anything again.
    if (submission.status === "approved") return { application: withFiles(submission) };
    // With `onlyIfPending` a submission that has left the pending state is refused before
    // `moveSubmission` is tried. Without it, `moveSubmission` decides whether, say, a rejected one
    // can still be approved.
    const isLate = body.onlyIfPending && !wasPending;
    if (isLate || !moveSubmission(submission, "approve")) throw refusal(approvalFault(submission, body));
  } else {
    // The order of the checks decides which message a host sees. The move comes last because it
    // changes the submission, and reason and evidence are written only after it has succeeded.
    refuse(!wasPending && ONLY_PENDING);
    refuse(!body.reason.trim() && "驳回原因必填");
    refuse(body.reason.length < SHORTEST_REASON && REJECTION_TOO_SHORT);
    refuse(!moveSubmission(submission, "reject") && ONLY_PENDING);
    Object.assign(submission, { rejectionReason: body.reason, rejectionEvidence: body.evidence });
    logOutcome(submission, "submission-rejected", body.reason);
    savePublished();
  }
  // Only the first decision on a pending submission is announced; a later approval of a rejected
  // one is not.
  if (wasPending) announce("publisher-submission-reviewed", submissionForHost(submission));
  return { application: withFiles(submission) };
}

const ONLY_PENDING = "只有待审核提交可以驳回";

/**
 * Picks the text only, after the approval has already failed. An open status and a closed one get
 * different reasons, because a closed one has given up its slot.
 */
function approvalFault({ status }: ServerApplication, { onlyIfPending = false }) {
  if (onlyIfPending) return "当前提交不能审核通过";
  return isOpenStatus(status)
    ? "当前记录不是补交期内可重新通过的任务单"
    : "该任务单名额已经释放，不能重新通过";
}

function approveMany({ body: { items } }: SimulatedRequest<typeof ApproveSubmissions>) {
  // The filter does the approving as it goes: an item is kept only if it was pending and could be
  // moved. Others are passed over without an error, so of five items with two already reviewed at
  // most three are counted.
  const approved = items.filter(({ id }) => {
    const submission = submissionOf(id);
    return submission.status === "pending" && moveSubmission(submission, "approve");
  });
  if (approved.length === 0) throw refusal("请选择待审核提交");
  announce("publisher-submissions-bulk-approved", { submissionIds: approved.map(({ id }) => id) });
  return { updatedCount: approved.length };
}

/**
 * `settings` holds just what has been changed; `settingsOf` supplies the defaults for the rest.
 */
interface Workspace {
  settings: Partial<TaskSettings>;
  exports: ApplicationExport[];
}

const KEY = "korvel-publisher-workspaces-v1";
type Workspaces = Record<string, Workspace | undefined>;
const kept: Kept<Workspaces> = {};

function allKept(): Workspaces {
  // Read from storage once and then held in memory. `Object(null)` is an empty object, so a device
  // with nothing stored starts without workspaces.
  kept.record ??= Object(readKept(KEY, kept)) as Workspaces;
  return kept.record;
}

/**
 * The empty workspace is made for the caller and is not stored until `keepFor` is called.
 */
const keptFor = (taskId: string): Workspace => allKept()[taskId] ?? { settings: {}, exports: [] };

function keepFor(taskId: string, changes: Partial<Workspace>) {
  // Replaces only the parts named in `changes`, and those as a whole: new exports leave the
  // settings alone, but new settings must be spread over the old ones by the caller.
  allKept()[taskId] = { ...keptFor(taskId), ...changes };
  keep(KEY, allKept());
}

function settingsOf(id: string): TaskSettings {
  const { privateNote, recommendationUntil } = ownTaskOf(id);
  // Later entries win: defaults, then what was kept, then the two values that live on the task
  // itself. A kept `privateNote` can thus never hide the task's own.
  return {
    quickReplies: [],
    autoReply: { enabled: false, message: "" },
    displaySchedule: { enabled: false, mode: "daily", start: "00:00", end: "23:59" },
    expiryPauseAt: null,
    expiryPausedAt: null,
    autoReview: { enabled: false, rule: "evidence_count_gte_1", action: "manual" },
    ...keptFor(id).settings,
    privateNote,
    recommendationUntil,
  };
}

function changeSettings({ id, body: whole }: SimulatedRequest<typeof ChangeTaskSettings>) {
  // The changes may come wrapped in `changes` or be the body itself.
  const { changes: body = whole } = whole;
  const task = ownTaskOf(id);
  if (body.expiryPauseAt && new Date(body.expiryPauseAt) <= new Date())
    throw refusal("到期暂停时间必须晚于当前时间");
  // The default applies to undefined only. A body that leaves the time out keeps the stored pause,
  // while an explicit null removes it.
  const { expiryPauseAt = keptFor(id).settings.expiryPauseAt ?? null } = body;
  const changed = changedSettings(settingsOf(id), body);
  keepFor(id, { settings: { ...keptFor(id).settings, ...changed, expiryPauseAt } });
  // The note is stored on the task, so it needs its own log entry and save. An empty text counts
  // as a change and clears the note.
  if (body.privateNote !== undefined) {
    task.privateNote = body.privateNote;
    logOperation(task, "task-note");
    savePublished();
  }
  return { settings: settingsOf(id) };
}

/** A set pause is carried out once and then ends, also when its task was not on offer at that time. */
export function pauseExpiredTasks(processedAt = Date.now()) {
  // Times are compared as text, which follows the order of time only while both are written in the
  // same UTC form.
  const now = new Date(processedAt).toISOString();
  const kept = allKept();
  const results = published().tasks.flatMap((task) => {
    const settings = kept[task.id]?.settings;
    if (!settings?.expiryPauseAt || settings.expiryPauseAt > now) return [];
    const { id: taskId, status: taskStatus } = task;
    // Taken before the task is changed below, since the log text and the result both name the
    // earlier status.
    const pauses = taskStatus === "active";
    // Clearing the time is what makes a pause happen once: the next run finds none and skips the
    // task. `expiryPausedAt` is set only if the task was active.
    keepFor(taskId, {
      settings: { ...settings, expiryPauseAt: null, ...(pauses && { expiryPausedAt: now }) },
    });
    if (pauses) leaveOffer(task, { status: "paused", pausedAt: now }, "task-expiry-pause", "到期自动暂停");
    else changeTask(task, {}, "task-expiry-pause-skip", `到期时任务状态为${statusTexts[taskStatus]}`);
    return pauses ? { taskId, status: "paused" } : { taskId, status: "skipped", taskStatus };
  });
  // A run in which no pause was due announces and redraws nothing.
  if (results.length > 0) {
    announce("task-expiry-paused", { processedAt, results });
    showPublished();
  }
  return results;
}

/** The file itself is written whenever it is asked for. */
function recordExport({ id: taskId, body: { startAt, endAt } }: SimulatedRequest<typeof CreateExport>) {
  // Counted before anything is kept, so a period without approvals leaves neither a record nor a
  // log entry.
  const rowCount = approvalTimes(submissionsOf(ownTaskOf(taskId)), startAt, endAt).length;
  if (rowCount === 0) throw refusal("所选时间内没有审核通过的数据");
  const createdAt = new Date().toISOString();
  const made: ApplicationExport = {
    ...{ id: newId(), taskId, startAt, endAt, createdAt, rowCount, downloadable: true },
    fileName: `审核通过数据-${taskDisplayNo(taskId)}-${stampText(createdAt).replace(/\D/g, "")}.xlsx`,
    expiresAt: addHours(new Date(), EXPORT_HOURS).toISOString(),
  };
  // Newest first and at most eight for each task: a ninth export pushes out the oldest.
  keepFor(taskId, { exports: [made, ...keptFor(taskId).exports].slice(0, 8) });
  logOperation(ownTaskOf(taskId), "task-export-approved", `导出 ${rowCount} 条审核通过记录`);
  savePublished();
  return { export: made };
}
