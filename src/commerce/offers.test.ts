// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { packsOf, products } from "./offers";

test("a pack whose price or quantity a server does not tell is not offered", async () => {
  // refresh-5 has no price and refresh-7 has no quantity, so both drop out. refresh-9 costs 0,
  // which is a told price, and stays as a free pack.
  const items = [
    { id: "refresh-5", type: "refresh_pack", quantity: 5 },
    { id: "refresh-7", type: "refresh_pack", priceCents: 500 },
    { id: "refresh-9", type: "refresh_pack", quantity: 9, priceCents: 0 },
  ];
  vi.spyOn(globalThis, "fetch").mockResolvedValue(Response.json({ items }));
  await products.read();
  expect(packsOf("refresh").map(({ id }) => id)).toEqual(["refresh-9"]);
});
