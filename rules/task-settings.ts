/*
 * Merges a publisher's changes into a task's settings. What the changes leave out keeps its old
 * value, and the result is built name by name, so unknown keys fall away.
 */
import type { Body } from "../contract/endpoint";
import type { ChangeTaskSettings, TaskSettings } from "../contract/publisher";

type Kept = Pick<TaskSettings, "privateNote" | "quickReplies" | "autoReply" | "displaySchedule">;

/** The settings with what was changed of them, and nothing else that was sent along. */
export function changedSettings(kept: Kept, changes: Body<typeof ChangeTaskSettings>): Kept {
  const { privateNote = kept.privateNote, quickReplies = kept.quickReplies } = changes;
  const { addedReplies = [], removedReplies = [] } = changes;
  // Removals come first: a reply that is both removed and added stays, but moves to the end.
  const left = quickReplies.filter((reply) => !removedReplies.includes(reply));
  const autoReply = { ...kept.autoReply, ...changes.autoReply };
  const { enabled, mode, start, end } = { ...kept.displaySchedule, ...changes.displaySchedule };
  return {
    privateNote,
    quickReplies: [...new Set([...left, ...addedReplies])],
    autoReply: { enabled: autoReply.enabled, message: autoReply.message },
    displaySchedule: { enabled, mode, start, end },
  };
}
