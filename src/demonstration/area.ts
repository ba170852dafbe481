/*
 * Builds the one area object through which the app runs without a server: tables of simulated
 * answers, control actions, reads and host functions, all taken from the neighbouring modules.
 * Starting it hands the answer tables over first, then follows other tabs, signs the sample user
 * in and sets the clocks going. The host record is merged by spreading, so of two entries with the
 * same name the later one wins, and the three functions named singly come after the spreads.
 * Reading waits for one list per submission group through Promise.all, which rejects as soon as
 * one of them does.
 */
import type { Area } from "../client/area";
import { addAnswers } from "../client/demonstration";
import { groupNames, submissionList } from "../publisher/submissions";
import { accountAnswers, signInSampleUser } from "./account";
import { applicationAnswers, showKeptRatings } from "./applications";
import { chatActions, chatAnswers } from "./chat";
import { commerceAnswers } from "./commerce";
import { communityAnswers } from "./community";
import { discoverActions, discoverAnswers } from "./discover";
import { disputeAnswers } from "./disputes";
import { fileAnswers } from "./files";
import { growthAnswers } from "./growth";
import { followOtherTabs } from "./kept";
import { pauseActions } from "./pause-dialogs";
import { personalActions, personalAnswers } from "./personal";
import { planAnswers, runScheduledTops, startPlans } from "./plans";
import { platformOutcomes, startPublisherDeadlines } from "./platform";
import { promotionAnswers, promotionOutcomes } from "./promotion";
import { recordPublishOperation } from "./publish-quota";
import { centerAnswers } from "./publisher-center";
import { publishingAnswers } from "./publishing";
import { purchaseAnswers, purchaseOutcomes } from "./purchases";
import { outcomes, startDeadlines } from "./review";
import { settingsAnswers } from "./settings";
import { storeAnswers } from "./stores";
import { taskAnswers } from "./tasks";
import { walletAnswers } from "./wallet";
import { pauseExpiredTasks, workspaceAnswers } from "./workspace";

/** What the build without a server has in its place. */
export const demonstration: Area = {
  start: startDemonstration,
  // This area is listed first, so these take their controls from the other areas.
  actions: [...personalActions, ...discoverActions, ...pauseActions, ...chatActions],
  // Here they are few and cost no request, so a host finds the sign-ups before any list was opened.
  read: () => Promise.all(groupNames.map((group) => submissionList(undefined, group).read())),
  host: {
    ...outcomes,
    ...purchaseOutcomes,
    ...platformOutcomes,
    ...promotionOutcomes,
    korvelRecordPublishOperation: recordPublishOperation,
    korvelProcessExpiryPauses: pauseExpiredTasks,
    korvelProcessScheduledTops: runScheduledTops,
  },
};

/**
 * A hoisted function declaration, which is why the object above can name it before this line.
 */
function startDemonstration() {
  addAnswers(taskAnswers);
  addAnswers(applicationAnswers);
  addAnswers(disputeAnswers);
  addAnswers(fileAnswers);
  addAnswers(chatAnswers);
  addAnswers(communityAnswers);
  addAnswers(storeAnswers);
  addAnswers(discoverAnswers);
  addAnswers(accountAnswers);
  addAnswers(walletAnswers);
  addAnswers(personalAnswers);
  addAnswers(settingsAnswers);
  addAnswers(commerceAnswers);
  addAnswers(purchaseAnswers);
  addAnswers(centerAnswers);
  addAnswers(workspaceAnswers);
  addAnswers(promotionAnswers);
  addAnswers(planAnswers);
  addAnswers(publishingAnswers);
  addAnswers(growthAnswers);
  // From here on the steps act instead of registering, so a simulated request made while signing
  // in or by a timer comes after the answer tables were handed over.
  followOtherTabs();
  signInSampleUser();
  showKeptRatings();
  startDeadlines();
  startPublisherDeadlines();
  // The timer's handle is not kept, so the check runs once a second for as long as the page lives.
  // The host can call the same function between two ticks.
  setInterval(() => pauseExpiredTasks(), 1000);
  startPlans();
}
