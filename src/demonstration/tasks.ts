import type {
  CancelApplication,
  ListOwnApplications,
  RatePublisher,
  ReadOwnApplication,
  ServerApplication,
  SignUp,
  SubmitProof,
} from "../../contract/applications";
import type { Id } from "../../contract/common";
import type { ListDisputes, OpenDispute, OrderDispute, ReadDispute } from "../../contract/disputes";
import type { Reply } from "../../contract/endpoint";
import type { AnnounceUpload, ConfirmUpload } from "../../contract/files";
import type { ListTasks, ReadTask, ServerTask } from "../../contract/tasks";
import { type ApplicationEvent, openStatuses, standingAfter } from "../../rules/applications";
import { chinaDay, startOfChinaDay } from "../../rules/china-time";
import { addHours, addMinutes, DEFENSE_HOURS } from "../../rules/deadlines";
import { effectiveAt, hallScore, isAhead } from "../../rules/hall";
import { payoutCents, yuanText } from "../../rules/money";
import { type Asked, newId, refusal } from "../backend/demonstration";
import { readStoredJson, store } from "../common/storage";
import { tellHost } from "../host/host-hooks";
import { hasReachedRepeatLimit, isDoneProject, isOpen } from "../tasks/applications";
import { getApplicationRatings, rememberOwnRating, setApplicationRatings, starsOf } from "../tasks/ratings";
import { isOnOffer } from "../tasks/tasks";
import { payIncome, sampleUser } from "./account";
import { livePlan } from "./commerce";
import { ownTaskOf, published } from "./publisher";
import { demonstrationTasks } from "./sample-tasks";

/** Tasks and sign-ups without a server: the worker's way by the server's rules, its outcomes by the page's host. */
export const taskAnswers = {
  "GET /tasks": listTasks,
  "GET /tasks/:id": ({ id }: Asked<typeof ReadTask>): Reply<typeof ReadTask> => ({
    task: asItStands(taskOf(id)),
  }),
  "POST /tasks/:id/applications": signUp,
  "GET /applications/mine": listApplications,
  "GET /applications/:id": ({ id }: Asked<typeof ReadOwnApplication>): Reply<typeof ReadOwnApplication> => ({
    application: asRated(applicationOf(id)),
    submission: null,
  }),
  "POST /applications/:id/submissions": submitProof,
  "POST /applications/:id/cancel": cancel,
  "POST /applications/:id/disputes": openDispute,
  "POST /applications/:id/review": ratePublisher,
  "GET /order-disputes": ({ query }: Asked): Reply<typeof ListDisputes> => ({
    items: query.get("direction") === "involved" ? [] : workflow().disputes,
    nextBefore: null,
    counts: { involved: 0, sent: workflow().disputes.length },
  }),
  "GET /order-disputes/:id": ({ id }: Asked<typeof ReadDispute>) => ({
    dispute: workflow().disputes.find((dispute) => dispute.id === id),
  }),
  // Pictures stay where they are: nobody else looks at them.
  "POST /files/sts-credentials": (): Reply<typeof AnnounceUpload> => ({
    fileId: newId<"file">(),
    upload: { uploadToken: "" },
  }),
  "PUT /files/:id/content": () => ({}),
  "POST /files/:id/confirm": ({ id }: Asked): Reply<typeof ConfirmUpload> => ({
    file: { id: (id ?? "") as Id<"file">, uploadStatus: "uploaded", scanStatus: "clean" },
  }),
};

interface Workflow {
  /** Newest first */
  applications: ServerApplication[];
  disputes: OrderDispute[];
}

const WORKFLOW_KEY = "korvel-member-review-workflow-v1";
const RATINGS_KEY = "korvel_application_ratings_v1";
let current: Workflow | null = null;

export function workflow(): Workflow {
  current ??= readWorkflow();
  if (!current) {
    current = { applications: sampleApplications(), disputes: [] };
    saveWorkflow();
  }
  return current;
}

/** The tasks never change, so a sign-up is kept without its copy of one. */
export function saveWorkflow() {
  const withoutTask = (key: string, value: unknown) => (key === "taskSnapshot" ? undefined : value);
  store(WORKFLOW_KEY, JSON.stringify(workflow(), withoutTask));
}

function readWorkflow(): Workflow | null {
  const stored = readStoredJson(WORKFLOW_KEY) as Partial<Workflow> | null;
  if (!Array.isArray(stored?.applications) || !Array.isArray(stored.disputes)) return null;
  const applications = stored.applications.flatMap((application) => {
    const taskSnapshot = demonstrationTasks.find(({ id }) => id === application?.taskId);
    return taskSnapshot ? [{ ...application, taskSnapshot }] : [];
  });
  return { applications, disputes: stored.disputes };
}

export function taskOf(id: string): ServerTask {
  return demonstrationTasks.find((task) => task.id === id) ?? ownTaskOf(id);
}

export const tasksNow = () => [...demonstrationTasks, ...published().tasks.filter(isOnOffer)].map(asItStands);

