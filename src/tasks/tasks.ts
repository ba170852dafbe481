import type { Query } from "../../contract/endpoint";
import type { ListTasks, ServerTask } from "../../contract/tasks";
import { isAhead } from "../../rules/deadlines";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { isGone } from "../client/api-error";
import { paged } from "../client/paged";
import { refresh } from "../client/remote";
import { serverNow } from "../common/server-time";
import { redraw } from "../shell/redraw";
import { blockedTaskIds, hidesDone } from "./task-marks";

type OffersQuery = Pick<Query<typeof ListTasks>, "category" | "search" | "sort">;
const byScore: OffersQuery = {};
let chosen = byScore;

/** The tasks on offer, the best first. */
export const bestTasks = offers(() => byScore);
const chosenOffers = offers(() => chosen);

/** The tasks on offer as the worker has asked for them. While he asks for nothing, they are the best ones. */
export const chosenTasks = () => (Object.values(chosen).some(Boolean) ? chosenOffers : bestTasks);

export function chooseTasks(query: OffersQuery) {
  chosen = query;
  chosenOffers.forget();
  bestTasks.rewind();
  void refresh(chosenTasks());
}

const MOST_SUCCESSORS = 5;

/** A page of which the worker has done or hidden everything brings the next ones along, until one shows him a task. */
function offers(query: () => OffersQuery) {
  return paged(async ({ before }) => {
    const asked = query();
    let page = await readOffers(before, asked);
    for (let successors = 0; successors < MOST_SUCCESSORS; successors++) {
      if (!page.nextBefore || visible(page.items).length > 0 || asked !== query()) break;
      const { items, nextBefore } = await readOffers(page.nextBefore, asked);
      page = { items: [...page.items, ...items], nextBefore };
    }
    return page;
  });
}

export const readOffers = (before: string | undefined, query = byScore) =>
  readTasks(api("GET /tasks", { query: { ...query, limit: 100, before } }), ({ items }) => items);

/** What the lists show of it. A task that has changed its place between two pages is in both, and is shown once. */
export function visible(listed: ServerTask[]): ServerTask[] {
  const blocked = blockedTaskIds();
  return [...new Set(listed.map(asLastRead))].filter(
    (task) =>
      isOnOffer(task) && !blocked.has(task.id) && (isOwnTask(task) || !(hidesDone() && isDoneProject(task))),
  );
}

/** For when he has just hidden some, or it has only now become known which: there may be others behind them. */
export async function readOnIfNoneIsLeft() {
  const isUsedUp = ({ hasMore, items }: typeof bestTasks) => hasMore && visible(items).length === 0;
  readingOn++;
  redraw();
  await refresh(...[...new Set([bestTasks, chosenTasks()])].filter(isUsedUp));
  readingOn--;
  redraw();
}

let readingOn = 0;

/** Until then it is not known whether there are none. */
export const isReadingOn = () => readingOn > 0;

export async function syncPublicTasks() {
  await Promise.all([bestTasks.read(), chosenTasks() === chosenOffers && chosenOffers.read()]);
  const first = bestTasks.first?.items.map(({ id }) => id) ?? [];
  indexes = new Map([...new Set([...first, ...indexes.keys()])].map((id, index) => [id, index]));
}

/** Every task that a screen may open, on offer or not: sign-ups, views and stores name others too. */
const known = new Map<string, { task: ServerTask; askedAs: number }>();
/** Counts the reads, whose replies may overtake each other, or come when the user is another one. */
let asked = 0;
let forgottenAt = 0;

export function taskById(id: string): ServerTask | undefined {
  return known.get(id)?.task;
}

/** Host pages name a task by its index among all known, the best first. It holds until the next synchronisation. */
let indexes = new Map<string, number>();

export function taskAt(index: unknown): ServerTask | undefined {
  return /^\d+$/.test(String(index)) ? taskById([...indexes.keys()][Number(index)] ?? "") : undefined;
}

export const taskIndexOf = (id: string) => indexes.get(id) ?? -1;

/** Gives the reply to a request that has just gone out, and takes note of the tasks in it. */
export async function readTasks<Reply>(request: Promise<Reply>, tasksOf: (reply: Reply) => ServerTask[]) {
  const number = ++asked;
  const reply = await request;
  if (number > forgottenAt) rememberTasks(tasksOf(reply), number);
  return reply;
}

/** Reads one task anew, also one that is no longer on offer. */
export async function syncTask(id: string) {
  try {
    await readTasks(api("GET /tasks/:id", { id }), ({ task }) => [task]);
  } catch (error) {
    // The server shows a task that it has taken down to nobody but those who work on it.
    const task = taskById(id);
    if (task && isGone(error)) rememberTasks([{ ...task, status: "violated", availableSlots: 0 }], asked);
    throw error;
  } finally {
    redraw();
  }
}

/** Without the number of a read they are copies of unknown age, and give way to every read. */
export function rememberTasks(tasks: ServerTask[], askedAs = 0) {
  for (const task of tasks) {
    if (askedAs >= (known.get(task.id)?.askedAs ?? 0)) known.set(task.id, { task, askedAs });
    if (!indexes.has(task.id)) indexes.set(task.id, indexes.size);
  }
}

export function forgetTasks() {
  forgottenAt = asked;
  known.clear();
  indexes.clear();
}

/** A listed task as it was last read, wherever that was. */
export const asLastRead = (task: ServerTask) => taskById(task.id) ?? task;

export const isOnOffer = (task: ServerTask) => task.status === "active" && task.availableSlots > 0;

/** The task hides itself from workers who have already done one of the same project. */
export function isDoneProject(task: ServerTask): boolean {
  return task.hideSameBountyAfterCompletion && task.viewerDone?.sameProject === true;
}

export const isOwnTask = ({ publisherId }: ServerTask) => publisherId !== "" && publisherId === ownUserId();
export const isQuick = (task: ServerTask) => task.expeditedReview || task.reviewMode === "quick";
export const isTopped = (task: ServerTask) => isAhead(task.toppedUntil, serverNow());
