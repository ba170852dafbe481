import type { Area } from "../backend/area";
import { addAnswers } from "../backend/demonstration";
import { accountAnswers, signInSampleUser } from "./account";
import { applicationAnswers, showKeptRatings } from "./applications";
import { chatAnswers } from "./chat";
import { commerceAnswers, commerceOutcomes } from "./commerce";
import { communityAnswers } from "./community";
import { disputeAnswers } from "./disputes";
import { fileAnswers } from "./files";
import { growthAnswers } from "./growth";
import { planAnswers, startPlans } from "./plans";
import { platformOutcomes, startPublisherDeadlines } from "./platform";
import { promotionAnswers, promotionOutcomes } from "./promotion";
import { centerAnswers } from "./publisher-center";
import { publishingAnswers } from "./publishing";
import { outcomes, startDeadlines } from "./review";
import { settingsAnswers } from "./settings";
import { taskAnswers } from "./tasks";
import { pauseExpiredTasks, workspaceAnswers } from "./workspace";

/** What the build without a server has in its place. */
export const demonstration: Area = {
  start: startDemonstration,
  host: { ...outcomes, ...commerceOutcomes, ...platformOutcomes, ...promotionOutcomes },
};

function startDemonstration() {
  addAnswers(taskAnswers);
  addAnswers(applicationAnswers);
  addAnswers(disputeAnswers);
  addAnswers(fileAnswers);
  addAnswers(chatAnswers);
  addAnswers(communityAnswers);
  addAnswers(accountAnswers);
  addAnswers(settingsAnswers);
  addAnswers(commerceAnswers);
  addAnswers(centerAnswers);
  addAnswers(workspaceAnswers);
  addAnswers(promotionAnswers);
  addAnswers(planAnswers);
  addAnswers(publishingAnswers);
  addAnswers(growthAnswers);
  signInSampleUser();
  showKeptRatings();
  startDeadlines();
  startPublisherDeadlines();
  setInterval(pauseExpiredTasks, 1000);
  startPlans();
}
