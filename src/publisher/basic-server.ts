import type { ServerApplication } from "../../contract/applications";
import type { Id } from "../../contract/common";
import type { OwnTask, ServerTask } from "../../contract/tasks";
import type { Violation, ViolationSubmission } from "../../contract/violations";
import { maskAccount } from "../../rules/masks";
import { usedFeeCents } from "../../rules/money";
import { approvalTimes, publisherFigures, signUpCounts, signUpList, taskList } from "../../rules/own-tasks";
import { unitRewardCents } from "../../rules/task-charges";
import { allows } from "../../rules/task-states";
import { api } from "../client/api";
import { isUnanswered } from "../client/api-error";
import { known, madeAmong, supplement, wholeReply } from "../client/replies";
import { session } from "../client/session";
import { serverNow } from "../common/server-time";
import { withFiles } from "./proofs";

/*
 * A basic server tells a publisher his tasks, and of each its sign-ups, settings, log and takedown. It counts none of
 * them, and lists nothing over all tasks.
 */

/** Any list of tasks tells. Until then a 404 may also mean that one record is gone. */
let isBasic: boolean | undefined;
let lastListed: OwnTask[] = [];

/** The newest first */
async function listTasks(): Promise<OwnTask[]> {
  const { items, taskCounts } = await api("GET /publisher/tasks", { query: { limit: 100 }, isPlain: true });
  isBasic = !taskCounts;
  lastListed = items.sort(newestFirst);
  return lastListed;
}

const newestFirst = (one: { createdAt: string }, other: { createdAt: string }) =>
  other.createdAt.localeCompare(one.createdAt);

async function isToldBasic() {
  if (isBasic === undefined) await listTasks();
  return isBasic;
}

/** The slots of all tasks when their sign-ups were last counted */
let countedSlots = "";
const slotsOf = (tasks: OwnTask[]) =>
  tasks.map(({ availableSlots, completedCount }) => [availableSlots, completedCount]).join();

/** For the poll: whoever signs up or is done changes the slots. To count costs a request for each task. */
export const mayCountOthers = async () => !isBasic || slotsOf(await listTasks()) !== countedSlots;

/** Of a hundred tasks, a few are asked about at a time. What waits for its turn is read for all who want it. */
let lines: Promise<unknown>[] = [0, 1, 2, 3].map(() => Promise.resolve());
const waiting = new Map<string, Promise<ServerApplication[]>>();

function signUpsOf(id: Id<"task">): Promise<ServerApplication[]> {
  const shared = waiting.get(id);
  if (shared) return shared;
  const [line, ...others] = lines;
  const ask = async () => (await api("GET /publisher/tasks/:id/applications", { id })).items;
  const read = Promise.resolve(line).then(() => {
    waiting.delete(id);
    // One of many answers is easily lost, and the list with it.
    return ask().catch((error) => (isUnanswered(error) ? ask() : Promise.reject(error)));
  });
  lines = [...others, read.catch(() => {})];
  waiting.set(id, read);
  return read;
}

/** `isOpen`: only those that still hold a slot, of which an ended task has none */
async function allSignUps(tasks: OwnTask[], isOpen = false): Promise<ServerApplication[]> {
  const having = tasks.filter(({ status }) => status !== "draft" && !(isOpen && status === "ended"));
  return (await Promise.all(having.map(({ id }) => signUpsOf(id)))).flat();
}

const taskIds = new Map<unknown, Id<"task">>();
/** The lists do not tell a task's note. */
const notes = new Map<unknown, string>();

const counted = (tasks: OwnTask[], signUps: ServerApplication[]): Promise<OwnTask[]> =>
  Promise.all(
    tasks.map(async (listed) => {
      const task = await withCase(listed);
      const { id, rewardBudgetCents, totalSlots, completedCount } = task;
      const own = signUps.filter(({ taskId }) => taskId === id);
      const counts = signUpCounts(own, new Date(serverNow()));
      const { approved } = counts.applicationCounts;
      // What is left of the budget pays for the slots that are not completed.
      const leftCents = Math.round(unitRewardCents(task) * (totalSlots - completedCount));
      const funds = { ...task, usedRewardCents: Math.max(0, rewardBudgetCents - leftCents) };
      return {
        ...funds,
        ...counts,
        applicationCounts: { ...counts.applicationCounts, approved: Math.max(approved, completedCount) },
        usedServiceFeeCents: usedFeeCents(funds),
        privateNote: task.privateNote || (notes.get(id) ?? ""),
      };
    }),
  );

/** Some tell the case of a takedown only by itself. */
const lacksCase = ({ status, violation }: OwnTask) => status === "violated" && !violation;

