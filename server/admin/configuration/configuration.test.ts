/*
 * Tests versioned configuration through the routes of a test server: products, benefit tiers,
 * public texts and the system's switches. An administrator saves and a member reads, so each test
 * can compare what was planned with what is shown. Most saves go through `write`, which reduces a
 * reply to its error code or `ok`. Time passes by `setClock`, not by waiting. Versions are counted
 * by hand in `expectedVersion`, so the order of saves within a test matters.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { addHours } from "../../../rules/deadlines";
import { setClock } from "../../base/clock";
import { configuration } from "../../records/configuration";
import { fillStartingData } from "../../starting-data";
import { openTestServer } from "../../testing/server";

const server = await openTestServer();
const admin = await server.newUser({ role: "admin" });
const member = await server.newUser();

const get = async (path: string, user = admin) => (await user.ask("GET", path)).json();
async function write(method: "POST" | "PATCH", path: string, body: object) {
  // Every call has a fresh key unless the body brings one, so two equal saves count as two
  // attempts and not as one repeated.
  const reply = await admin.ask(method, `/admin${path}`, { idempotencyKey: randomUUID(), ...body });
  return reply.json().error?.code ?? "ok";
}

const terms = {
  name: "套餐",
  priceCents: 500,
  quantity: 1,
  durationDays: null,
  sortOrder: 0,
  enabled: true,
  metadata: {},
};
const tomorrow = addHours(new Date(), 24);

test("of two who save one product one wins, and a planned price waits for its time", async () => {
  const planned = { ...terms, priceCents: 600, effectiveAt: tomorrow.toISOString(), expectedVersion: 1 };
  const outcomes = await Promise.all([1, 2].map(() => write("PATCH", "/products/refresh-10", planned)));
  // Both saves expect version 1, and either may win. Sorting makes the result independent of which
  // did: capitals come before small letters.
  expect(outcomes.sort()).toEqual(["CONFIG_VERSION_CONFLICT", "ok"]);
  const price = async () =>
    (await get("/products", member)).items.find(({ id }: { id: string }) => id === "refresh-10").priceCents;
  // The winning save is already the latest version, yet members pay the old price until its time
  // has come.
  expect(await price()).toBe(500);
  setClock(tomorrow);
  expect(await price()).toBe(600);
});

test("a later save overtakes what was planned for its time or after it", async () => {
  const inHours = (hours: number) => addHours(new Date(), hours).toISOString();
  const plan = { ...terms, durationDays: 365 };
  const tier = (await get("/admin/membership-benefits")).items.at(-1).latest;
  // Saved in this order, though not in the order of their times. The second has no time and holds
  // at once, which overtakes the first, planned for hour 12. The fourth, for hour 36, overtakes
  // the third, for hour 48.
  const saves = [
    { cents: 5_99, effectiveAt: inHours(12) },
    { cents: 599_00, effectiveAt: undefined },
    { cents: 6_99, effectiveAt: inHours(48) },
    { cents: 699_00, effectiveAt: inHours(36) },
  ];
  for (const [done, { cents, effectiveAt }] of saves.entries()) {
    // `done` starts at 0, so the four saves expect versions 1 to 4, and each fails if the one
    // before it did.
    const save = { effectiveAt, expectedVersion: 1 + done };
    await write("PATCH", "/products/membership-yearly", { ...plan, ...save, priceCents: cents });
    // The price doubles as the tier's description, which lets the checks below see that product
    // and tier changed together.
    await write("PATCH", "/membership-benefits/yearly", { ...tier, ...save, description: `${cents}` });
  }
  // At hour 24 the immediate price of 59900 cents holds and only the 69900 of hour 36 is still
  // planned. At hour 60 that one holds and nothing is left: the 699 of hour 48 never took effect.
  for (const [hours, cents, scheduled] of [
    [24, 599_00, [{ priceCents: 699_00 }]],
    [60, 699_00, []],
  ] as const) {
    setClock(addHours(new Date(), hours));
    const sold = (await get("/membership-plans", member)).items.at(-1);
    expect(sold).toMatchObject({ priceCents: cents, benefits: { description: `${cents}` } });
    // The server's own reading of the configuration has to agree with what members and
    // administrators are shown.
    expect(await configuration(server.db, "product", "membership-yearly")).toMatchObject({
      priceCents: cents,
    });
    const { items } = await get("/admin/products");
    const listed = items.find(({ id }: { id: string }) => id === "membership-yearly");
    expect(listed).toMatchObject({ current: { priceCents: cents }, scheduled });
  }
});

// Each row replaces some of `terms`, where `durationDays` is null and `quantity` is 1. So
// `membership-daily` fails for its missing days and `membership-twice` for its quantity, although
// both ids are well formed.
test.each([
  [{ id: "refresh-25", type: "refresh_pack" }, "PRODUCT_ID_IN_USE"],
  [{ id: "weekly", type: "membership", durationDays: 7 }, "PRODUCT_ID_INVALID"],
  [{ id: "membership-free", type: "membership", durationDays: 7 }, "PRODUCT_ID_INVALID"],
  [{ id: "membership-top", type: "top_pack" }, "PRODUCT_ID_INVALID"],
  [{ id: "membership-daily", type: "membership" }, "INPUT_INVALID"],
  [{ id: "membership-twice", type: "membership", durationDays: 7, quantity: 2 }, "INPUT_INVALID"],
  [{ id: "top-2", type: "top_pack", effectiveAt: "2099-13-01T00:00:00Z" }, "INPUT_INVALID"],
  [{ id: "top-2", type: "top_pack", metadata: { "a\0": 1 } }, "INPUT_INVALID"],
  [{ id: "top-3", type: "top_pack", metadata: { password: "\0" } }, "ok"],
])("the product %o is answered with %s", async (product, code) => {
  expect(await write("POST", "/products", { ...terms, ...product })).toBe(code);
});

test("a new plan is sold once its tier has a version", async () => {
  await write("POST", "/products", {
    ...terms,
    id: "membership-weekly",
    type: "membership",
    durationDays: 7,
  });
  const plans = async () => (await get("/membership-plans", member)).items;
  const [free, next] = await plans();
  // The product exists, but members still see the monthly plan next after the free one, while
  // administrators already find the weekly tier there, without a version.
  expect(next.planId).toBe("monthly");
  expect((await get("/admin/membership-benefits")).items[1]).toEqual({ id: "weekly", scheduled: [] });
  // Copied from the free tier with another rate. It expects 0 because the weekly tier has never
  // been saved.
  const benefits = { ...free.benefits, memberPayoutRateBps: 9100, expectedVersion: 0 };
  // No product stands behind this id, so the save is refused before its version is looked at.
  expect(await write("PATCH", "/membership-benefits/unknown", benefits)).toBe("NOT_FOUND");
  expect(await write("PATCH", "/membership-benefits/weekly", benefits)).toBe("ok");
  expect((await plans())[1].benefits).toMatchObject({ planId: "weekly", memberPayoutRateBps: 9100 });
});

test("a public text stays public while its next version waits, and the publishing rule cannot go", async () => {
  const [rule] = (await get("/admin/content?q=publish-rule")).items;
  const save = (expectedVersion: number, changes: object) =>
    write("PATCH", `/content/${rule.id}`, { ...rule, expectedVersion, ...changes });
  const shown = async () => (await get("/content?type=rule&slug=publish-rule")).items;
  const before = await shown();
  // Neither hiding the rule nor giving it another slug is allowed. Both refusals leave version 1
  // the latest, on which the loop below depends.
  expect(await save(1, { published: false })).toBe("STATE_CONFLICT");
  expect(await save(1, { slug: "other-rule" })).toBe("STATE_CONFLICT");
  // Both saves are planned for the same moment, and the later has to win. They make versions 2 and
  // 3, so the next save, which expects 2, is stale.
  for (const version of [1, 2])
    await save(version, { content: `新规${version}`, scheduledPublishAt: tomorrow });
  expect(await save(2, {})).toBe("CONTENT_VERSION_CONFLICT");
  expect(await shown()).toEqual(before);
  setClock(tomorrow);
  expect(await shown()).toMatchObject([{ content: "新规2", publishedAt: tomorrow.toISOString() }]);
  const { items } = await get(`/admin/content/${rule.id}/versions`);
  // Newest first. The version that was there from the start has no actor and still holds the text
  // it began with.
  expect(items).toMatchObject([
    { version: 3 },
    { version: 2 },
    { actor: null, snapshot: { content: rule.content } },
  ]);
});

test("a rule that was renamed and rewritten does not come back as it was at the next start", async () => {
  const [rule] = (await get("/admin/content?q=report-rule")).items;
  const renamed = { ...rule, slug: "how-to-report", content: "新规", expectedVersion: 1 };
  expect(await write("PATCH", `/content/${rule.id}`, renamed)).toBe("ok");
  await fillStartingData(server.db);
  // The match covers the whole list, so a second rule put back under the old slug would fail the
  // test as surely as a changed one.
  expect((await get("/admin/content?q=举报规则")).items).toMatchObject([{ slug: "how-to-report" }]);
});

test("a text is a draft, waits, is public, and is taken back", async () => {
  const text = {
    type: "announcement",
    audience: "publisher",
    slug: "news",
    title: "新闻",
    summary: "",
    content: "正文",
    sortOrder: 0,
  };
  const create = () => write("POST", "/content", { ...text, published: false, scheduledPublishAt: null });
  // Awaited one after the other inside the list, so it is certain that the second finds the slug
  // taken.
  expect([await create(), await create()]).toEqual(["ok", "CONTENT_SLUG_IN_USE"]);
  // The order carries the meaning: taken back before it was ever public, the text is a draft
  // again; taken back after that, it is unpublished. It can be planned anew from there.
  for (const [published, scheduledPublishAt, status] of [
    [true, tomorrow, "scheduled"],
    [false, null, "draft"],
    [true, null, "published"],
    [false, null, "unpublished"],
    [true, tomorrow, "scheduled"],
  ]) {
    // Read anew in each round, because every save raises the version that the next one has to
    // expect.
    const [{ id, version }] = (await get("/admin/content?q=新闻")).items;
    await write("PATCH", `/content/${id}`, {
      ...text,
      published,
      scheduledPublishAt,
      expectedVersion: version,
    });
    expect((await get(`/admin/content?q=新闻&status=${status}`)).total).toBe(1);
    expect((await get("/content?type=announcement&slug=news")).items).toHaveLength(
      Number(status === "published"),
    );
  }
});

test("a switch holds at once; a wrong, empty, stale or repeated save makes no version", async () => {
  const change = {
    settings: { supportEnabled: false },
    expectedVersion: 1,
    reason: "维护",
    idempotencyKey: "once",
  };
  const save = async (changes = {}) =>
    (await admin.ask("PATCH", "/admin/system/config", { ...change, ...changes })).json();
  // These three are refused under the key that the valid save then uses, so a refused save must
  // not use its key up.
  expect((await save({ settings: { smsSecret: "x" } })).error.code).toBe("SENSITIVE_CONFIG_FIELD_FORBIDDEN");
  expect((await save({ settings: { platformName: "榕" } })).error.code).toBe("INPUT_INVALID");
  expect((await save({ settings: { supportEnabled: true } })).error.code).toBe("SYSTEM_CONFIG_UNCHANGED");
  // The same key twice: the second reply reports a repeat, although its expected version is stale
  // by then. With a new key the same body is a conflict.
  expect([await save(), await save()]).toEqual([{ duplicated: false }, { duplicated: true }]);
  expect((await save({ idempotencyKey: "late" })).error.code).toBe("SYSTEM_CONFIG_VERSION_CONFLICT");
  const ticket = {
    category: "other",
    subject: "一个问题",
    message: "请帮我查一下",
    attachments: [],
    clientRequestId: "1",
  };
  // The switch works without a restart: a member's ticket is turned away right after the save.
  expect((await member.ask("POST", "/support/tickets", ticket)).statusCode).toBe(503);
  // One entry for all the attempts above, which shows that neither the refused saves nor the
  // repeated one made a version.
  expect((await get("/admin/system/config/audit")).items).toMatchObject([
    { configVersion: 2, reason: "维护", before: { supportEnabled: true }, after: { supportEnabled: false } },
  ]);
});
