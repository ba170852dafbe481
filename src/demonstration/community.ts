/*
 * Answers requests for platform content and for the user's own marks: favourites, blocked tasks
 * and viewed tasks. Content is filtered from the starting data on each request and gets new ids
 * every time, so an id from one answer is not found in the next. The marks live in three kept
 * stores, and the lists of favourites and blocks are made by filtering the current tasks against
 * them. The stores are declared below the answers, which works because the answers touch them only
 * when a request is handled.
 */
import type { ListContent } from "../../contract/content";
import type { Reply } from "../../contract/endpoint";
import type { ReadHomeConfig } from "../../contract/home";
import type {
  AddFavorite,
  BlockTask,
  ListFavorites,
  ListTaskBlocks,
  ListTaskViews,
  RecordTaskView,
  ServerTask,
  TaskView,
  ViewSource,
} from "../../contract/tasks";
import { addHours } from "../../rules/deadlines";
import { firstAnnouncements, firstHomeConfiguration } from "../../rules/home";
import { announcements } from "../../server/starting-data/announcements";
import { publisherAnnouncements } from "../../server/starting-data/publisher-announcements";
import { publishedRules } from "../../server/starting-data/rules";
import { newId, type SimulatedRequest } from "../client/demonstration";
import { keptList, keptMarks } from "./kept";
import { demonstrationTasks } from "./sample-tasks";
import { allTasks, storedTask } from "./tasks";

/** What the platform and others show, and what the user marks of it, without a server. */
export const communityAnswers = {
  "GET /ui/home-config": (): Reply<typeof ReadHomeConfig> => ({
    config: {
      ...firstHomeConfiguration,
      announcementEntry: { enabled: true, items: firstAnnouncements },
    },
  }),
  "GET /content": ({ query }: SimulatedRequest): Reply<typeof ListContent> => ({
    // The publishers' own come first, and once.
    items: [...new Set([...publisherAnnouncements, ...announcements, ...publishedRules])]
      .filter(({ type }) => type === query.get("type"))
      .filter(({ slug }) => slug === (query.get("slug") ?? slug))
      .filter(
        ({ audience = "all" }) => audience === "all" || audience === (query.get("audience") ?? audience),
      )
      .map(({ audience = "all", summary = "", publishedAt, ...text }) => ({
        ...text,
        id: newId<"content">(),
        audience,
        summary,
        publishedAt: publishedAt.toISOString(),
      })),
    nextBefore: null,
  }),

  "GET /task-favorites/mine": ({
    query,
  }: SimulatedRequest<typeof ListFavorites>): Reply<typeof ListFavorites> => ({
    items: allTasks()
      .filter(({ id }) => favorites.has(id) && id === (query.get("taskId") ?? id))
      .map(withTaskId),
    nextBefore: null,
    total: favorites.all().length,
  }),
  "PUT /tasks/:id/favorite": ({ id }: SimulatedRequest<typeof AddFavorite>) => favorites.add(id),
  "DELETE /tasks/:id/favorite": ({ id }: SimulatedRequest<typeof AddFavorite>) => favorites.remove(id),
  "GET /task-blocks/mine": (): Reply<typeof ListTaskBlocks> => ({
    items: allTasks()
      .filter(({ title }) => blockedTitles.has(title))
      .map(withTaskId),
  }),
  "PUT /tasks/:id/block": ({ id }: SimulatedRequest<typeof BlockTask>) =>
    blockedTitles.add(storedTask(id).title),
  "GET /task-views/mine": (): Reply<typeof ListTaskViews> => ({ items: views.read() }),
  "POST /tasks/:id/views": recordView,

  "GET /support/tickets": () => ({ items: [], total: 0 }),
  "GET /official-activities": () => ({ items: [] }),
  "GET /game-trials/providers": () => ({ items: [] }),

  "GET /notifications": () => ({ items: [], nextBefore: null }),
  "POST /notifications/read-all": () => ({ updatedCount: 0 }),
  "GET /notifications/unread-count": () => ({ count: 0 }),
  "GET /official-messages": () => ({ items: [], unreadCount: 0 }),
};

/**
 * Holds task ids, whereas the blocks below hold titles.
 */
const favorites = keptMarks("korvel-demonstration-favorites");
/**
 * Blocking goes by title, so one mark covers each task with the same title.
 */
const blockedTitles = keptMarks("korvel-blocked-task-titles");
/**
 * The samples are passed as a function, not as a list, so their times are counted from the moment
 * it is run.
 */
const views = keptList("korvel-demonstration-views", sampleViews);

/**
 * These lists give the task's id a second time as taskId, beside the id that the task already has.
 */
const withTaskId = (task: ServerTask) => ({ ...task, taskId: task.id });

function recordView({ id, body: { source } }: SimulatedRequest<typeof RecordTaskView>) {
  // Drops an earlier view of the same task, so that seeing it again moves it to the front instead
  // of listing it twice.
  const others = views.read().filter(({ taskId }) => taskId !== id);
  views.write([viewOf(storedTask(id), source, new Date()), ...others]);
}

/**
 * Copies the fields by value, so a view keeps the title, status and reward that the task had when
 * it was seen.
 */
function viewOf(task: ServerTask, source: ViewSource, at: Date): TaskView {
  const { id: taskId, title, category, bountyName, status, unitRewardMicros } = task;
  return {
    taskId,
    title,
    category,
    bountyName,
    status,
    unitRewardMicros,
    source,
    viewedAt: at.toISOString(),
  };
}

function sampleViews(): TaskView[] {
  // Positions count from 0: [9, 0.2, "task_hall"] is the tenth sample task, seen 12 minutes ago.
  // The newest stands first, the order that recordView keeps.
  const seen: [position: number, hoursAgo: number, source: ViewSource][] = [
    [9, 0.2, "task_hall"],
    [0, 0.9, "home_recommendation"],
    [2, 2, "publisher_store"],
    [10, 3.5, "task_hall"],
    [6, 25, "home_recommendation"],
    [3, 28, "task_hall"],
  ];
  // The cast hides a missing task. The highest position is 10, so with fewer than eleven sample
  // tasks viewOf would throw on undefined.
  return seen.map(([position, hoursAgo, source]) =>
    viewOf(demonstrationTasks[position] as ServerTask, source, addHours(new Date(), -hoursAgo)),
  );
}