/** A task is shown also when its case cannot be read now, and its publisher can appeal. */
async function withCase(task: OwnTask): Promise<OwnTask> {
  const route = "GET /publisher/tasks/:id/violation";
  const untold = () => wholeReply(route, { case: { reason: task.platformReason } }) as Violation;
  const violation = lacksCase(task) ? await api(route, { id: task.id }).catch(untold) : task.violation;
  return { ...task, violation: violation && inOurWords(violation) };
}

const caseState = known(["open", "restored", "upheld"], "open");
const fundState = known(["platform_reviewing", "in_use", "refunded"], "platform_reviewing");
const statementKind = known(["remediation", "appeal"], "remediation");
const statementState = known(["pending", "approved", "rejected"], "pending");

const inOurWords = ({ case: takedown, submissions }: Violation): Violation => ({
  case: { ...takedown, status: caseState(takedown.status), fundStatus: fundState(takedown.fundStatus) },
  submissions: submissions.map((statement) => ({
    ...statement,
    submissionType: statementKind(statement.submissionType),
    status: statementState(statement.status),
  })),
});

/** Nobody but its publisher is told what has come of a task. */
const isOwn = (task: ServerTask): task is OwnTask => task.applicationCounts !== undefined;

/** One task as its publisher sees it, if it is his */
export async function readOne(id: string | number): Promise<OwnTask | undefined> {
  if (!isBasic) {
    // As it is told: the form saves what stands there.
    const { task } = await api("GET /tasks/:id", { id, isPlain: true });
    if (isOwn(task)) return withCase(task);
    if (task.publisherId !== session()?.user.id) return undefined;
  }
  const listed = (await listTasks()).filter((task) => task.id === id);
  const [signUps] = await Promise.all([
    allSignUps(listed, true),
    ...listed.map((task) => api("GET /publisher/tasks/:id/settings", { id: task.id })),
  ]);
  return (await counted(listed, signUps))[0];
}

type Written = { task: OwnTask };

/** A write on a task tells what has become of it. It is done also where that cannot be read now. */
async function withTask<Reply extends Written>(
  reply: Reply,
  sent: Partial<Written> | undefined,
  { id }: { id: string | number },
): Promise<Reply | undefined> {
  if (sent?.task?.applicationCounts) return undefined;
  const task = (await readOne(id).catch(() => undefined)) ?? reply.task;
  return task && { ...reply, task };
}

/** The form goes on with the task. */
async function withForm(...written: Parameters<typeof withTask<Written>>): Promise<Written> {
  const now = (await withTask(...written)) ?? written[0];
  if (!now.task) throw new Error(NOT_SAVED);
  return now;
}

const NOT_SAVED = "提交没有成功，请重试";

const withStatement =
  (type: ViolationSubmission["submissionType"]) =>
  async (
    reply: { submission: ViolationSubmission },
    _sent: unknown,
    { id }: { id: string | number },
  ): Promise<{ submission: ViolationSubmission }> => {
    const { submission } = reply;
    if (submission)
      return {
        submission: { ...submission, submissionType: type, status: statementState(submission.status) },
      };
    const { submissions } = inOurWords(await api("GET /publisher/tasks/:id/violation", { id }));
    return { submission: madeAmong(submissions, ({ submissionType }) => submissionType === type) };
  };

/** Some tell of a sign-up neither its task's terms nor its number, and keep its pictures in it. */
function wholeSignUp(signUp: ServerApplication, task: OwnTask | undefined): ServerApplication {
  const { id, orderNo, taskSnapshot, payload, proofFiles = [] } = signUp;
  const mask = (digits: string) => (/^1\d{10}$/.test(digits) ? maskAccount(digits) : digits);
  return withFiles({
    ...signUp,
    orderNo: orderNo || id,
    taskSnapshot: taskSnapshot.id || !task ? taskSnapshot : task,
    payload: payload && {
      ...payload,
      // Beside files, they are only named once more.
      proofs: proofFiles.length > 0 ? [] : payload.proofs.filter(Boolean),
      stepValues: payload.stepValues.map((step) =>
        step.type === "phone" ? { ...step, value: step.value.replace(/\d+/g, mask) } : step,
      ),
    },
  });
}

