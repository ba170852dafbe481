import type { Area } from "../backend/area";
import { addAnswers } from "../backend/demonstration";
import { accountAnswers, signInSampleUser } from "./account";
import { chatAnswers } from "./chat";
import { commerceAnswers, commerceOutcomes } from "./commerce";
import { communityAnswers } from "./community";
import { platformOutcomes, startPublisherDeadlines } from "./platform";
import { centerAnswers } from "./publisher-center";
import { outcomes, startDeadlines } from "./review";
import { showKeptRatings, taskAnswers } from "./tasks";

/** What the build without a server has in its place. */
export const demonstration: Area = {
  start: startDemonstration,
  host: { ...outcomes, ...commerceOutcomes, ...platformOutcomes },
};

function startDemonstration() {
  addAnswers(taskAnswers);
  addAnswers(chatAnswers);
  addAnswers(communityAnswers);
  addAnswers(accountAnswers);
  addAnswers(commerceAnswers);
  addAnswers(centerAnswers);
  signInSampleUser();
  showKeptRatings();
  startDeadlines();
  startPublisherDeadlines();
}
