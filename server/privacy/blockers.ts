/*
 * Works out what stands in the way of deleting an account. `blockersOf` only reads, through the
 * transaction it is given: the wallet and the user's tasks first, then counts over conditions that
 * it has put together beforehand. It makes a row for each possible reason and drops those with a
 * count of zero, so an empty list means that nothing blocks.
 */
import { and, eq, exists, inArray, isNull, ne, or } from "drizzle-orm";
import type { DeletionBlocker } from "../../contract/privacy";
import { openStatuses } from "../../rules/applications";
import { unusedFunds, withdrawalFeeCents } from "../../rules/money";
import { only, type Tx } from "../database/connection";
import { applications, caseStatements, cases, tasks, users, wallets, withdrawals } from "../database/schema";
import { disputedWith } from "./own-words";

/** Only whole yuan above the fee are paid out. What is too little for that must not block a deletion for ever. */
function canBeWithdrawn(wallet: "income" | "bounty", cents: number) {
  // Of 1234 cents, 34 are cut off and 1200 stay; the fee is worked out on these 1200, which must
  // exceed it.
  const wholeCents = cents - (cents % 100);
  return wholeCents > withdrawalFeeCents(wallet, wholeCents);
}

/** What a deletion has to wait for: whatever holds money, or keeps somebody else waiting. */
export async function blockersOf(
  tx: Tx,
  { id, role }: typeof users.$inferSelect,
): Promise<DeletionBlocker[]> {
  const wallet = await only(tx.select().from(wallets).where(eq(wallets.userId, id)));
  const balances = [
    canBeWithdrawn("income", wallet.incomeCents),
    canBeWithdrawn("bounty", wallet.bountyCents),
  ].filter(Boolean);

  const ownTasks = await tx
    .select()
    .from(tasks)
    .where(
      and(
        eq(tasks.publisherId, id),
        inArray(tasks.status, ["active", "paused", "platform_review", "violated"]),
      ),
    );
  // A violated task blocks only while unused funds remain in it; the other three statuses block
  // whatever is left.
  const running = ownTasks.filter((task) => task.status !== "violated" || unusedFunds(task).totalCents > 0);

  const isOpenOrder = and(
    or(eq(applications.memberId, id), eq(applications.publisherId, id)),
    inArray(applications.status, openStatuses),
  );
  const isOpenWithdrawal = and(eq(withdrawals.userId, id), eq(withdrawals.status, "pending"));

  // Not awaited: it refers to the `cases` row of the query around it and runs only inside
  // `exists`.
  const waitingStatements = tx
    .select()
    .from(caseStatements)
    .where(and(eq(caseStatements.caseId, cases.id), eq(caseStatements.status, "pending")));
  // An order dispute counts as it is, a case of another type only while a statement in it is
  // pending.
  const isAppeal = or(eq(cases.type, "order_dispute"), exists(waitingStatements));
  const isOpenAppeal = and(
    isNull(cases.decidedAt),
    or(and(eq(cases.userId, id), isAppeal), disputedWith(id)),
  );

  const isOtherAdministrator = and(eq(users.role, "admin"), eq(users.status, "active"), ne(users.id, id));
  // The count is asked for only when the user is an administrator; zero others who are active
  // makes him the last.
  const isLast = role === "admin" && (await tx.$count(users, isOtherAdministrator)) === 0;

  // Yes-or-no reasons become 1 or 0 to pass the same filter; the wallet counts 0 to 2.
  return [
    { code: "ACTIVE_TASKS", message: "有进行中的发布任务", count: running.length },
    {
      code: "OPEN_APPLICATIONS",
      message: "有未完成的报名",
      count: await tx.$count(applications, isOpenOrder),
    },
    {
      code: "OPEN_WITHDRAWALS",
      message: "有处理中的提现",
      count: await tx.$count(withdrawals, isOpenWithdrawal),
    },
    { code: "OPEN_APPEALS", message: "有处理中的申诉", count: await tx.$count(cases, isOpenAppeal) },
    { code: "FROZEN_FUNDS", message: "有冻结资金", count: Number(wallet.frozenCents > 0) },
    { code: "WALLET_BALANCE", message: "钱包仍有余额，请先提现", count: balances.length },
    { code: "LAST_ADMINISTRATOR", message: "平台至少需要一名管理员", count: Number(isLast) },
  ].filter(({ count }) => count > 0);
}
