import { deleteOldChallenges } from "./account/challenges";
import { ownWriteRoutes } from "./account/own-writes";
import { passwordChangeRoutes } from "./account/password-change";
import { payoutBindingRoutes } from "./account/payout-bindings";
import { phoneChangeRoutes } from "./account/phone-change";
import { phoneProofRoutes } from "./account/phone-proof";
import { preferenceRoutes } from "./account/preferences";
import { profileRoutes } from "./account/profile";
import { realNameRoutes } from "./account/real-name";
import { registrationRoutes } from "./account/registration";
import { sessionListRoutes } from "./account/session-list";
import { signInRoutes } from "./account/sign-in";
import { systemConfigRoutes } from "./account/system-config";
import { wechatBindingRoutes } from "./account/wechat-binding";
import { accountReviewRoutes } from "./admin/account-reviews";
import { appealRoutes } from "./admin/appeals";
import { timelineRoutes } from "./admin/audit-timeline";
import { catalogEditingRoutes } from "./admin/configuration/catalog";
import { contentEditingRoutes } from "./admin/configuration/content";
import { systemEditingRoutes } from "./admin/configuration/system";
import { dispositionRoutes } from "./admin/dispositions";
import { bookRoutes } from "./admin/finance/books";
import { addUpPastDays } from "./admin/finance/day-sums";
import { financeSummaryRoutes } from "./admin/finance/summary";
import { healthRoutes } from "./admin/health";
import { membershipAdjustmentRoutes } from "./admin/holdings/memberships";
import { stockAdjustmentRoutes } from "./admin/holdings/stock";
import { listingRoutes } from "./admin/listings";
import { adminNoticeRoutes } from "./admin/notices";
import { overviewRoutes } from "./admin/overview";
import { reportReviewRoutes } from "./admin/reports";
import { searchRoutes } from "./admin/search";
import { takedownRoutes } from "./admin/takedowns";
import { taskDirectoryRoutes } from "./admin/tasks";
import { userDirectoryRoutes } from "./admin/users";
import { withdrawalReviewRoutes } from "./admin/withdrawals";
import { activityRoutes } from "./commerce/activities";
import { catalogRoutes } from "./commerce/catalog";
import { orderRoutes } from "./commerce/orders";
import { ownCommerceRoutes } from "./commerce/own-commerce";
import { paymentRoutes } from "./commerce/payments";
import { gameTrialRoutes } from "./content/game-trials";
import { homeConfigurationRoutes } from "./content/home-configuration";
import { publishedTextRoutes } from "./content/published-texts";
import type { Sweep } from "./database/sweep";
import { downloadRoutes } from "./files/downloads";
import { uploadRoutes } from "./files/uploads";
import { friendRoutes } from "./growth/friends";
import { invitedRoutes } from "./growth/invited";
import { inviteRoutes } from "./growth/invites";
import { endAssessments, leaderRoutes } from "./growth/leaders";
import { milestoneRoutes } from "./growth/milestones";
import { benefitRoutes } from "./growth/missions";
import { closeMonths } from "./growth/month-closing";
import { endClaimWindows, payDueRewards } from "./growth/payouts";
import { tidyRunningBoards } from "./growth/rankings";
import { redPacketRoutes } from "./growth/red-packets";
import { rewardBoardRoutes } from "./growth/reward-boards";
import { subsidyRoutes } from "./growth/subsidies";
import { tellExpiredMembers } from "./holdings/memberships";
import { bookLapsedStock } from "./holdings/stock";
import type { Routes } from "./http/answer";
import { deleteOldAttempts } from "./http/attempts";
import { deleteOldReplies } from "./http/transact";
import { conversationRoutes } from "./messages/conversations";
import { notificationRoutes } from "./messages/notifications";
import { reportRoutes } from "./messages/reports";
import { threadRoutes } from "./messages/thread";
import { dataCopyRoutes } from "./privacy/data-copies";
import { deletionRoutes } from "./privacy/deletions";
import { privacyRoutes } from "./privacy/privacy-record";
import { boostRoutes } from "./promotion/boosts";
import { runDuePlans } from "./promotion/plan-runs";
import { planRoutes } from "./promotion/plans";
import { exportRoutes } from "./publisher/exports";
import { figureRoutes } from "./publisher/figures";
import { operationRoutes } from "./publisher/operations";
import { ownTaskRoutes } from "./publisher/own-tasks";
import { publishingRoutes } from "./publisher/publishing";
import { reviewRoutes } from "./publisher/review";
import { submissionListRoutes } from "./publisher/submission-lists";
import { upholdLapsedTakedowns } from "./publisher/takedown";
import { taskSettingRoutes } from "./publisher/task-settings";
import { pauseDueTasks } from "./publisher/timed-pauses";
import { violationRoutes } from "./publisher/violations";
import { blacklistRoutes } from "./social/blacklist";
import { commentRoutes } from "./social/comments";
import { postRoutes } from "./social/posts";
import { storeRoutes } from "./social/stores";
import { ownTicketRoutes } from "./support/own-tickets";
import { staffReadRoutes } from "./support/staff-reads";
import { staffWriteRoutes } from "./support/staff-writes";
import { closeLapsedTickets } from "./support/ticket";
import { applyDeadlines } from "./tasks/deadlines";
import { disputeRoutes } from "./tasks/disputes";
import { ownApplicationRoutes } from "./tasks/own-applications";
import { projectNameRoutes } from "./tasks/project-names";
import { signUpRoutes } from "./tasks/sign-up";
import { submissionRoutes } from "./tasks/submission";
import { taskListRoutes } from "./tasks/task-list";
import { taskMarkRoutes } from "./tasks/task-marks";
import { transferRoutes } from "./wallet/transfers";
import { walletRoutes } from "./wallet/wallet";
import { withdrawalRoutes } from "./wallet/withdrawals";

