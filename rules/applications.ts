import type { ApplicationStatus, ListOwnApplications, ServerApplication } from "../contract/applications";
import type { ApplicationCounts } from "../contract/common";
import type { Reply } from "../contract/endpoint";
import type { RepeatMode, ServerTask } from "../contract/tasks";
import { startOfChinaDay } from "./china-time";
import { APPEAL_HOURS, addHours, RESUBMIT_HOURS, type ReviewPolicy, reviewDeadline } from "./deadlines";
import { yuanText } from "./money";
import { projectKey } from "./projects";

export type ApplicationEvent =
  | "submit"
  | "cancel"
  | "approve"
  | "reject"
  | "appeal"
  // The deadline that was running has passed.
  | "run_out"
  // How a dispute ends: the member wins or gives up, or the platform rules. The second appeal of an order that the
  // platform accepts is won: else its publisher could go on rejecting for ever.
  | "win"
  | "abandon"
  | "accept_appeal"
  | "refuse_appeal";

type Moves = Partial<Record<ApplicationEvent, ApplicationStatus>>;

/** Where each event leads. What is not listed cannot happen. */
const moves: Partial<Record<ApplicationStatus | "locked", Moves>> = {
  doing: { submit: "pending", cancel: "cancelled", run_out: "expired" },
  pending: { approve: "approved", run_out: "approved", reject: "member_rejected" },
  member_rejected: { submit: "pending", approve: "approved", run_out: "resubmit_expired" },
  // Rejected for the third time
  locked: { appeal: "appealed", approve: "approved", run_out: "final_rejected" },
  appealed: {
    win: "approved",
    abandon: "cancelled",
    accept_appeal: "pending",
    refuse_appeal: "appeal_rejected",
  },
};

/** While a sign-up is in one of these, it holds a slot of its task. */
export const openStatuses = ["doing", "pending", "member_rejected", "appealed"] as const;

export const isOpenStatus = (status: ApplicationStatus) => openStatuses.some((open) => open === status);

/** Its worker has to act: to hand in the proof, to correct it, or to appeal. */
const isToDo = ({ status }: { status: ApplicationStatus }) =>
  status === "doing" || status === "member_rejected";

/** A worker's open sign-ups as he reads them: first what he has to do, by its deadline, then the others as given. */
export function mostUrgentFirst<SignUp extends { status: ApplicationStatus }>(
  open: SignUp[],
  dueAt: (signUp: SignUp) => Date | null,
): SignUp[] {
  const toDo = open.filter(isToDo).sort((a, b) => Number(dueAt(a)) - Number(dueAt(b)));
  return [...toDo, ...open.filter((signUp) => !isToDo(signUp))];
}

/** The deadline that runs */
export function dueAt({ status, ...application }: ServerApplication): Date | null {
  const { submitDeadline, reviewDeadline, resubmitDeadline, appealDeadline } = application;
  const deadline =
    status === "doing" ? submitDeadline : (reviewDeadline ?? resubmitDeadline ?? appealDeadline);
  return deadline ? new Date(deadline) : null;
}

/** Those that lists count */
export const countedStatuses = [...openStatuses, "approved"] as const;

export const countEach = <Name extends string>(names: readonly Name[], count: (name: Name) => number) =>
  Object.fromEntries(names.map((name) => [name, count(name)])) as Record<Name, number>;

export const countsOf = (signUps: ServerApplication[]): ApplicationCounts =>
  countEach(countedStatuses, (name) => signUps.filter(({ status }) => status === name).length);

interface Wanted {
  status?: ApplicationStatus[] | undefined;
  taskId?: string | undefined;
}

/** All of a worker's sign-ups, the newest first, as he is answered who asks for some of them */
export function listedSignUps(
  all: ServerApplication[],
  { status: wanted = [], taskId }: Wanted,
): Reply<typeof ListOwnApplications> {
  const chosen = all.filter(
    (signUp) =>
      (wanted.length === 0 || wanted.includes(signUp.status)) && (!taskId || signUp.taskId === taskId),
  );
  const open = chosen.filter(({ status }) => isOpenStatus(status));
  const over = chosen.filter(({ status }) => !isOpenStatus(status));
  const items = [...mostUrgentFirst(open, dueAt), ...over];
  return { items, nextBefore: null, applicationCounts: countsOf(all) };
}

