// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { api } from "./api";
import { supplement } from "./replies";

const fetch = vi.spyOn(globalThis, "fetch");
/**
 * Makes a new response for each call, because a body can be read only once.
 */
const answer = (body: unknown, status = 200) =>
  fetch.mockImplementation(async () => Response.json(body, { status }));
beforeEach(() => void fetch.mockReset());
// Supplements are kept for the whole module, so one that is set in a test would still be at work
// in the next.
afterEach(() => supplement({ "GET /publisher/applications": undefined }));

test("a reply that says little is made whole, and keeps all that it says", async () => {
  // Each member needs another repair: 7 becomes a text, "12" a number, `approved_at` is found by
  // its other spelling and the plan's id by a path into the snapshot. A null becomes undefined
  // where the member is optional, and the text "false" is not taken for a yes.
  const sent = {
    id: 7,
    title: null,
    totalSlots: "12",
    approved_at: "2026-08-25T04:00:00.000Z",
    colour: "red",
    publisherBenefitSnapshot: { planId: "Yearly" },
    viewerDone: null,
    expeditedReview: "false",
  };
  answer({ items: [sent] });
  const { items, nextBefore } = await api("GET /tasks");
  expect(items[0]).toMatchObject({
    id: "7",
    title: "未命名任务",
    totalSlots: 12,
    approvedAt: "2026-08-25T04:00:00.000Z",
    toppedUntil: null,
    stepDetails: [],
    colour: "red",
    publisherBenefitPlanId: "Yearly",
    viewerDone: undefined,
    expeditedReview: false,
  });
  expect(nextBefore).toBeNull();
  // What may hold anything keeps a text as it is; only where nothing was sent does it become an
  // empty record.
  answer({ items: [{ detail: "已核对" }, {}] });
  const entries = (await api("GET /admin/audit-timeline")).items;
  expect(entries).toMatchObject([{ detail: "已核对" }, { detail: {} }]);
});

test("states in capital letters, times in milliseconds and empty texts are read as ours are", async () => {
  const refreshed = Date.UTC(2026, 7, 25, 4);
  // "soon" is no time, and 1e20 is beyond what a `Date` can hold. Both count as not sent, which
  // gives null where the member may be null and an empty text where it may not.
  answer({
    items: [
      { id: "7", status: "PAUSED", title: "", refreshedAt: refreshed, toppedUntil: "soon", createdAt: 1e20 },
      { id: "8", publisherBenefitPlanId: null, publisherBenefitSnapshot: { planId: "Yearly" } },
    ],
  });
  expect((await api("GET /tasks")).items).toMatchObject([
    {
      status: "paused",
      title: "未命名任务",
      refreshedAt: "2026-08-25T04:00:00.000Z",
      toppedUntil: null,
      createdAt: "",
    },
    { publisherBenefitPlanId: "Yearly" },
  ]);
});

test("whatever says nothing of what was asked is no reply, and a write that it answers has an unknown outcome", async () => {
  const unanswered = { code: "NETWORK_ERROR" };
  for (const foreign of [
    { code: 403, msg: "请求被拦截" },
    { success: false, message: "请求被拦截" },
    { status: 401, message: "请先登录网络" },
    ["x"],
    "x",
    null,
  ]) {
    answer(foreign);
    await expect(api("GET /wallet")).rejects.toMatchObject(unanswered);
    await expect(api("POST /auth/logout")).rejects.toMatchObject(unanswered);
    await expect(
      api("POST /wallet/topups", { body: { amount: "10", idempotencyKey: "key" } }),
    ).rejects.toMatchObject(unanswered);
  }
  // Some of its names are ours.
  answer({ code: 403, message: "请求被拦截", data: null });
  await expect(api("GET /official-messages/:id", { id: "news" })).rejects.toMatchObject(unanswered);
  await expect(api("GET /account/data-exports/:id", { id: "copy" })).rejects.toMatchObject(unanswered);
  await expect(
    api("POST /conversations/:id/messages", { id: "chat", body: {} as never }),
  ).rejects.toMatchObject(unanswered);
  // An empty record can stand for an empty list, but says nothing of a wallet.
  answer({});
  await expect(api("GET /wallet")).rejects.toMatchObject(unanswered);
  expect(await api("GET /blacklist")).toEqual({ items: [] });
});

