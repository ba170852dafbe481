// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import "./basic-server";

test("what has to be paid out, and to whom, is known where a server tells only what was asked for", async () => {
  const asked = { id: "one", status: "pending", amountCents: 250_00, userPublicId: "100286" };
  const items = [asked, { ...asked, feeCents: 2_50 }, { ...asked, feeCents: 2_50, payoutCents: 247_00 }];
  vi.spyOn(globalThis, "fetch").mockResolvedValue(Response.json({ items }));
  const user = { displayName: "用户", publicId: "100286" };
  expect((await api("GET /admin/withdrawals")).items).toMatchObject([
    { payoutCents: 250_00, user },
    { payoutCents: 247_50, user },
    { payoutCents: 247_00, user },
  ]);
});