/** Tells of each task what its viewer has done, by his sign-ups. */
export function workDone(signUps: ServerApplication[]) {
  const paid = signUps.filter(({ status }) => status === "approved");
  const projects = new Set(paid.map(({ taskSnapshot }) => projectKey(taskSnapshot.bountyName)));
  return ({ id, bountyName }: ServerTask, now: Date) => {
    const ofTask = paid.filter(({ taskId }) => taskId === id);
    const today = startOfChinaDay(now);
    return {
      total: ofTask.length,
      today: ofTask.filter(({ registeredAt }) => new Date(registeredAt) >= today).length,
      sameProject: projects.has(projectKey(bountyName)),
    };
  };
}

export const MOST_REJECTIONS = 3;
/** The same in words, and the corrections that it leaves */
export const REJECTIONS_IN_WORDS = "三次";
export const CORRECTIONS_IN_WORDS = "两次";

export const ONLY_APPEAL_LEFT = `${CORRECTIONS_IN_WORDS}复审机会已用完，只能申诉`;
export const TOO_EARLY_TO_APPEAL = `只有第${REJECTIONS_IN_WORDS}驳回后才能申诉`;

export const RESUBMIT_IN_TIME = `重新提交，逾期任务单将关闭。第${REJECTIONS_IN_WORDS}被驳回后仍有异议的，可以申诉。`;

export const RESUBMIT_TIME_OVER = `${RESUBMIT_HOURS}小时补交期限已过`;
export const APPEAL_TIME_OVER = `${APPEAL_HOURS}小时申诉期限已过`;

/** Why a proof comes too late, by what its deadline has made of the sign-up */
export const tooLateTexts = {
  expired: "提交时限已过，报名已取消，名额已退回",
  resubmit_expired: `${RESUBMIT_TIME_OVER}，本次任务单已关闭并释放名额`,
};

/** For who still corrects a proof that has been approved meanwhile */
export const paidText = (payoutCents: number | null) =>
  `该任务已审核通过，¥${yuanText(payoutCents ?? 0)} 已存入收益钱包，无需再提交`;

/** Why a member who has signed up for a task before may not sign up for it again now */
export function repeatFault(
  { repeatMode, repeatMax }: { repeatMode: RepeatMode; repeatMax: number },
  earlier: { status: ApplicationStatus; createdAt: Date }[],
  now: Date,
): string | null {
  const approvals = earlier.filter(({ status }) => status === "approved").length;
  const limit = repeatMode === "once" ? 1 : repeatMax;
  if (limit > 0 && approvals >= limit) return "该会员已完成过此任务";
  if (repeatMode !== "daily") return null;
  const today = startOfChinaDay(now);
  const givenUp = ["cancelled", "expired", "resubmit_expired"];
  const countsToday = earlier.some(
    ({ status, createdAt }) => createdAt >= today && !givenUp.includes(status),
  );
  return countsToday ? "该会员今日完成次数已达上限" : null;
}

interface Standing {
  status: ApplicationStatus;
  locked: boolean;
  rejectionCount: number;
  /** The deadline now running */
  dueAt: Date | null;
}

export function isOverdue({ dueAt }: Pick<Standing, "dueAt">, now: Date): boolean {
  return dueAt !== null && dueAt <= now;
}

/** What an event makes of a sign-up, or null when it cannot happen: after the deadline only `run_out` can. */
export function standingAfter(
  event: ApplicationEvent,
  application: Standing & ReviewPolicy,
  now: Date,
): Standing | null {
  const state =
    application.status === "member_rejected" && application.locked ? "locked" : application.status;
  const status = moves[state]?.[event];
  if (!status || isOverdue(application, now) !== (event === "run_out")) return null;

  const rejectionCount = Math.min(application.rejectionCount + (event === "reject" ? 1 : 0), MOST_REJECTIONS);
  if (status === "pending") {
    return { status, rejectionCount, locked: false, dueAt: reviewDeadline(now, application) };
  }
  if (status === "member_rejected") {
    const locked = rejectionCount === MOST_REJECTIONS;
    return { status, rejectionCount, locked, dueAt: addHours(now, locked ? APPEAL_HOURS : RESUBMIT_HOURS) };
  }
  return { status, rejectionCount, locked: status === "appealed", dueAt: null };
}
