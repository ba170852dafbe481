/*
 * Checks that a quick review's minutes run only from 07:00 to 23:00 in China, and that other
 * reviews run through the night.
 */
import { expect, test } from "vitest";
import { chinaMinute } from "./china-time";
import { reviewDeadline } from "./deadlines";

// In the first row two of the five minutes fit before 23:00, and the other three run from 07:00:
// due at 07:03.
test.each([
  { submitted: "2026-08-25T22:58:00+08:00", minutes: 5, quick: true, due: "2026-08-26 07:03" },
  { submitted: "2026-08-25T03:00:00+08:00", minutes: 60, quick: true, due: "2026-08-25 08:00" },
  { submitted: "2026-08-25T23:30:00+08:00", minutes: 30, quick: true, due: "2026-08-26 07:30" },
  { submitted: "2026-08-25T12:00:00+08:00", minutes: 60, quick: true, due: "2026-08-25 13:00" },
  { submitted: "2026-08-25T22:58:00+08:00", minutes: 120, quick: false, due: "2026-08-26 00:58" },
])(
  "proof of $submitted with $minutes minutes (quick: $quick) is due at $due",
  ({ submitted, minutes, quick, due }) => {
    const deadline = reviewDeadline(new Date(submitted), { quickReview: quick, reviewMinutes: minutes });
    expect(`${chinaMinute(deadline)}`).toBe(due);
  },
);
