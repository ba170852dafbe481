/*
 * Checks how ledger entries are put into words, and how the two debits of one publication become a
 * single payment. The second test sends entries through merging and then through the record, the
 * order in which the merged detail gets its labels.
 */
import { expect, test } from "vitest";
import type { Id } from "../../contract/common";
import type { LedgerEntry } from "../../contract/wallet";
import { ledgerMeta, ledgerRecord } from "./ledger";
import { mergeTaskPublishLedger } from "./publish-payments";

const entry = (values: Partial<LedgerEntry>): LedgerEntry => ({
  id: "0191b7a2-bbbb" as Id<"ledgerEntry">,
  kind: "task_adjust",
  wallet_type: "bounty",
  amount_cents: 0,
  created_at: "2026-08-25T04:00:00.000Z",
  ...values,
});
const taskId = "0191b7a2-aaaa" as Id<"task">;

// 1250 basis points are written as 12.50%, and 5 cents as ¥0.05. An empty reason is left out, a
// task without a title goes by the first eight characters of its id, and a blank detail gives the
// general text.
test.each([
  [entry({ detail: { taskTitle: "星屿物语", payoutRate: 90 } }), "任务：星屿物语 · 结算比例：90%"],
  [entry({ detail: { feeBasisPoints: 1250, feeCents: 5 } }), "服务费率：12.50% · 服务费：¥0.05"],
  [
    entry({ detail: { walletType: "bounty", reason: "" }, task_id: taskId }),
    "任务记录：0191b7a2 · 钱包：悬赏钱包",
  ],
  [entry({ detail: " 由收益钱包转入 · 免手续费 " }), "由收益钱包转入 · 免手续费"],
  [entry({ detail: "  " }), "真实账户流水"],
])("an entry is explained: %o", (row, text) => {
  expect(ledgerMeta(row).join(" · ")).toBe(text);
});

test("reward and fee of one publication are one payment; a second apart they stay two", () => {
  const reward = entry({
    kind: "task_reward_freeze",
    amount_cents: -10_000,
    task_id: taskId,
    detail: { taskTitle: "星屿物语", quantity: 10 },
  });
  const fee = entry({
    kind: "task_service_fee",
    amount_cents: -1_500,
    task_id: taskId,
    detail: { feeBasisPoints: 1500 },
  });
  // The fee comes first on purpose: the order does not matter. 10,000 and 1,500 cents make 115.00,
  // and 10,000 over 10 pieces gives the unit price of ¥10.00.
  const [payment, ...others] = mergeTaskPublishLedger([fee, reward]).map(ledgerRecord);
  expect(others).toEqual([]);
  expect(payment).toMatchObject({
    title: "发布任务支付",
    amount: "-115.00",
    meta: ["任务：星屿物语", "份数：10份", "悬赏单价：¥10.00", "服务费率：15%", "本次合并支付：¥115.00"],
  });
  // One second is enough to keep them apart, and both come back unchanged in the order given.
  const later = { ...fee, created_at: "2026-08-25T04:00:01.000Z" };
  expect(mergeTaskPublishLedger([later, reward])).toEqual([later, reward]);
});
