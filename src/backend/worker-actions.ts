/*
 * Signs the user up for the task on the detail screen. The action applies while no application for
 * that task is known; the run then stops early without a task, without a session, or when the
 * project counts as done. Only after these checks does the one keyed write go out, followed by a
 * fresh read of tasks and applications.
 */
import type { SignUp } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import { applicationOf, isDoneProject, syncApplications } from "../marketplace/applications";
import { openTask } from "../marketplace/detail-screen";
import { syncPublicTasks } from "../marketplace/tasks";
import { notify } from "../shell/toast";
import type { Action } from "./actions";
import { api } from "./api";
import { keyedWrite } from "./keyed-writes";
import { session } from "./session";
import { showAuth } from "./sign-in-gate";

/** What a worker does with tasks. */
export const workerActions: Action[] = [
  { control: ".detail-apply", when: () => !isSignedUp(openTask()), run: () => signUpFor(openTask()) },
];

/**
 * No open task counts as not signed up, so the action still applies and `signUpFor` returns
 * without a message.
 */
const isSignedUp = (task: ServerTask | undefined) =>
  task !== undefined && applicationOf(task.id) !== undefined;

async function signUpFor(task: ServerTask | undefined) {
  if (!task) return;
  if (!session()) return showAuth("请先登录后再报名");
  if (isDoneProject(task)) return notify("已完成过同类任务");
  try {
    await keyedWrite(
      { prefix: "acquire-task", scope: [task.id], version: task.version },
      (idempotencyKey, expectedTaskVersion) =>
        api<typeof SignUp>(`/tasks/${task.id}/applications`, {
          method: "POST",
          body: { expectedTaskVersion, idempotencyKey },
        }),
    );
  } finally {
    // After a refusal too: it mostly means that the task has changed meanwhile.
    await Promise.allSettled([syncPublicTasks(), syncApplications()]);
  }
  // A failed write passes through `finally` and never gets here, while `allSettled` keeps a failed
  // sync from hiding this success.
  notify("报名成功，记录已写入后端");
}
