/*
 * Answers the task list and single-task requests from the sample tasks and the user's published
 * ones. Both answers pass each task through `asItStands`, which reads the sign-ups and the account
 * and returns a copy, so slots and counts are worked out at every read and not written back to the
 * stored task.
 */
import type { ServerApplication } from "../../contract/applications";
import type { Reply } from "../../contract/endpoint";
import type { ListTasks, ReadTask, ServerTask } from "../../contract/tasks";
import { workDone } from "../../rules/applications";
import { hallPage } from "../../rules/hall-order";
import type { SimulatedRequest } from "../client/demonstration";
import { isOpen } from "../tasks/applications";
import { isOnOffer } from "../tasks/tasks";
import { accountRecord, sampleUser } from "./account";
import { ownTaskOf, published } from "./publisher";
import { sampleFigures } from "./sample-figures";
import { demonstrationTasks } from "./sample-tasks";
import { workflow } from "./workflow";

/** The task hall without a server. */
export const taskAnswers = {
  "GET /tasks": listTasks,
  "GET /tasks/:id": ({ id }: SimulatedRequest<typeof ReadTask>): Reply<typeof ReadTask> => ({
    task: asItStands(storedTask(id)),
  }),
};

/** Also the own ones that are not on offer */
export const allTasks = () => [...demonstrationTasks, ...published().tasks];

/**
 * Samples are searched first; `ownTaskOf` is asked only for an id that no sample has.
 */
export function storedTask(id: string): ServerTask {
  return demonstrationTasks.find((task) => task.id === id) ?? ownTaskOf(id);
}

/**
 * The `isOnOffer` filter covers the published tasks alone; samples are listed whatever their
 * state.
 */
export const tasksNow = () => [...demonstrationTasks, ...published().tasks.filter(isOnOffer)].map(asItStands);

function listTasks({ query }: SimulatedRequest): Reply<typeof ListTasks> {
  const weightOf = ({ id }: ServerTask) => sampleFigures(id)[2];
  return { items: hallPage(tasksNow(), Object.fromEntries(query), Date.now(), weightOf), nextBefore: null };
}

/** The task with what the worker's own sign-ups have made of its slots, and his own under his present name. */
export function asItStands(task: ServerTask): ServerTask {
  const { applications } = workflow();
  const { displayName, avatarUrl } = accountRecord();
  // With 10 slots and 4 completions stored, one approved sign-up and two others that `isOpen`
  // accepts give 10 - 1 - 2 = 7 slots and 4 + 1 = 5 completions.
  const own = applications.filter(({ taskId }) => taskId === task.id);
  const isPaid = ({ status }: ServerApplication) => status === "approved";
  const paid = own.filter(isPaid);
  return {
    ...task,
    ...(task.publisherId === sampleUser.id && {
      publisherDisplayName: displayName,
      publisherAvatarUrl: avatarUrl,
    }),
    availableSlots: task.availableSlots - paid.length - own.filter(isOpen).length,
    completedCount: task.completedCount + paid.length,
    viewerDone: workDone(applications)(task, new Date()),
  };
}
