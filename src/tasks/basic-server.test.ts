// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import "./basic-server";

/**
 * Nothing here is usable as it stands: the unknown status and repeat mode fall back, the
 * description becomes the only step, and a limit of 0 becomes 60.
 */
const odd = { status: "BOOSTED", description: "看完视频", repeatMode: "weekly", submitLimitMinutes: 0 };
const asRead = { status: "active", steps: ["看完视频"], repeatMode: "once", submitLimitMinutes: 60 };
/**
 * Known values pass unchanged. The 5 shows that 60 replaces only an empty limit.
 */
const usual = { status: "paused", steps: ["打开", "截图"], repeatMode: "daily", reviewLimitMinutes: 5 };

test.each<[route: string, told: object, read: object | null]>([
  ["GET /tasks", odd, asRead],
  ["GET /tasks", usual, usual],
  [
    "GET /tasks",
    { status: "Offline", repeatMode: "multi", proofRequirements: ["截图"] },
    { status: "ended", repeatMode: "unlimited", steps: ["请按要求完成任务"], proofRequirements: [] },
  ],
  [
    "GET /applications/mine",
    { status: "member_rejected", taskSnapshot: { id: "task", ...odd } },
    { rejectionCount: 1, locked: false, taskSnapshot: asRead },
  ],
  ["GET /applications/mine", { status: "MEMBER_REJECTED", rejectionCount: 3 }, { locked: true }],
  // An appeal was accepted.
  ["GET /applications/mine", { status: "pending", rejectionCount: 3 }, { locked: false }],
  ["GET /project-names", { name: "云雀", status: "APPROVED" }, { name: "云雀" }],
  ["GET /project-names", { name: "云雀", status: "pending" }, null],
])("%s of another server: %j is read as %j", async (route, told, read) => {
  // Only `items` is sent, without `nextBefore` or `applicationCounts`; their absence marks a reply
  // that must be completed.
  const items = [{ id: "1", ...told }];
  vi.spyOn(globalThis, "fetch").mockImplementation(async () => Response.json({ items }));
  // The cast serves the types alone. Arrays must agree in length, so a null row demands that the
  // item is dropped.
  expect((await api(route as "GET /tasks")).items).toMatchObject(read ? [read] : []);
});
