// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import "./basic-server";

test("a case stands under its direction and is counted there, and none is lost that does not tell it", async () => {
  const items = [{ caseId: 1, direction: "involved" }, { caseId: 2, direction: "sent" }, { caseId: 3 }];
  vi.spyOn(globalThis, "fetch").mockResolvedValue(Response.json({ items }));
  const { items: involved, counts } = await api("GET /order-disputes", { query: { direction: "involved" } });
  expect(involved.map(({ id }) => id)).toEqual(["1", "3"]);
  expect(counts).toEqual({ involved: 2, sent: 2 });
});
