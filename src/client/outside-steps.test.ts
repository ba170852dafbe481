// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

// Follows outside steps from storage through polling to the telling of their outcome. The module
// reads storage while it is being imported, so the first test fills `sessionStorage` before its
// dynamic import, and the second gets the same instance with the steps left in it. The mocked
// session only has to be truthy, as without one nothing is asked.
vi.mock("./session", () => ({ session: () => ({}) }));

const KEY = "korvel-pending-external-actions-v1";
const HOUR_MS = 3_600_000;

test("after a reload only steps that can still end are asked for", async () => {
  const kept = (fields: object, hoursAgo = 1) => ({
    openedAt: Date.now() - hoursAgo * HOUR_MS,
    lastCheckedAt: 0,
    ...fields,
  });
  const payment = { kind: "topup", paymentId: "p1", productId: "", returningToPublisher: false };
  const open = [
    kept(payment),
    kept({ ...payment, kind: "product", paymentId: "p2", productId: "monthly" }),
    kept({ kind: "real-name", verificationId: "v1", expectsAlipay: true }),
  ];
  // An age must lie between minus five minutes and 24 hours, so 25 and -1 both fail. `"p3"` has no
  // `openedAt`, which makes its age NaN.
  const useless = [
    null,
    "p3",
    kept({ ...payment, paymentId: "too old" }, 25),
    kept({ ...payment, paymentId: "not yet" }, -1),
    kept({ ...payment, kind: "product", paymentId: "of nothing" }),
    kept({ kind: "real-name" }),
  ];
  sessionStorage.setItem(KEY, JSON.stringify([...useless, ...open]));
  const { addOutsideStep } = await import("./outside-steps");

  // A second verification takes the place of the first.
  addOutsideStep({ kind: "real-name", verificationId: "v2", expectsAlipay: true });
  const steps = JSON.parse(sessionStorage.getItem(KEY) ?? "");
  expect(steps.map((step: Record<string, string>) => step.paymentId ?? step.verificationId)).toEqual([
    "p1",
    "p2",
    "v2",
  ]);
});

test("an open payment is asked for a few times after the return, and from then on with the news", async () => {
  vi.useFakeTimers();
  const steps = await import("./outside-steps");
  const show = vi.fn();
  const check = vi.fn(async (): Promise<typeof show | null> => null);
  // Payments left by the first test would add their own calls to `check`.
  steps.forgetOutsideSteps();
  steps.checkOutsideSteps("topup", check);
  steps.startOutsideSteps();
  steps.addOutsideStep({ kind: "topup", paymentId: "p1", productId: "", returningToPublisher: false });
  dispatchEvent(new Event("focus"));
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  // The checks come about 0.7, 2.9, 7.1 and 15.2 seconds after the focus: one at once and one for
  // each repeat.
  expect(check).toHaveBeenCalledTimes(4);

  // Whoever has left again by the time of the answer is told after his next return, and only once.
  check.mockResolvedValue(show);
  const hidden = vi.spyOn(document, "hidden", "get");
  // The fifth check finds the user away and keeps the step, the sixth shows and drops it, and the
  // third round has nothing left to ask about.
  for (const isAway of [true, false, false]) {
    hidden.mockReturnValue(isAway);
    steps.askAboutOutsideSteps();
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(show).toHaveBeenCalledTimes(isAway ? 0 : 1);
  }
  expect(check).toHaveBeenCalledTimes(6);
});
