import { deleteOldChallenges } from "./account/challenges";
import { addUpPastDays } from "./admin/finance/day-sums";
import type { Settings } from "./base/settings";
import { settleExpiredPayments } from "./commerce/settlement";
import type { Sweep } from "./database/sweep";
import { deleteUnusedFiles } from "./files/unused-files";
import { endAssessments } from "./growth/leaders";
import { closeMonths } from "./growth/month-closing";
import { endClaimWindows, payDueRewards } from "./growth/payouts";
import { tidyRunningBoards } from "./growth/rankings";
import { tellExpiredMembers } from "./holdings/memberships";
import { bookLapsedStock } from "./holdings/stock";
import { deleteOldAttempts } from "./http/attempts";
import { deleteOldReplies } from "./http/transact";
import { sendTextMessages } from "./messages/text-messages";
import { folderStorage } from "./outside/storage";
import { carryOutDeletions } from "./privacy/deletions";
import { runDuePlans } from "./promotion/plan-runs";
import { upholdLapsedTakedowns } from "./publisher/takedown";
import { pauseDueTasks } from "./publisher/timed-pauses";
import { closeLapsedTickets } from "./support/ticket";
import { pauseTasksOfClosedAccounts } from "./tasks/closed-publishers";
import { applyDeadlines } from "./tasks/deadlines";

/** Everything that comes due without anybody asking. */
export const sweeps = (settings: Settings): Sweep[] => [
  // First, because people watch the clock for these.
  pauseDueTasks,
  pauseTasksOfClosedAccounts,
  runDuePlans,
  deleteOldChallenges,
  deleteOldAttempts,
  deleteOldReplies,
  applyDeadlines,
  upholdLapsedTakedowns,
  bookLapsedStock,
  tellExpiredMembers,
  closeMonths,
  endClaimWindows,
  payDueRewards,
  endAssessments,
  tidyRunningBoards,
  closeLapsedTickets,
  addUpPastDays,
  deleteUnusedFiles(folderStorage(settings)),
];

/**
 * Services outside may be slow, and erasing a large publisher takes a minute. Each has rounds of its own: neither a
 * deadline nor another of these shall wait for it.
 */
export const longSweeps = (settings: Settings): Sweep[] => [
  sendTextMessages(settings),
  settleExpiredPayments(settings),
  carryOutDeletions(folderStorage(settings)),
];
