// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { closeLayer, openLayer } from "../shell/layers";
import { showTab } from "../shell/tabs";
import { startRotation } from "./rotation";

// Fake timers go in before any rotation starts, so setInterval runs on the test's clock. Vitest
// runs the returned function after the test and brings the real timers back.
beforeEach(() => {
  vi.useFakeTimers();
  const pages = ["home", "hall", "discover", "mine", "cover"].map((id) => `<section id="${id}"></section>`);
  document.body.innerHTML = `<nav class="bottom"></nav>${pages.join("")}`;
  return () => vi.useRealTimers();
});

test("the home screen turns its posters only while it is in front, and never for who wants less motion", () => {
  const next = vi.fn();
  const restart = startRotation(4000, next);
  const turnsWithin = (ms: number) => {
    next.mockClear();
    // Earlier calls are cleared first, so the count covers this window alone: 8000 ms at a period
    // of 4000 gives 2.
    vi.advanceTimersByTime(ms);
    return next.mock.calls.length;
  };
  expect(turnsWithin(8000)).toBe(2);

  const media = vi.spyOn(window, "matchMedia").mockReturnValue({ matches: true } as MediaQueryList);
  expect(turnsWithin(8000)).toBe(0);
  media.mockRestore();

  // Without the restart the old timer would fire 1000 ms later, inside the 3900 ms checked next.
  vi.advanceTimersByTime(3000);
  restart();
  expect(turnsWithin(3900)).toBe(0);

  const cover = document.getElementById("cover") as HTMLElement;
  openLayer(cover);
  expect(turnsWithin(8000)).toBe(0);
  closeLayer(cover);
  showTab("hall");
  expect(turnsWithin(8000)).toBe(0);
  showTab("home");
  expect(turnsWithin(4000)).toBe(1);
});
