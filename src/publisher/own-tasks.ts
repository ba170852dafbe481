import type { ApplicationExport } from "../../contract/exports";
import type { SchedulePlan } from "../../contract/promotion";
import type { TaskSettings } from "../../contract/publisher";
import type { OwnTask, TaskStatus } from "../../contract/tasks";
import { isAhead } from "../../rules/deadlines";
import { promotionObstacle } from "../../rules/promotion";
import { type Remote, remote } from "../client/remote";
import { closest } from "../common/dom";
import { serverNow } from "../common/server-time";
import { dateTimeText } from "../common/time-text";
import { redraw } from "../shell/redraw";
import { readOne } from "./basic-server";

/** The user's own tasks as last told, by whichever list or write. */
const known = new Map<string, { task: OwnTask; askedAt: number }>();
const sources = new Map<string, Remote<null>>();

/** What a task's tools have read or saved last. Each tool reads anew when it opens: this is kept for hosts. */
export interface ToolData {
  settings?: TaskSettings;
  topPlans?: SchedulePlan[];
  refreshPlans?: SchedulePlan[];
  exports?: ApplicationExport[];
}

const toolData = new Map<string, ToolData>();

export const toolDataOf = (id: string): ToolData => toolData.get(id) ?? {};

export const keptToolData = () => [...toolData.values()];

export const keepToolData = (id: string, read: ToolData) => toolData.set(id, { ...toolDataOf(id), ...read });

/** Replies overtake each other: of two words about a task, the one asked for later holds. */
let clock = 0;
let forgottenAt = 0;

export const ownTask = (id: string | undefined) => known.get(id ?? "")?.task;

export const knownOwnTasks = () => [...known.values()].map(({ task }) => task);

/** The task that a control names, or the card in which it stands. */
export const taskOf = (control: HTMLElement) => ownTask(closest(control, "[data-task-id]")?.dataset.taskId);

/** Takes over what the reply to a write has told. */
export function takeOwnTask(task: OwnTask, askedAt = ++clock) {
  if (askedAt < (known.get(task.id)?.askedAt ?? forgottenAt)) return;
  known.set(task.id, { task, askedAt });
  redraw();
}

/** Takes over the tasks of a reply that is on its way. */
export async function readOwnTasks<Reply>(request: Promise<Reply>, tasksOf: (reply: Reply) => OwnTask[]) {
  const askedAt = ++clock;
  const reply = await request;
  for (const task of tasksOf(reply)) takeOwnTask(task, askedAt);
  return reply;
}

export async function readOwnTask(id: string): Promise<OwnTask> {
  await readOwnTasks(readOne(id), (task) => (task ? [task] : []));
  const task = ownTask(id);
  if (!task) throw new Error("任务不存在");
  return task;
}

/** For a view about one task: its `read`, and what `whenRead` draws until the task is known. */
export function ownTaskSource(id: string) {
  const source = sources.get(id) ?? remote(() => readOwnTask(id).then(() => null), null);
  sources.set(id, source);
  return { isRead: known.has(id), problem: source.problem, read: source.read };
}

export function dropOwnTask(id: string) {
  known.delete(id);
  redraw();
}

export function forgetOwnTasks() {
  known.clear();
  sources.clear();
  toolData.clear();
  forgottenAt = ++clock;
}

type Standing = Pick<OwnTask, "status" | "hiddenUntil">;

/** Nobody can see or take it at this hour, by its publisher's own settings. */
export const isHidden = ({ hiddenUntil }: Standing) => isAhead(hiddenUntil ?? null, serverNow());

/** "08:00 起展示": the hours begin within a day. */
export const hiddenText = ({ hiddenUntil }: Standing) => `${dateTimeText(hiddenUntil).slice(11)} 起展示`;

/** Why nobody would see what stock is spent on now */
export const promotionProblem = (task: OwnTask) => promotionObstacle(task, !isHidden(task));

/** A newer server may know more of them. */
export const statusText = (task: Standing) =>
  isHidden(task) ? "暂不展示" : (statusTexts[task.status] ?? task.status);

export const statusTexts: Record<TaskStatus, string> = {
  draft: "草稿",
  platform_review: "待上架",
  active: "展示中",
  paused: "已暂停",
  rejected: "审核失败",
  ended: "已下架",
  violated: "违规下架",
};
