// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { getApplicationRatings, publisherRatingSummary, setApplicationRatings } from "./ratings";

/**
 * The defaults make a rating that counts: index 0 is a valid publisher position, and publisher "p"
 * is the one that the summary is asked for.
 */
const rating = (applicationId: string, stars: number, more = {}) => ({
  applicationId,
  publisherIndex: 0,
  publisherId: "p",
  stars,
  ...more,
});

// With 5, 4 and 1 stars two of three are good, and 666.67 tenths round to 667, hence "66.7%".
// "100%" without a decimal stands only for no counted rating at all. "REVOKED" is left out because
// the status is put in lower case on the way in.
test.each([
  ["without ratings", [], "100%"],
  ["one good of two", [rating("a", 5), rating("b", 3)], "50.0%"],
  ["two good of three", [rating("a", 5), rating("b", 4), rating("c", 1)], "66.7%"],
  ["a revoked one does not count", [rating("a", 5), rating("b", 1, { status: "REVOKED" })], "100.0%"],
  ["another publisher's neither", [rating("a", 4), rating("b", 1, { publisherId: "q" })], "100.0%"],
])("a publisher's share of good ratings: %s", (_case, items, label) => {
  // Setting clears the former ratings first, so no case sees those of the one before.
  setApplicationRatings(items);
  expect(publisherRatingSummary(0, "p").label).toBe(label);
});

test("a host's ratings are taken only when whole, by sign-up, with three tags at most", () => {
  const tags = ["一", "二", "三", "四"];
  // Only x gets through: 6 and 4.5 are not among the whole stars 1 to 5, and w names no sign-up.
  setApplicationRatings({
    x: rating("a", 5, { tags }),
    y: rating("b", 6),
    z: rating("c", 4.5),
    w: rating("", 5),
  });
  expect(getApplicationRatings()).toMatchObject([{ applicationId: "a", tags: ["一", "二", "三"] }]);
});
