/*
 * Feeds `tellFault` real connection failures and then an ordinary error, and compares the lines
 * that reach the console.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "./connection";
import { tellFault } from "./faults";

test("an outage is told once and then counted, a fault of our own every time", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  // Empties the log as it reads, so each check sees new lines alone.
  const told = () => log.mock.calls.splice(0).map(([line]) => line);
  const { db } = openDatabase("postgres://nobody@127.0.0.1:1/nothing");
  const asked = () => [db.execute("SELECT 1"), db.transaction(async () => {})];

  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // Two queries and two transactions fail: one is told, three are counted.
  for (const failed of await Promise.allSettled([...asked(), ...asked()]))
    if (failed.status === "rejected") tellFault("a deadline", failed.reason);
  expect(told()).toEqual([expect.stringContaining("ECONNREFUSED 127.0.0.1:1")]);
  vi.advanceTimersByTime(60_000);
  expect(told()).toEqual([expect.stringMatching(/ 3 times more .*ECONNREFUSED/)]);
  vi.advanceTimersByTime(600_000);

  // The message sounds like an outage, but the error is none.
  for (const _ of [1, 2]) tellFault("a deadline", new TypeError("cannot connect the dots"));
  expect(told()).toEqual(["a deadline failed:", "a deadline failed:"]);
});