function listTasks({ query }: Asked): Reply<typeof ListTasks> {
  const now = Date.now();
  const [category, sort] = [query.get("category"), query.get("sort")];
  const search = query.get("search")?.toLowerCase() ?? "";
  const rank = (task: ServerTask) =>
    sort === "latest"
      ? effectiveAt(task)
      : sort === "price"
        ? Number(task.unitRewardMicros)
        : hallScore(task, now);
  const items = tasksNow()
    .filter((task) => !category || task.category === category)
    .filter((task) => sort !== "featured" || isAhead(task.recommendationUntil, now))
    .filter(({ title, bountyName, id }) => `${title}\n${bountyName}\n${id}`.toLowerCase().includes(search));
  return { items: items.sort((a, b) => rank(b) - rank(a)), nextBefore: null };
}

/** The task with what the worker's own sign-ups have made of its slots. */
function asItStands(task: ServerTask): ServerTask {
  const { applications } = workflow();
  const own = applications.filter(({ taskId }) => taskId === task.id);
  const isPaid = ({ status }: ServerApplication) => status === "approved";
  const paid = own.filter(isPaid);
  return {
    ...task,
    availableSlots: task.availableSlots - paid.length - own.filter(isOpen).length,
    completedCount: task.completedCount + paid.length,
    viewerDone: {
      total: paid.length,
      today: paid.filter(({ registeredAt }) => new Date(registeredAt) >= startOfChinaDay(new Date())).length,
      sameProject: applications.some(
        (other) => isPaid(other) && other.taskSnapshot.bountyName === task.bountyName,
      ),
    },
  };
}

function listApplications({ query }: Asked): Reply<typeof ListOwnApplications> {
  const { applications } = workflow();
  const wanted = query.getAll("status");
  const applicationCounts = { doing: 0, pending: 0, approved: 0, member_rejected: 0, appealed: 0 };
  for (const name of [...openStatuses, "approved"] as const) {
    applicationCounts[name] = applications.filter(({ status }) => status === name).length;
  }
  const items = applications.filter(({ status }) => wanted.length === 0 || wanted.includes(status));
  return { items: items.map(asRated), nextBefore: null, applicationCounts };
}

const asRated = (application: ServerApplication) => ({
  ...application,
  rating: starsOf(application.id) ?? null,
});

function signUp({ id }: Asked<typeof SignUp>): Reply<typeof SignUp> {
  const task = asItStands(taskOf(id));
  const { applications } = workflow();
  const open = applications.find((application) => application.taskId === id && isOpen(application));
  if (open) return { application: open };
  if (isDoneProject(task)) throw refusal("已完成过同类任务");
  if (hasReachedRepeatLimit(task)) throw refusal("该会员已完成过此任务");
  const application = newApplication(task, new Date());
  const isEarlier = ({ taskId, status }: ServerApplication) => taskId === id && status === "approved";
  application.occurrence += applications.filter(isEarlier).length;
  applications.unshift(application);
  saveWorkflow();
  return { application };
}

export function newApplication(task: ServerTask, now: Date): ServerApplication {
  const { benefits } = livePlan();
  return {
    id: newId<"application">(),
    orderNo: chinaDay(now).replace(/-/g, "") + String(now.getTime() % 1_000_000).padStart(6, "0"),
    taskId: task.id,
    taskVersion: task.version,
    taskSnapshot: task,
    status: "doing",
    revision: 0,
    registeredAt: now.toISOString(),
    submitDeadline: addMinutes(now, task.submitLimitMinutes).toISOString(),
    submittedAt: null,
    reviewDeadline: null,
    reviewedAt: null,
    resubmitDeadline: null,
    rejectionCount: 0,
    rejectionReason: "",
    rejectionEvidence: [],
    locked: false,
    memberBenefitPlanId: benefits.planId,
    memberBenefitVersion: benefits.configVersion,
    memberPayoutRateBps: benefits.memberPayoutRateBps,
    memberBenefitSnapshot: benefits,
    payoutCents: null,
    autoApproved: false,
    occurrence: 1,
    appeal: null,
    appealDeadline: null,
  };
}

function submitProof({ id }: Asked<typeof SubmitProof>): Reply<typeof SubmitProof> {
  const application = applicationOf(id);
  if (!advance(application, "submit")) throw refusal("当前记录不能提交");
  saveWorkflow();
  return { application };
}

function cancel({ id }: Asked<typeof CancelApplication>) {
  if (!advance(applicationOf(id), "cancel")) throw refusal("当前记录不能取消");
  saveWorkflow();
}

export function applicationOf(id: string): ServerApplication {
  const application = workflow().applications.find((application) => application.id === id);
  if (!application) throw refusal("提交记录不存在");
  return application;
}