// A sign of refusal outweighs whatever else is there: the `id` beside status "403" and the record
// in `data` would otherwise pass as a yes.
test.each([
  { status: "error", message: "请求被拦截" },
  { status: "FAILED", data: { reason: "请求被拦截" } },
  { status: "403", id: "7f3a" },
  { status: -1, data: {} },
  { errcode: 403, data: {} },
  { msg: "请求被拦截", data: {} },
  { ok: false, data: {} },
])("a gateway's no is no reply to any write: %j", async (no) => {
  answer(no);
  const body = {} as never;
  for (const write of [
    api("POST /applications/:id/cancel", { id: "order", body }),
    api("POST /wallet/withdrawals", { body }),
    api("POST /admin/bindings/:id/review", { id: "binding", body }),
  ])
    await expect(write).rejects.toMatchObject({ code: "NETWORK_ERROR" });
});

test("a write that says only that it is done has made nothing that can be shown", async () => {
  const body = {} as never;
  for (const done of [undefined, {}, { success: true, message: "已提交" }]) {
    fetch.mockImplementation(async () => (done ? Response.json(done) : new Response(null, { status: 204 })));
    expect(await api("POST /applications/:id/cancel", { id: "order", body })).toEqual(done ?? {});
    expect(await api("POST /tasks/:id/applications", { id: "task", body })).toEqual(done ?? {});
  }
  // Of this one's reply nothing is needed.
  for (const decided of [{ status: "verified" }, { replayed: false }, { duplicated: false }]) {
    // A member that is false is normally a refusal; `replayed` and `duplicated` are excepted,
    // since there it only means that the write was new.
    answer(decided);
    expect(await api("POST /admin/bindings/:id/review", { id: "binding", body })).toEqual(decided);
  }
});

test("an endpoint that a server does not know is made up for, but not where a proxy says so, nor is a refused write", async () => {
  // `sent` is undefined where the server does not know the endpoint, and the empty reply then
  // stands.
  supplement({ "GET /publisher/applications": (reply, sent) => (sent ? undefined : reply) });
  answer({ error: { code: "NOT_FOUND", message: "没有这个接口" } }, 404);
  expect(await api("GET /publisher/applications")).toEqual({ items: [], nextBefore: null });
  // The server puts its code inside `error`. A bare `code` and `msg` come from something in
  // between, so this 404 says nothing about the endpoint.
  answer({ code: 404, msg: "not found" }, 404);
  await expect(api("GET /publisher/applications")).rejects.toMatchObject({ status: 404 });

  const gone = { error: { code: "NOT_FOUND", message: "任务不存在" } };
  answer(gone, 404);
  // Even with a supplement in place, the 404 to a write is about the order, and its words must
  // reach the user.
  supplement({ "POST /applications/:id/cancel": () => ({}) });
  const cancelling = api("POST /applications/:id/cancel", { id: "order", body: {} as never });
  await expect(cancelling).rejects.toThrow("任务不存在");
});

test("a write that is done is not refused with the read after it", async () => {
  supplement({ "POST /applications/:id/cancel": () => api("GET /blacklist") as never });
  answer({ error: { code: "TOO_MANY_REQUESTS", message: "操作过于频繁" } }, 429);
  // Is used up by the write itself, so that the 429 meets the read inside the supplement. Passing
  // on that code would make a finished write look refused; only the message is kept.
  fetch.mockResolvedValueOnce(Response.json({}));
  const cancelling = api("POST /applications/:id/cancel", { id: "order", body: {} as never });
  await expect(cancelling).rejects.toMatchObject({ code: "NETWORK_ERROR", message: "操作过于频繁" });
});