/** The groups of endpoints, by folder. Each lists its own at the top of its file. */
export const routes: Routes[] = [
  // account
  phoneProofRoutes,
  registrationRoutes,
  signInRoutes,
  sessionListRoutes,
  ownWriteRoutes,
  passwordChangeRoutes,
  phoneChangeRoutes,
  systemConfigRoutes,
  profileRoutes,
  preferenceRoutes,
  payoutBindingRoutes,
  realNameRoutes,
  wechatBindingRoutes,
  // admin
  overviewRoutes,
  searchRoutes,
  adminNoticeRoutes,
  userDirectoryRoutes,
  dispositionRoutes,
  taskDirectoryRoutes,
  accountReviewRoutes,
  appealRoutes,
  listingRoutes,
  takedownRoutes,
  reportReviewRoutes,
  withdrawalReviewRoutes,
  timelineRoutes,
  healthRoutes,
  catalogEditingRoutes,
  contentEditingRoutes,
  systemEditingRoutes,
  bookRoutes,
  financeSummaryRoutes,
  stockAdjustmentRoutes,
  membershipAdjustmentRoutes,
  // commerce
  activityRoutes,
  catalogRoutes,
  orderRoutes,
  ownCommerceRoutes,
  paymentRoutes,
  // content
  publishedTextRoutes,
  homeConfigurationRoutes,
  gameTrialRoutes,
  // files
  uploadRoutes,
  downloadRoutes,
  // growth
  inviteRoutes,
  invitedRoutes,
  friendRoutes,
  redPacketRoutes,
  milestoneRoutes,
  leaderRoutes,
  subsidyRoutes,
  rewardBoardRoutes,
  benefitRoutes,
  // messages
  conversationRoutes,
  threadRoutes,
  reportRoutes,
  notificationRoutes,
  // privacy
  privacyRoutes,
  dataCopyRoutes,
  deletionRoutes,
  // promotion
  boostRoutes,
  planRoutes,
  // publisher
  publishingRoutes,
  operationRoutes,
  violationRoutes,
  ownTaskRoutes,
  figureRoutes,
  taskSettingRoutes,
  exportRoutes,
  submissionListRoutes,
  reviewRoutes,
  // social
  storeRoutes,
  blacklistRoutes,
  postRoutes,
  commentRoutes,
  // support
  ownTicketRoutes,
  staffReadRoutes,
  staffWriteRoutes,
  // tasks
  taskListRoutes,
  signUpRoutes,
  ownApplicationRoutes,
  submissionRoutes,
  disputeRoutes,
  taskMarkRoutes,
  projectNameRoutes,
  // wallet
  walletRoutes,
  transferRoutes,
  withdrawalRoutes,
];

/** Every deadline that comes due without anybody asking. */
export const sweeps: Sweep[] = [
  // First, because people watch the clock for these.
  pauseDueTasks,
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