/** Moves a sign-up on by the rules; false when the event cannot happen now. */
export function advance(application: ServerApplication, event: ApplicationEvent, now = new Date()): boolean {
  const { taskSnapshot: task } = application;
  const next = standingAfter(
    event,
    {
      ...application,
      dueAt: dueAt(application),
      quickReview: task.expeditedReview,
      reviewMinutes: task.expeditedReview ? task.quickReviewLimitMinutes : task.reviewLimitMinutes,
    },
    now,
  );
  if (!next) return false;
  const { status, locked, rejectionCount } = next;
  const deadline = next.dueAt?.toISOString() ?? null;
  Object.assign(application, {
    status,
    locked,
    rejectionCount,
    reviewDeadline: status === "pending" ? deadline : null,
    resubmitDeadline: status === "member_rejected" && !locked ? deadline : null,
    appealDeadline: status === "member_rejected" && locked ? deadline : null,
  });
  if (event === "submit") {
    application.revision++;
    application.submittedAt = now.toISOString();
  } else if (event !== "appeal") application.reviewedAt = now.toISOString();
  if (status === "approved") {
    application.payoutCents = payoutCents(task.unitRewardMicros, application.memberPayoutRateBps);
    application.autoApproved = event === "run_out";
  }
  return true;
}

/** Moves a sign-up on, and pays the worker when that approves it. */
export function settle(application: ServerApplication, event: ApplicationEvent): boolean {
  if (!advance(application, event)) return false;
  if (application.status === "approved") payIncome(application);
  return true;
}

/** The deadline now running */
function dueAt({ status, ...application }: ServerApplication): Date | null {
  const { submitDeadline, reviewDeadline, resubmitDeadline, appealDeadline } = application;
  const deadline =
    status === "doing" ? submitDeadline : (reviewDeadline ?? resubmitDeadline ?? appealDeadline);
  return deadline ? new Date(deadline) : null;
}

function openDispute({ id, body }: Asked<typeof OpenDispute>): Reply<typeof OpenDispute> {
  const application = applicationOf(id);
  if (!advance(application, "appeal")) throw refusal("两次复审机会用完后才能发起申诉");
  const { orderNo, taskId, taskSnapshot: task } = application;
  const now = new Date();
  const createdAt = now.toISOString();
  const dispute: OrderDispute = {
    id: newId<"case">(),
    applicationId: id,
    orderNo,
    taskId,
    taskTitle: task.title,
    reason: body.reason,
    evidence: body.evidence,
    status: "awaiting_defense",
    createdAt,
    updatedAt: createdAt,
    defenseDeadline: addHours(now, DEFENSE_HOURS).toISOString(),
    currentRole: "member",
    accusedRole: "publisher",
    direction: "sent",
    myTurnsUsed: 0,
    otherTurnsUsed: 0,
    reward: `¥${yuanText(payoutCents(task.unitRewardMicros, application.memberPayoutRateBps))}`,
    memberName: sampleUser.displayName,
    publisherName: task.publisherDisplayName,
    arguments: [],
    resolution: "",
  };
  workflow().disputes.unshift(dispute);
  const { status, reason } = dispute;
  application.appeal = { id: dispute.id, status, reason, createdAt, reviewedAt: null };
  saveWorkflow();
  return { dispute };
}

export function showKeptRatings() {
  setApplicationRatings(readStoredJson(RATINGS_KEY));
}

function ratePublisher({ id, body }: Asked<typeof RatePublisher>) {
  rememberOwnRating(applicationOf(id), body.rating, body.tags);
  const ratings = Object.fromEntries(getApplicationRatings().map((rating) => [rating.applicationId, rating]));
  store(RATINGS_KEY, JSON.stringify(ratings));
  tellHost("korvel:task-rated", ratings[id], window.korvelOnRatingSubmitted);
}

type Past = [hoursAgo: number, event: ApplicationEvent];

/** Sign-ups of the days before, one for each turn that a worker's way can take. */
function sampleApplications(): ServerApplication[] {
  const now = new Date();
  const played = (position: number, signedUpHoursAgo: number, ...past: Past[]) => {
    const task = demonstrationTasks[position] as ServerTask;
    const application = newApplication(task, addHours(now, -signedUpHoursAgo));
    for (const [hoursAgo, event] of past) {
      advance(application, event, addHours(now, -hoursAgo));
      if (event === "reject") application.rejectionReason = "截图未显示完成时间，请重新截取完整页面";
    }
    return application;
  };
  return [
    played(9, 0.1),
    played(1, 0.3),
    played(5, 0.6),
    played(4, 0.8, [0.2, "submit"]),
    played(8, 1.1, [0.5, "submit"]),
    played(10, 3, [2.5, "submit"], [2, "reject"]),
    played(
      6,
      24,
      [23, "submit"],
      [20, "reject"],
      [15, "submit"],
      [10, "reject"],
      [6, "submit"],
      [1, "reject"],
    ),
    played(11, 30, [29, "submit"], [27, "reject"], [20, "submit"], [18, "reject"]),
    played(7, 26, [25.5, "submit"], [25, "approve"]),
    played(7, 50, [49.5, "submit"], [49, "approve"]),
    played(3, 74, [73, "submit"], [72, "reject"], [48, "run_out"]),
  ];
}
