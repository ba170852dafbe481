import { endObstacles, undecidedCount } from "../../rules/task-states";
import { api } from "../client/api";
import { isGone } from "../client/api-error";
import { SEED_VERSION } from "../client/demonstration";
import { refresh, remote } from "../client/remote";
import { copyOf } from "../common/copy-of";
import { serverNow } from "../common/server-time";
import { published } from "../demonstration/publisher";
import { drawsItself } from "../shell/redraw";
import { countsIn, ownTaskCounts } from "../tasks/own-task-counts";
import { wallet } from "../wallet/wallet";
import { openAnnouncements } from "./announcements";
import { barredMembers, readmit } from "./barred-members";
import { figures } from "./figures";
import { submissionForHost, taskForHost, timeOf } from "./host-records";
import { openMyTasks } from "./my-tasks";
import { keptToolData, knownOwnTasks, ownTask, readOwnTask, readOwnTasks } from "./own-tasks";
import { openRules } from "./rules";
import { listedSubmissions } from "./submissions";
import { changeStatus, endTask } from "./task-actions";
import { delistableAt } from "./task-dialogs";
import { whenReadAfterWrite } from "./task-writes";
import { closeCenter, openCenter } from "./ways-in";

/** The one read of a synchronisation: the first hundred tasks, and the counts over all. */
export const firstTasks = remote(
  () => readOwnTasks(api("GET /publisher/tasks", { query: { limit: 100 } }), ({ items }) => items),
  null,
  { follow: (listed) => listed && ownTaskCounts.set(countsIn(listed)) },
);

/** What the app has read so far. There may be thousands of sign-ups: none is read for a host's sake. */
const known = () => ({
  tasks: knownOwnTasks(),
  toolData: keptToolData(),
  submissions: listedSubmissions(),
  counts: ownTaskCounts.value.listed,
  ledger: wallet.value?.ledger ?? [],
  blacklist: barredMembers.value,
  operations: figures.first?.operations ?? [],
});

function publisherState() {
  const { tasks, counts, ledger } = known();
  // Without a server all of these are at hand, whatever lists have been opened.
  const { submissions, operations } = __DEMONSTRATION__ ? published() : known();
  return copyOf({
    version: 1,
    demoSeedVersion: __DEMONSTRATION__ ? SEED_VERSION : 0,
    tasks: tasks.map(taskForHost),
    submissions: submissions.map(submissionForHost),
    ...counts,
    ledger,
    blacklist: barredForHost(),
    operations: operations.map(({ operation, createdAt, ...line }) => ({
      ...line,
      type: operation,
      createdAt: timeOf(createdAt),
    })),
  });
}

/** The replies after one write or in one synchronisation come within this time of each other. */
const TOGETHER_MS = 200;

/** Tells the host after each change, once for those that come together. Whatever changes asks for a redrawing. */
export function announceChanges() {
  let told: unknown[] = [];
  let waiting: ReturnType<typeof setTimeout> | undefined;
  drawsItself(document.body, () => {
    const now = Object.values(known()).flat();
    if (now.length === told.length && now.every((record, at) => record === told[at])) return;
    told = now;
    clearTimeout(waiting);
    waiting = setTimeout(() => dispatchEvent(stateChange()), TOGETHER_MS);
  });
}

/** Its detail is made for whoever looks at it: a copy of thousands of sign-ups holds up a scrolling list. */
function stateChange(): Event {
  let detail: ReturnType<typeof publisherState> | undefined;
  const get = () => (detail ??= publisherState());
  return Object.defineProperty(new CustomEvent("korvel:publisher-state-changed"), "detail", { get });
}

const barredForHost = () =>
  barredMembers.value.map(({ id, publicId, displayName, reason, createdAt }) => ({
    memberId: publicId,
    memberPublicId: publicId,
    memberInternalId: id,
    memberName: displayName,
    reason,
    blockedAt: timeOf(createdAt),
  }));

/** At another time than that of the last reading, the last sign-up tells whether any still counts. */
function delistEligibility(taskId: string, at = serverNow()) {
  const task = ownTask(taskId);
  const waitUntil = (task && delistableAt(task)?.getTime()) ?? null;
  const signUpsLastDay = task && waitUntil && waitUntil > at ? Math.max(1, task.signUpsLastDay) : 0;
  const reasons = task ? endObstacles({ ...task, signUpsLastDay }) : ["任务不存在"];
  return {
    eligible: reasons.length === 0,
    reasons,
    ongoingCount: task?.applicationCounts.doing ?? 0,
    recentRegistrationCount: signUpsLastDay,
    pendingLiabilityCount: task ? undecidedCount(task.applicationCounts) : 0,
    lastRegisteredAt: timeOf(task?.lastSignUpAt ?? null) || null,
    waitUntil,
    checkedAt: at,
  };
}

/** Hosts know a member by his number, the server by his account. */
async function accountOf(memberNo: string, before?: string): Promise<string> {
  const barred = barredMembers.value.find(({ publicId }) => publicId === memberNo);
  if (barred) return barred.id;
  const { items, nextBefore } = await api("GET /publisher/applications", { query: { before } });
  const memberId = items.find(({ memberPublicId }) => memberPublicId === memberNo)?.memberId;
  if (memberId) return memberId;
  if (!nextBefore) throw new Error("未找到会员真实账号");
  return accountOf(memberNo, nextBefore);
}

interface Barring {
  memberId?: string | number;
  blocked?: boolean;
  reason?: string;
}

async function setBarred({ memberId = "", blocked = true, reason = "审核端加入黑名单" }: Barring = {}) {
  const memberNo = String(memberId).trim();
  if (!memberNo) throw new Error("会员编号不能为空");
  await barredMembers.read();
  const id = await accountOf(memberNo);
  if (blocked) await api("PUT /blacklist/:id", { id, body: { reason } });
  else await readmit(id);
  await refresh(barredMembers);
  return barredForHost();
}

/** The writes answer when the server has. */
export const publisherHost = {
  korvelOpenPublisherCenter: openCenter,
  korvelClosePublisherCenter: closeCenter,
  korvelOpenPublisherTaskFilter: (chip?: string) => openMyTasks(chip),
  korvelOpenPublisherAnnouncements: openAnnouncements,
  korvelOpenPublisherRules: () => openRules(),
  korvelOpenPublisherRule: openRules,
  korvelGetPublisherState: publisherState,
  korvelCriticalStateSync: {
    async syncPublisher() {
      await Promise.all([firstTasks.read(), refresh(barredMembers)]);
    },
    getPublisherState: publisherState,
  },
  korvelCheckPublisherDelistEligibility: delistEligibility,
  korvelPublisherSetBlacklist: setBarred,
  async korvelPublisherDelistTask(taskId: string) {
    const before = await readOwnTask(taskId).catch((error) => {
      throw isGone(error) ? new Error("任务不存在") : error;
    });
    const refundedCents = await endTask(before);
    await whenReadAfterWrite();
    return copyOf({ task: taskForHost(ownTask(taskId) ?? before), refund: refundedCents / 100 });
  },
  async korvelPublisherSetTaskPaused({ taskId = "", paused = true }) {
    const { task } = await changeStatus(await readOwnTask(taskId), paused ? "pause" : "resume");
    await whenReadAfterWrite();
    return copyOf(taskForHost(task));
  },
};
