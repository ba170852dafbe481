import { deleteOldChallenges } from "./account/challenges";
import { addUpPastDays } from "./admin/finance/day-sums";
import type { Sweep } from "./database/sweep";
import { endAssessments } from "./growth/leaders";
import { closeMonths } from "./growth/month-closing";
import { endClaimWindows, payDueRewards } from "./growth/payouts";
import { tidyRunningBoards } from "./growth/rankings";
import { tellExpiredMembers } from "./holdings/memberships";
import { bookLapsedStock } from "./holdings/stock";
import { deleteOldAttempts } from "./http/attempts";
import { deleteOldReplies } from "./http/transact";
import { runDuePlans } from "./promotion/plan-runs";
import { upholdLapsedTakedowns } from "./publisher/takedown";
import { pauseDueTasks } from "./publisher/timed-pauses";
import { closeLapsedTickets } from "./support/ticket";
import { pauseTasksOfClosedAccounts } from "./tasks/closed-publishers";
import { applyDeadlines } from "./tasks/deadlines";

/** Every deadline that comes due without anybody asking. */
export const sweeps: Sweep[] = [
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
];
