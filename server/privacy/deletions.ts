import { and, desc, eq, gt, inArray, isNotNull, lte, ne, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { AskForDeletion, type DeletionRequest, WithdrawDeletion } from "../../contract/privacy";
import { beijingTime } from "../../rules/china-time";
import { addHours, COOLING_OFF_DAYS } from "../../rules/deadlines";
import { type Checked, checkOwnPassword, lockChecked } from "../account/password-check";
import { clock } from "../base/clock";
import { conflict, notFound, Refusal } from "../base/refusal";
import { advisoryLocks } from "../database/advisory-locks";
import { type Database, inTransaction, only, type Tx } from "../database/connection";
import { tellFault } from "../database/faults";
import { deletions, files, payments, productOrders, wallets } from "../database/schema";
import { deleteUnused } from "../files/unused-files";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { transact, transactAfter } from "../http/transact";
import type { Storage } from "../outside/storage";
import { isOpenDeletion, withdrawDeletions } from "../records/deletions";
import { notifyUser } from "../records/notices";
import { lockUser } from "../records/users";
import { deadlinesFirst } from "../tasks/deadlines";
import { blockersOf } from "./blockers";
import { eraseAccount } from "./erasure";

export const deletionRoutes: Routes = async (app) => {
  answer(app, AskForDeletion, transactAfter(proveOwner, askForDeletion), deadlinesFirst);
  answer(app, WithdrawDeletion, transact(withdraw));
};

type Deletion = typeof deletions.$inferSelect;

function proveOwner(db: Database, asked: Asked<typeof AskForDeletion>) {
  return checkOwnPassword(db, asked, asked.body.password);
}

async function askForDeletion(tx: Tx, { user, body }: Asked<typeof AskForDeletion>, checked: Checked) {
  const account = await lockChecked(tx, checked);
  const open = await tx.query.deletions.findFirst({
    where: and(eq(deletions.userId, user.id), isOpenDeletion),
  });
  if (open && !(await hasBoughtMembership(tx, open))) return { deletion: deletionReply(open) };
  const blockers = open ? [] : await blockersOf(tx, account);
  if (blockers.length > 0) {
    throw new Refusal("ACCOUNT_DELETION_BLOCKED", "账号还有未了结的事项，暂不能注销", { details: blockers });
  }
  const [createdAt, dueAt] = [clock.now(), addHours(clock.now(), COOLING_OFF_DAYS * 24)];
  const { reason } = body;
  const asked = { userId: user.id, reason, status: "pending" as const, blockers, createdAt, dueAt };
  // Who asks again after buying a membership means it, but on its day his request would be withdrawn. It begins anew.
  const deletion = await only(
    open
      ? tx.update(deletions).set(asked).where(eq(deletions.id, open.id)).returning()
      : tx.insert(deletions).values(asked).returning(),
  );
  await notifyUser(tx, user.id, {
    type: "security",
    severity: "warning",
    title: "账号注销申请已提交",
    body: `账号最早将于${beijingTime(dueAt)} 注销。如非本人操作，请立即在设置中心的隐私政策页撤销申请并修改密码。`,
    alsoBySms: "已申请注销账号，冷静期内可撤销",
  });
  return { deletion: deletionReply(deletion) };
}

async function withdraw(tx: Tx, { user, params }: Asked<typeof WithdrawDeletion>) {
  const isOwn = and(eq(deletions.id, params.id), eq(deletions.userId, user.id));
  // One that is withdrawn already counts too: the reply to the first press may have been lost.
  const [withdrawn] = await withdrawDeletions(tx, and(isOwn, ne(deletions.status, "executed")));
  if (withdrawn) return { deletion: deletionReply(withdrawn) };
  throw (await tx.$count(deletions, isOwn)) > 0 ? conflict("该注销申请已经结束") : notFound("注销申请不存在");
}

export async function newestDeletion(db: Database, userId: Id<"user">) {
  const newest = await db.query.deletions.findFirst({
    where: eq(deletions.userId, userId),
    orderBy: desc(deletions.id),
  });
  return newest && deletionReply(newest);
}

function deletionReply({ id, status, blockers, createdAt, dueAt }: Deletion): DeletionRequest {
  return {
    id,
    status,
    blockers,
    requestedAt: createdAt.toISOString(),
    earliestExecutionAt: dueAt.toISOString(),
  };
}

const isDue = () => and(isOpenDeletion, lte(deletions.dueAt, clock.now()));

export const countDueDeletions = (db: Database) => db.$count(deletions, isDue());

const FILES_AT_ONCE = 500;

export function carryOutDeletions(storage: Storage) {
  async function carryOut(db: Database, id: Id<"deletion">) {
    const released = await inTransaction(db, (tx) => eraseOrPutOff(tx, id));
    // If the server stops here, the sweep of unused files deletes the rest.
    for (let start = 0; start < released.length; start += FILES_AT_ONCE) {
      await deleteUnused(db, storage, inArray(files.id, released.slice(start, start + FILES_AT_ONCE)));
    }
  }

  return async function dueDeletions(db: Database) {
    for (const { id } of await db.select({ id: deletions.id }).from(deletions).where(isDue())) {
      await carryOut(db, id).catch((error) => tellFault(`deletion ${id}`, error));
    }
  };
}

/**
 * What blocks a deletion is looked at for a week. Later its owner may have come to live with the account. The half day is
 * for the last look, which comes a little after the week.
 */
const MOST_DAYS = COOLING_OFF_DAYS + 7.5;

/** Gives the files that nothing holds any more. */
async function eraseOrPutOff(tx: Tx, id: Id<"deletion">): Promise<Id<"file">[]> {
  // One deletion at a time: otherwise the last two administrators could both be deleted, each because the other is
  // still there.
  await tx.execute(sql`SELECT pg_advisory_xact_lock(${advisoryLocks.deletingAccount})`);
  const [deletion] = await tx
    .select()
    .from(deletions)
    .where(and(eq(deletions.id, id), isDue()))
    .for("update");
  if (!deletion) return [];
  const { userId } = deletion;
  const account = await lockUser(tx, userId, "update");
  await tx.select().from(wallets).where(eq(wallets.userId, userId)).for("update");
  // A payment that is still open ends within minutes, perhaps with money in the wallet.
  const isPaying = and(eq(payments.userId, userId), inArray(payments.status, ["created", "pending"]));
  if ((await tx.$count(payments, isPaying)) > 0) return [];

  // A deletion would set the phone number and the identity free, and with them whoever was banned.
  const isClosed = account.status === "disabled";
  const isLate = deletion.status === "blocked" && addHours(deletion.createdAt, MOST_DAYS * 24) <= clock.now();
  const reasons = [
    isClosed && "账号已停用",
    (await hasBoughtMembership(tx, deletion)) && "申请后购买了会员",
    isLate && "未了结的事项没有及时处理完毕",
  ];
  // These two notices are no warnings: with a subject they do not lead to the password.
  const about = { entityType: "user", entityId: userId } as const;
  const why = reasons.find(Boolean);
  if (why) {
    await withdrawDeletions(tx, eq(deletions.id, id));
    const body = `${why}，注销申请已自动撤销，账号不会被注销。如仍需注销，请重新申请。`;
    await notifyUser(tx, userId, {
      type: "security",
      severity: "warning",
      title: "账号注销申请已撤销",
      body,
      alsoBySms: "注销申请已自动撤销",
      ...about,
    });
    return [];
  }
  const blockers = await blockersOf(tx, account);
  const outcome: Partial<Deletion> =
    blockers.length > 0
      ? { status: "blocked", dueAt: addHours(clock.now(), 24) }
      : { status: "executed", dueAt: clock.now() };
  await tx
    .update(deletions)
    .set({ ...outcome, blockers })
    .where(eq(deletions.id, id));
  if (blockers.length === 0) return eraseAccount(tx, account);
  if (deletion.status === "pending") {
    const reasons = blockers.map(({ message }) => message).join("；");
    const body = `${reasons}。系统一周内每天复查，处理完毕后账号将被注销；在此之前仍可撤销申请。`;
    await notifyUser(tx, userId, {
      type: "security",
      severity: "warning",
      title: "账号注销暂缓执行",
      body,
      alsoBySms: "注销暂缓执行，请处理未了结的事项",
      ...about,
    });
  }
  return [];
}

/** Since he asked for the deletion. A pack says nothing: one may be bought to empty the wallet. */
async function hasBoughtMembership(tx: Tx, deletion: Deletion): Promise<boolean> {
  const { userId, benefits, status, amountCents, paidAt } = productOrders;
  const isMembership = and(eq(userId, deletion.userId), isNotNull(benefits));
  const isPaidSince = and(eq(status, "paid"), gt(amountCents, 0), gt(paidAt, deletion.createdAt));
  return (await tx.$count(productOrders, and(isMembership, isPaidSince))) > 0;
}
