/*
 * Gives administrators two queues, identity checks and payout bindings, and carries out their
 * decisions. The lists join each record to its user and send real names and ID numbers only
 * masked; the page and its total share one condition. Both decisions read the record to learn
 * whose account to lock, lock it, refuse what was decided meanwhile, write the outcome and record
 * it in the audit. `outcomeOf` turns the request body into the status and reason that both write.
 * An approval asks more than a rejection: the account must be active, and the identity or payee
 * must be one that it may take.
 */
import { and, asc, eq, or, sql } from "drizzle-orm";
import { alias, type PgColumn } from "drizzle-orm/pg-core";
import {
  ListBindingsToReview,
  ListIdentityChecks,
  ReviewBinding,
  ReviewIdentity,
} from "../../contract/admin/queues";
import type { Id } from "../../contract/common";
import { maskAccount, maskName } from "../../rules/masks";
import { readClaim } from "../account/one-person";
import { isOthers, takePayee } from "../account/payout-bindings";
import { decideIdentity, takeIdentity } from "../account/real-name";
import { clock } from "../base/clock";
import { conflict, notFound } from "../base/refusal";
import { decrypt } from "../base/secrets";
import type { Database, Tx } from "../database/connection";
import { identityChecks, payoutBindings, users, wallets } from "../database/schema";
import { updateEligibility } from "../growth/eligibility";
import { finishNewcomer } from "../growth/missions";
import { administrator } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { read, transact } from "../http/transact";
import { alreadyDecided } from "../records/already-decided";
import { recordDecision } from "../records/audit";
import { notifyUser } from "../records/notices";
import { lockUser, whoColumns } from "../records/users";
import { disabledLast, onePage } from "./list-parts";

/** Real names and payout accounts that wait for an administrator. */
export const accountReviewRoutes: Routes = async (app) => {
  answer(app, ListIdentityChecks, read(listChecks), administrator);
  answer(app, ReviewIdentity, transact(reviewIdentity), administrator);
  answer(app, ListBindingsToReview, read(listBindings), administrator);
  answer(app, ReviewBinding, transact(reviewBinding), administrator);
};

/** Only of what waits: the decided ones are many, and in order by the id's index alone. */
const orderOf = (status: string | undefined, id: PgColumn) =>
  status === "pending" ? [disabledLast, asc(id)] : [asc(id)];

/**
 * Each pending check comes with the disabled account that holds the same identity, if there is
 * one, so that the administrator sees from whom an approval would take it and what balance lies
 * there.
 */
async function listChecks(db: Database, { query, settings }: Asked<typeof ListIdentityChecks>) {
  // Without a status this is undefined, which filters nothing: page and total then cover pending
  // and decided checks alike.
  const wanted = query.status && eq(identityChecks.status, query.status);
  // `users` is joined twice, for who asked and for who holds the identity, so the second needs a
  // name of its own.
  const holders = alias(users, "holders");
  // The test for pending belongs to the join. In `where` it would drop decided checks from the
  // list; here they stay and merely have no holder.
  const isHolder = and(
    eq(identityChecks.status, "pending"),
    eq(holders.identityDigest, identityChecks.identityDigest),
    eq(holders.status, "disabled"),
  );
  const oldestFirst = db
    .select({
      check: identityChecks,
      user: whoColumns,
      holder: {
        publicId: holders.publicId,
        displayName: holders.displayName,
        balanceCents: sql<number>`${wallets.incomeCents} + ${wallets.bountyCents}`,
      },
    })
    .from(identityChecks)
    .innerJoin(users, eq(users.id, identityChecks.userId))
    .leftJoin(holders, isHolder)
    .leftJoin(wallets, eq(wallets.userId, holders.id))
    .where(wanted)
    .orderBy(...orderOf(query.status, identityChecks.id));
  // The total is counted over the checks alone, with the same condition as the page, so it tells
  // how many there are beyond the page shown.
  const [rows, total] = await Promise.all([
    onePage(oldestFirst.$dynamic(), query),
    db.$count(identityChecks, wanted),
  ]);
  // Name and number are stored encrypted. They are decrypted here and masked at once, so the full
  // values never enter the reply. Where the join found no holder, the key is left out.
  const items = rows.map(({ check, user, holder }) => ({
    id: check.id,
    status: check.status,
    provider: check.provider,
    // An administrator's reason takes the place of the provider's.
    providerMessage: check.decidedBy ? "" : check.reason,
    idNumberMasked: maskAccount(decrypt(check.numberEnc, settings)),
    createdAt: check.createdAt.toISOString(),
    user: { ...user, realNameMasked: maskName(decrypt(check.nameEnc, settings)) },
    ...(holder && { holder }),
  }));
  return { items, total };
}

/**
 * Rejecting needs no more than a pending check. Approving also needs an active account and a claim
 * without fault, and may first take the identity from a closed account.
 */
