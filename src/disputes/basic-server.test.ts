// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import "./basic-server";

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
