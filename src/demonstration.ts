/*
 * Wires up the app that runs without a server: the tables of simulated answers are registered
 * first, then the sample user is signed in, kept ratings are shown and the deadlines start.
 */
import { addAnswers } from "./backend/demonstration";
import { showKeptRatings, taskAnswers } from "./marketplace/demonstration";
import { chatAnswers } from "./marketplace/demonstration-chat";
import { communityAnswers } from "./marketplace/demonstration-community";
import { startDeadlines } from "./marketplace/demonstration-review";
import { accountAnswers, signInSampleUser } from "./mine/demonstration";

/** What the build without a server has in its place. */
export function startDemonstration() {
  addAnswers(taskAnswers);
  addAnswers(chatAnswers);
  addAnswers(communityAnswers);
  addAnswers(accountAnswers);
  signInSampleUser();
  showKeptRatings();
  startDeadlines();
}