supplement({
  async "GET /publisher/tasks"(reply, sent, { query }) {
    if (!sent) return undefined;
    isBasic = !reply.taskCounts;
    if (!isBasic)
      return reply.items.some(lacksCase)
        ? { ...reply, items: await Promise.all(reply.items.map(withCase)) }
        : undefined;
    const tasks = await listTasks();
    const now = await counted(tasks, await allSignUps(tasks, true));
    countedSlots = slotsOf(tasks);
    return taskList(now, query);
  },
  async "GET /publisher/figures"(_reply, sent) {
    if (sent || !(await isToldBasic())) return undefined;
    const tasks = await listTasks();
    const signUps = await allSignUps(tasks);
    const lastChanged = [...tasks].sort((a, b) => b.updatedAt.localeCompare(a.updatedAt)).slice(0, 5);
    const logs = lastChanged.map(async ({ id }) => {
      const { items } = await api("GET /publisher/tasks/:id/operations", { id, query: { limit: 20 } });
      return items.map((line) => ({ ...line, taskId: id }));
    });
    return {
      ...publisherFigures(await counted(tasks, signUps), signUps),
      operations: (await Promise.all(logs))
        .flat()
        .sort((a, b) => b.createdAt.localeCompare(a.createdAt))
        .slice(0, 20),
    };
  },
  async "GET /publisher/tasks/:id/applications"({ items }, sent, { id, query }) {
    if (!sent || sent.nextBefore !== undefined) return undefined;
    const taskId = id as Id<"task">;
    for (const signUp of items) taskIds.set(signUp.id, taskId);
    const isIt = (task: OwnTask) => task.id === taskId;
    const task = lastListed.find(isIt) ?? (await listTasks()).find(isIt);
    return signUpList(
      items.map((signUp) => ({ ...wholeSignUp(signUp, task), taskId })),
      query.status,
    );
  },
  "GET /blacklist": ({ items }, sent) => sent && { items: items.sort(newestFirst) },
  async "GET /publisher/applications"(_reply, sent, { query: { status } }) {
    if (sent || !(await isToldBasic())) return undefined;
    const isOpen = status !== undefined && !status.includes("approved");
    return signUpList(await allSignUps(await listTasks(), isOpen), status);
  },
  async "GET /publisher/applications/:id"(_reply, sent, { id }) {
    if (sent || !(await isToldBasic())) return undefined;
    const taskId = taskIds.get(id);
    const signUps = await (taskId ? signUpsOf(taskId) : allSignUps(await listTasks()));
    const application = signUps.find((signUp) => signUp.id === id);
    return application && { application };
  },
  async "GET /publisher/tasks/:id/application-exports/preview"(_reply, sent, { id, query }) {
    if (sent || !(await isToldBasic())) return undefined;
    const times = approvalTimes(await signUpsOf(id as Id<"task">), query.startAt, query.endAt);
    return { rowCount: times.length, firstApprovedAt: times[0] ?? null };
  },
  async "GET /publisher/application-exports"({ items }, _sent, { query }) {
    const isWanted = ({ taskId }: { taskId: string }) => !query.taskId || taskId === query.taskId;
    if (items.every(isWanted)) return undefined;
    const all = await api("GET /publisher/application-exports", { query: { limit: 100 }, isPlain: true });
    return { items: all.items.filter(isWanted).slice(0, query.limit) };
  },
  "GET /publisher/tasks/:id/settings"(reply, _sent, { id }) {
    notes.set(id, reply.settings.privateNote);
    return reply;
  },
  async "PUT /publisher/tasks/:id/settings"(reply, _sent, { id }) {
    const now = reply.settings ? reply : await api("GET /publisher/tasks/:id/settings", { id });
    notes.set(id, now.settings.privateNote);
    return now;
  },
  "POST /publisher/tasks/:id/pause": withTask,
  "POST /publisher/tasks/:id/resume": withTask,
  "POST /publisher/tasks/:id/adjust": withTask,
  "POST /publisher/tasks/:id/boosts": withTask,
  "POST /publisher/tasks/:id/recommendation": withTask,
  "DELETE /publisher/tasks/:id/recommendation": withTask,
  async "POST /publisher/tasks/:id/end"(reply, sent, asked) {
    const now = await withTask(reply, sent, asked);
    return now && { ...now, refundedCents: sent?.refundedCents ?? now.task.refundedCents };
  },
  "POST /tasks"({ task }) {
    if (!task) throw new Error(NOT_SAVED);
    return undefined;
  },
  "PATCH /publisher/tasks/:id": withForm,
  async "POST /tasks/:id/submit-review"(reply, sent, asked) {
    const now = await withForm(reply, sent, asked);
    if (allows(now.task, "submit")) throw new Error(NOT_SAVED);
    return now;
  },
  "POST /publisher/applications/:id/review": ({ application }, _sent, { id }) =>
    application?.taskSnapshot.id ? undefined : api("GET /publisher/applications/:id", { id }),
  "POST /publisher/tasks/:id/violation/remediation": withStatement("remediation"),
  "POST /publisher/tasks/:id/violation/appeal": withStatement("appeal"),
});
