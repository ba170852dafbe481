// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import "./basic-server";
import { automaticResult, rewardText, stageOf } from "./stages";

// The third case tells neither direction nor role and the fourth only its role. Asked for "all",
// they fall back to "sent" and "involved"; asked for "involved", both count as that, so the count
// rises from 2 to 3.
test("no case is lost where a server tells all of them at once, or not in which direction one goes", async () => {
  const cases = [{ id: "1", direction: "involved" }, { id: "2", direction: "sent" }, { id: "3" }];
  vi.stubGlobal("fetch", async () =>
    Response.json({ items: [...cases, { id: "4", currentRole: "publisher" }] }),
  );
  const directions = async (direction: "all" | "involved" | "sent") => {
    const { items, counts } = await api("GET /order-disputes", { query: { direction } });
    return [items.map((one) => one.direction), counts.involved];
  };
  expect(await directions("all")).toEqual([["involved", "sent", "sent", "involved"], 2]);
  expect(await directions("involved")).toEqual([["involved", "sent", "involved", "involved"], 3]);
});

/**
 * One second gone is enough for the time left to be held at 0, which turns an unanswered case into
 * an automatic result.
 */
const past = Date.now() - 1000;

// 12345678 micros are expected as ¥12.34, so the part of a cent is cut off; rounding would give
// ¥12.35. The last case still says "defending", but with both sides' turns used it counts as
// waiting for service.
test.each([
  { told: {}, stage: "awaiting_defense", silence: /对方胜诉/, reward: "以订单为准" },
  {
    told: { accusedRole: "MEMBER", defenseDeadline: past, rewardMicros: "12345678" },
    stage: "auto_resolved",
    silence: /^做单人超时未答辩：悬赏主胜诉/,
    reward: "¥12.34",
  },
  {
    told: { status: "defending", myTurnsUsed: 2, otherTurnsUsed: 2, amount: "¥1.80" },
    stage: "service_review",
    silence: /对方胜诉/,
    reward: "¥1.80",
  },
])("a case that tells $told is read as it stands", async ({ told, stage, silence, reward }) => {
  vi.stubGlobal("fetch", async () => Response.json({ dispute: { id: "1", ...told } }));
  const { dispute } = await api("GET /order-disputes/:id", { id: "1" });
  expect([stageOf(dispute), rewardText(dispute)]).toEqual([stage, reward]);
  expect(automaticResult(dispute)).toMatch(silence);
});