async function reviewIdentity(tx: Tx, { user, params, body, settings }: Asked<typeof ReviewIdentity>) {
  // This read serves to learn whose accounts to lock. Its status is not relied on, since a
  // colleague may decide the check while the locks are awaited.
  const found = await tx.query.identityChecks.findFirst({
    where: eq(identityChecks.id, params.id as Id<"identityCheck">),
  });
  if (!found) throw notFound("认证记录不存在");
  await lockWithHolder(tx, found);
  // Asked again under the locks, now for a pending check: one that was decided in between is
  // answered by `alreadyDecided` and not decided twice.
  const check = await tx.query.identityChecks.findFirst({
    where: and(eq(identityChecks.id, found.id), eq(identityChecks.status, "pending")),
  });
  if (!check) throw await alreadyDecided(tx, "identity_verification", found.id, "该认证已处理");
  const { status, reason } = outcomeOf(body);
  if (status === "verified") {
    refuseIfClosed(await lockUser(tx, check.userId));
    const { fault, holder } = await readClaim(tx, check.userId, check.identityDigest);
    if (fault) throw conflict(`不能通过：${fault}`);
    // The identity leaves its former holder before `decideIdentity` gives the check its outcome,
    // so that two accounts do not hold it together.
    if (holder) await takeIdentity(tx, holder.id);
  }
  await decideIdentity(tx, check, { status, reason, decidedBy: user.id }, settings);
  await recordDecision(tx, user.id, {
    entityType: "identity_verification",
    entityId: check.id,
    decision: body.decision,
    from: check.status,
    to: status,
    reason,
  });
  return { replayed: false };
}

/** Both accounts in one order: an approval takes the identity from the closed one. */
async function lockWithHolder(tx: Tx, { userId, identityDigest }: typeof identityChecks.$inferSelect) {
  const isHolder = and(eq(users.identityDigest, identityDigest), eq(users.status, "disabled"));
  // Sorting by id makes competing reviews queue for the same rows instead of each holding what the
  // other wants. If accounts 3 and 8 are both concerned, 3 is locked first, whichever of them
  // asked. This lock strength keeps out other updates, yet lets in new rows whose foreign keys
  // point at these users.
  await tx
    .select()
    .from(users)
    .where(or(eq(users.id, userId), isHolder))
    .orderBy(asc(users.id))
    .for("no key update");
}

/** Perhaps a colleague has shut the account because a thief had named this person or payee. */
function refuseIfClosed({ status }: Awaited<ReturnType<typeof lockUser>>) {
  // Both reviews call this for approvals only, so what a disabled account has waiting can still be
  // rejected.
  if (status !== "active") throw conflict("该账号已停用，请先查看其处置历史，恢复后才能通过");
}

/**
 * An approval has an empty reason, and `reviewBinding` depends on that when it picks the text of
 * its notice.
 */
function outcomeOf(body: Asked<typeof ReviewIdentity>["body"]) {
  return body.decision === "approve"
    ? { status: "verified" as const, reason: "" }
    : { status: "rejected" as const, reason: body.reason };
}

async function listBindings(db: Database, { query, settings }: Asked<typeof ListBindingsToReview>) {
  // A binding never fails: it is the status of identity checks alone.
  if (query.status === "failed") return { items: [], total: 0 };
  const wanted = query.status && eq(payoutBindings.status, query.status);
  const oldestFirst = db
    .select({ binding: payoutBindings, user: whoColumns, realNameEnc: users.realNameEnc })
    .from(payoutBindings)
    .innerJoin(users, eq(users.id, payoutBindings.userId))
    .where(wanted)
    .orderBy(...orderOf(query.status, payoutBindings.id));
  const [rows, total] = await Promise.all([
    onePage(oldestFirst.$dynamic(), query),
    db.$count(payoutBindings, wanted),
  ]);
  // A user without a stored real name gets no `payeeNameMasked` at all, which differs from an
  // empty one.
  const items = rows.map(({ binding: { id, status, type, accountMasked, ...times }, user, realNameEnc }) => ({
    id,
    status,
    type,
    accountMasked,
    ...(realNameEnc && { payeeNameMasked: maskName(decrypt(realNameEnc, settings)) }),
    createdAt: times.createdAt.toISOString(),
    updatedAt: times.updatedAt.toISOString(),
    user,
  }));
  return { items, total };
}

/**
 * The owner is locked before anything is judged, and the update at the end of the checks decides
 * whether this review counts.
 */
async function reviewBinding(tx: Tx, { user, params, body, settings }: Asked<typeof ReviewBinding>) {
  const found = await tx.query.payoutBindings.findFirst({ where: eq(payoutBindings.id, params.id) });
  if (!found) throw notFound("该账户已更换或不存在");
  const owner = await lockUser(tx, found.userId);
  const { status, reason } = outcomeOf(body);
  if (status === "verified") {
    refuseIfClosed(owner);
    // Asked for approvals only: an account that belongs to somebody else can be rejected but not
    // verified for a second user.
    if (await isOthers(tx, found)) throw conflict("该账户已绑定其他账号，只能驳回");
    await takePayee(tx, found);
  }
  // Only a pending binding is changed. Of two reviews of one binding the later finds no row here
  // and throws, and as all writes share `tx`, what `takePayee` did for it goes too.
  const [binding] = await tx
    .update(payoutBindings)
    .set({ status, reason, updatedAt: clock.now() })
    .where(and(eq(payoutBindings.id, found.id), eq(payoutBindings.status, "pending")))
    .returning();
  if (!binding) throw await alreadyDecided(tx, "binding", found.id, "该账户已处理或已更换");
  // Eligibility is worked out after the new status is written, for a rejection as well; the
  // newcomer's step follows for an approval alone.
  await updateEligibility(tx, binding.userId);
  if (status === "verified") await finishNewcomer(tx, { user: owner, settings });
  await notifyUser(tx, binding.userId, {
    type: "binding",
    severity: status === "verified" ? "success" : "warning",
    title: status === "verified" ? "收款账户已通过核验" : "收款账户未通过核验",
    body: reason || `${binding.accountMasked} 可以用于提现。`,
    entityType: "binding",
    entityId: binding.id,
  });
  await recordDecision(tx, user.id, {
    entityType: "binding",
    entityId: binding.id,
    decision: body.decision,
    from: found.status,
    to: status,
    reason,
  });
  return { replayed: false };
}
