/*
 * Lets a publisher read and change the settings of his own task. A change locks the task, merges
 * the request into the stored settings, checks the result and writes it together with the columns
 * by which timed pauses act. Both routes answer through settingsReply and so give the same shape.
 */
import { eq } from "drizzle-orm";
import { MOST_QUICK_REPLIES, SHORTEST_AUTO_REPLY, TOO_MANY_QUICK_REPLIES } from "../../contract/choices";
import { ChangeTaskSettings, ReadTaskSettings, type TaskSettings } from "../../contract/publisher";
import { FORBIDDEN_WORDS_REFUSAL, hasForbiddenWord } from "../../rules/forbidden-words";
import { changedSettings } from "../../rules/task-settings";
import { clock, isoOrNull } from "../base/clock";
import { invalid } from "../base/refusal";
import { type Database, only, type Tx } from "../database/connection";
import { type Task, tasks } from "../database/schema";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { recordTaskOperation } from "../records/audit";
import { findOwnTask, lockOwnTask } from "../tasks/own-task";
import { ownDeadlinesFirst } from "./deadlines";
import { displayColumns } from "./timed-pauses";

export const taskSettingRoutes: Routes = async (app) => {
  answer(app, ReadTaskSettings, read(readSettings), ownDeadlinesFirst);
  answer(app, ChangeTaskSettings, transact(changeSettings), ownDeadlinesFirst);
};

async function readSettings(db: Database, { user, params }: Asked<typeof ReadTaskSettings>) {
  return { settings: settingsReply(await findOwnTask(db, params.id, user.id)) };
}

/** Settings are the publisher's own business: the task's version stays. */
async function changeSettings(tx: Tx, { user, params, body }: Asked<typeof ChangeTaskSettings>) {
  // The changes may come wrapped in a changes field or as the body itself.
  const { changes = body } = body;
  const task = await lockOwnTask(tx, params.id, user.id);
  const settings = changedSettings(task.settings, changes);
  const { privateNote, quickReplies, autoReply, displaySchedule } = settings;
  if (quickReplies.length > MOST_QUICK_REPLIES) throw invalid(TOO_MANY_QUICK_REPLIES);
  // Checked only if this request touches the auto reply, so a message stored earlier cannot block
  // a change to something else.
  if (changes.autoReply && autoReply.enabled) checkAutoReply(autoReply.message);
  // A time left out of the request keeps the stored one, while null clears it.
  const expiryPauseAt =
    changes.expiryPauseAt === undefined ? task.expiryPauseAt : timeAhead(changes.expiryPauseAt);
  // Undefined if the schedule is not part of the request; the spread below then leaves its columns
  // alone.
  const display = changes.displaySchedule && displayColumns(displaySchedule, clock.now());
  // The update is only built here and runs when it is awaited in the return, after a changed note
  // has been recorded.
  const changed = tx
    .update(tasks)
    .set({ settings, expiryPauseAt, ...display })
    .where(eq(tasks.id, task.id))
    .returning();
  if (privateNote !== task.settings.privateNote) {
    await recordTaskOperation(tx, task.id, "task-note", task.title, user.id);
  }
  return { settings: settingsReply(await only(changed)) };
}

function checkAutoReply(message: string) {
  if (message.length < SHORTEST_AUTO_REPLY) throw invalid(`自动回复至少填写${SHORTEST_AUTO_REPLY}个字`);
  if (hasForbiddenWord(message)) throw invalid(FORBIDDEN_WORDS_REFUSAL);
}

function timeAhead(iso: string | null): Date | null {
  if (iso === null) return null;
  const time = new Date(iso);
  // Written as a negation so that an unreadable date is refused too: its time is NaN, and
  // comparisons with that are false.
  if (!(time > clock.now() && time.getUTCFullYear() <= 9999)) throw invalid("到期暂停时间必须晚于当前时间");
  return time;
}

function settingsReply(task: Task): TaskSettings {
  // The autoReview at the end is a fixed answer and does not come from the stored settings.
  return {
    ...task.settings,
    expiryPauseAt: isoOrNull(task.expiryPauseAt),
    expiryPausedAt: isoOrNull(task.expiryPausedAt),
    recommendationUntil: isoOrNull(task.recommendationUntil),
    autoReview: { enabled: false, rule: "evidence_count_gte_1", action: "manual" },
  };
}
