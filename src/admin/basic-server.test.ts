// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { membershipPlans } from "../client/account";
import { api } from "../client/api";
import "./basic-server";
import { productsPage } from "./catalog/products-page";
import { contentPage } from "./content/content-page";
import { financePage } from "./finance/finance-page";
import { consoleElement } from "./frame/console";
import { startPages } from "./frame/page";
import { startSearch } from "./overview/search-page";
import { openQueues } from "./queues/queues-page";
import { supportPage } from "./support/support-page";
import { auditPage } from "./system/audit-page";
import { configurationPage } from "./system/configuration-page";
import { healthPage } from "./system/health-page";

// Covers the rule in the supplement for withdrawals: a payout that is told stands, otherwise it is
// the amount less the fee, and a missing fee counts as 0.
test("what has to be paid out, and to whom, is known where a server tells only what was asked for", async () => {
  const asked = { id: "one", status: "pending", amountCents: 250_00, userPublicId: "100286" };
  // Row by row one more figure is told: none gives 25000 - 0 = 25000, a fee of 250 gives 24750,
  // and a payout of 24700 is kept although amount less fee would be 24750.
  const items = [asked, { ...asked, feeCents: 2_50 }, { ...asked, feeCents: 2_50, payoutCents: 247_00 }];
  vi.spyOn(globalThis, "fetch").mockResolvedValue(Response.json({ items }));
  // The rows carry just `userPublicId`; the supplement moves it into `user`. The display name is
  // in neither, so it has to come from the general handling of replies.
  const user = { displayName: "用户", publicId: "100286" };
  expect((await api("GET /admin/withdrawals")).items).toMatchObject([
    { payoutCents: 250_00, user },
    { payoutCents: 247_50, user },
    { payoutCents: 247_00, user },
  ]);
});

// Runs while the file is loaded, thus before the callback of either test, and all cases below
// share this one document.
document.body.innerHTML = `<main id="previewStage"></main>`;
// The typed "旧书" is what the last case submits. The supplement for searches puts it into the
// reply, which tells no query of its own.
consoleElement().innerHTML = `<form data-admin-global-search><input name="q" value="旧书"></form>
  <nav id="kvlAdminSidebar"></nav><div id="kvlAdminBody"></div><i id="kvlAdminViewer"></i>`;
startPages();
startSearch();

interface Case {
  open: () => unknown;
  /** By their addresses; every other list is empty. */
  replies: Record<string, object>;
  /**
   * Pieces of HTML that must all turn up in the console's body; they also name the case in the
   * test's title.
   */
  shows: string[];
}

test.each<Case>([
  {
    // Type and status come in capitals here, and the withdrawal has no fee, so its payout has to
    // be worked out as 25000 cents.
    open: () => openQueues("appeals"),
    replies: {
      "tasks/review-queue": {
        items: [{ id: "7", stepDetails: [{ type: "AUDIO", instruction: "读一段话" }] }],
      },
      withdrawals: { items: [{ id: "8", status: "PENDING", amountCents: 250_00, walletType: "bonus" }] },
    },
    shows: ["audio</i>", "读一段话", "提现 ¥250.00", "bonus ¥250.00", "确认已线下打款"],
  },
  {
    // The balance is a string far beyond what a number holds exactly, the count is a string as
    // well, and null has to read as zero.
    open: () => financePage.open({ tab: "reconciliation" }),
    replies: {
      "finance/summary": { metrics: { walletBalanceCents: "-12345678901234567890", ledgerNetCents: null } },
      "finance/reconciliation": {
        checks: { walletLedgerBalance: { ok: true }, payouts: { mismatchCount: "3" }, tips: null },
      },
    },
    shows: ["-¥123,456,789,012,345,678.90", "<b>¥0.00</b>", "一致", "发现 3 项差异", "发现 0 项差异"],
  },
  {
    // 90071992547409931 is above 2^53, so turning it into a number on the way would change the
    // last digits.
    open: () => financePage.open({ tab: "ledger" }),
    replies: {
      "finance/summary": { metrics: {} },
      "finance/ledger": { items: [{ id: "7", amountCents: "90071992547409931" }] },
    },
    shows: ["¥900,719,925,474,099.31"],
  },
  {
    // "gold-30" has no name, so its id is the heading. No tier is told here; it counts as on sale
    // through the membership plans set below. An unknown type is shown in small letters.
    open: () => productsPage.open(),
    replies: {
      products: {
        items: [
          { id: "gold-30", latest: { type: "membership" }, current: { enabled: true } },
          { id: "coins", latest: { type: "COIN" } },
        ],
      },
    },
    shows: ["<h3>gold-30</h3>", "on-sale", "coins · coin · "],
  },
  {
    open: () => contentPage.open(),
    replies: { content: { items: [{ id: "7", type: "GUIDE", audience: "vip", status: "archived" }] } },
    shows: ["guide · vip · archived"],
  },
  {
    open: () => supportPage.open(),
    replies: {
      "support/stats": {},
      "support/tickets": { items: [{ id: "7", status: "on_hold", priority: "p1" }] },
    },
    shows: ["工单 7 · on_hold · p1"],
  },
  {
    // Of a detail that is a list, the texts and numbers are joined and the object is left out.
    open: () => auditPage.open(),
    replies: { "audit-timeline": { items: [{ detail: "已核对" }, { detail: ["凭据", { id: 1 }, 3] }] } },
    shows: ["已核对 · --", "凭据 · 3 · --"],
  },
  {
    open: () => healthPage.open(),
    replies: {
      "system/health": { error: { code: "RATE_LIMITED", message: "", details: { retryAfterSeconds: 7 } } },
    },
    shows: ["请 7 秒后重新读取运行状态"],
  },
  {
    // The reply leaves out its offset, so the supplement takes 10 from the query. One row from
    // there is 11-11 of 25, and with a limit of 10 the neighbouring pages begin at 0 and 20.
    open: () => configurationPage.open({ offset: 10 }),
    replies: {
      "system/config": { providers: { sms: { fields: { key: null } }, note: "凭据由运维保管" } },
      "system/config/audit": { items: [{}], total: 25, limit: 10 },
    },
    shows: ["key：未配置", "凭据由运维保管", "11-11 / 25", 'data-offset="0"', 'data-offset="20"'],
  },
  {
    open: () => consoleElement().querySelector("form")?.requestSubmit(),
    replies: { search: { total: 0 } },
    shows: ["“旧书”的全局检索结果"],
  },
])("the console shows what another server tells in its own way: $shows", async ({ open, replies, shows }) => {
  membershipPlans.set([{ productId: "gold-30" }] as typeof membershipPlans.value);
  vi.spyOn(globalThis, "fetch").mockImplementation(async (address) => {
    // Takes what stands between "/admin/" and the query, such as "finance/summary", as the key
    // into the replies.
    const [, path = ""] = /\/admin\/([^?]*)/.exec(String(address)) ?? [];
    const reply = replies[path] ?? { items: [] };
    // A new response for each request, because a body can be read only once and a page may send
    // several. A reply with `error` goes out as 429 so that it is treated as a failure.
    return Response.json(reply, { status: "error" in reply ? 429 : 200 });
  });
  open();
  // Opening is not awaited, so the texts are looked for again and again until all are there or the
  // time runs out.
  await vi.waitFor(() => {
    for (const text of shows) expect(document.getElementById("kvlAdminBody")?.innerHTML).toContain(text);
  });
});
