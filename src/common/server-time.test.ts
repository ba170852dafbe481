/*
 * Checks that one reply's `Date` header brings a wrong clock to within half the uncertain span of
 * the server's.
 */
import { expect, test, vi } from "vitest";
import { followServerClock, serverNow } from "./server-time";

const HOUR_MS = 3_600_000;
const now = Date.parse("2026-08-18T10:30:05.400Z");

test.each([
  { phone: "right, on a slow network", aheadMs: 0, sentMsAgo: 9_000, wrongByMs: 0 },
  { phone: "an hour fast", aheadMs: HOUR_MS, sentMsAgo: 200, wrongByMs: 600 },
  { phone: "an hour slow", aheadMs: -HOUR_MS, sentMsAgo: 200, wrongByMs: 600 },
])("a phone whose clock is $phone counts by the server's", ({ aheadMs, sentMsAgo, wrongByMs }) => {
  vi.useFakeTimers({ now: now + aheadMs });
  // `toUTCString` drops the milliseconds: with 200 ms of travel the span is 1200 ms, hence 600.
  const date = new Date(now - sentMsAgo / 2).toUTCString();
  followServerClock(date, Date.now() - sentMsAgo);
  followServerClock(null, Date.now());
  expect(Math.abs(serverNow() - now)).toBeLessThanOrEqual(wrongByMs);
});
