/*
 * Runs the reputation score through a table of ratings, each case named by its own numbers.
 */
import { expect, test } from "vitest";
import { reputationScore } from "./reputation";

// 2 of 3 is 66.67, kept as 66.7; 110 and −10 stop at 100 and 0.
test.each([
  { ratings: 0, goodRatings: 0, reputationAdjust: 0, score: 100 },
  { ratings: 3, goodRatings: 2, reputationAdjust: 0, score: 66.7 },
  { ratings: 3, goodRatings: 2, reputationAdjust: -5, score: 61.7 },
  { ratings: 1, goodRatings: 1, reputationAdjust: 10, score: 100 },
  { ratings: 10, goodRatings: 1, reputationAdjust: -20, score: 0 },
])(
  "$goodRatings good of $ratings ratings, corrected by $reputationAdjust: $score%",
  ({ score, ...ratings }) => {
    expect(reputationScore(ratings)).toBe(score);
  },
);
