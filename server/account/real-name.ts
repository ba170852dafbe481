/*
 * Checks a user's name and ID number with an outside provider and records the outcome. `countTry`
 * admits the request and counts it, `askProvider` waits for the answer without holding a
 * transaction, and `applyAnswer` stores the check in a transaction of its own. A clear answer goes
 * straight to `decideIdentity`; a pending one waits for an administrator, whose decision ends in
 * the same function. The check row, the user's `identityStatus` and the payout bindings have to
 * agree, so they change together.
 */
import { and, desc, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type Verification, VerifyRealName } from "../../contract/profile";
import { isOldEnough, TOO_YOUNG } from "../../rules/age";
import { clock } from "../base/clock";
import { invalid, Refusal } from "../base/refusal";
import { decrypt, digest, encrypt } from "../base/secrets";
import type { Settings } from "../base/settings";
import { type Database, inTransaction, only, type Tx } from "../database/connection";
import { tellFault } from "../database/faults";
import { identityChecks, payoutBindings, users } from "../database/schema";
import { updateEligibility } from "../growth/eligibility";
import { answer, type Routes } from "../http/answer";
import type { Asked, ReplyTo } from "../http/asked";
import { countAttempt, endOfToday, forgetOneAttempt, thirtyAMinute } from "../http/attempts";
import { checkNotJustReset } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { transactAround } from "../http/transact";
import { type IdentityAnswer, identityProvider } from "../outside/identity";
import { notifyAdministrators, notifyUser } from "../records/notices";
import { lockUser } from "../records/users";
import { IDENTITY_TAKEN, readClaim, withIdentity } from "./one-person";
import { checkAlipayFree, isTaken, submitAlipay } from "./payout-bindings";

export const realNameRoutes: Routes = async (app) => {
  answer(app, VerifyRealName, transactAround(countTry, askProvider, applyAnswer), thirtyAMinute);
};

type Check = typeof identityChecks.$inferSelect;
type Request = Asked<typeof VerifyRealName>;

/** Nobody may find out by trying which names and numbers belong together. Each try also costs the operator money. */
const TRIES_A_DAY = 10;
/**
 * Counting a try and taking it back must use the same key, or a returned try would be taken from
 * another counter.
 */
const triesOf = ({ id }: Request["user"]) => `real-name:${id}`;

const noAnswer = { status: "failed", reason: "认证服务没有返回结果，请稍后重新提交。" } as const;

/**
 * A reply given here ends the request without asking the provider; null lets it go on. Whoever is
 * refused or already has a check waiting loses no try.
 */
async function countTry(tx: Tx, asked: Request): Promise<ReplyTo<Request> | null> {
  const waiting = await checkMayVerify(tx, asked);
  if (waiting) return waiting;
  const { user, settings } = asked;
  // Throws where there is no service, before a try is counted.
  identityProvider(settings);
  const limit = {
    count: TRIES_A_DAY,
    until: endOfToday(),
    refusal: () => "今日实名认证次数已用完，请明天再试",
  };
  await countAttempt(tx, triesOf(user), limit, settings);
  return null;
}

/** Refuses whoever may not be checked, and gives the check that already waits for an administrator. */
async function checkMayVerify(tx: Tx, { user, body }: Request) {
  const account = await lockUser(tx, user.id);
  if (account.identityStatus === "verified") throw new Refusal("REAL_NAME_VERIFIED", "已完成实名认证");
  const open = await tx.query.identityChecks.findFirst({
    where: and(eq(identityChecks.userId, user.id), eq(identityChecks.status, "pending")),
  });
  // Comes before the checks on age and sign-in, so a repeated request learns of the waiting check
  // even when its sign-in is no longer recent.
  if (open) return { verification: { id: open.id, status: open.status } };
  if (!isOldEnough(body.idNumber, clock.now())) throw invalid(TOO_YOUNG);
  checkRecentSignIn(user, QUARTER_HOUR, `以 ${body.name} 的身份完成实名认证`);
  await checkNotJustReset(tx, user.id, "进行实名认证");
  return null;
}

function askProvider(db: Database, { user, body, settings }: Request): Promise<IdentityAnswer> {
  return identityProvider(settings)
    .check(body)
    .catch(async (error) => {
      // A `Refusal` gives the try back, in a new transaction because the one that counted it is
      // over. Any other error is reported and becomes a failed check, and that try stays counted.
      if (error instanceof Refusal) {
        await inTransaction(db, (tx) => forgetOneAttempt(tx, triesOf(user), settings));
        throw error;
      }
      tellFault("identity check", error);
      return noAnswer;
    });
}

async function applyAnswer(tx: Tx, asked: Request, answer: IdentityAnswer): Promise<ReplyTo<Request>> {
  // Asked again, because the account may have changed while the provider was answering. If two
  // requests ran side by side and the first left a check pending, the second returns that check
  // and adds no row.
  const waiting = await checkMayVerify(tx, asked);
  if (waiting) return waiting;
  const { user, body, settings } = asked;
  const { name, idNumber, alipayAccount } = body;
  // The digest lets identities be compared without decrypting them; the encrypted copies below are
  // for what has to be read again.
  const identityDigest = digest(idNumber, settings);
  let { status, reason } = answer;
  // Only now: while the service is not paid for, tries are free, and would tell whose numbers and accounts are in use.
  if (status === "verified" || status === "pending") {
    const { fault, doubt } = await readClaim(tx, user.id, identityDigest);
    const wayOut = fault === IDENTITY_TAKEN ? "，请登录该账号，或联系客服核实" : "";
    if (fault) throw new Refusal("IDENTITY_IN_USE", fault + wayOut);
    if (alipayAccount) await checkAlipayFree(tx, user.id, alipayAccount, settings);
    // A doubt sends even a verified answer to an administrator: "verified" becomes "pending" with
    // the reason "核验一致，但" plus the doubt. An answer already pending keeps its own reason, with the
    // doubt added to it.
    if (doubt) [status, reason] = ["pending", (status === "verified" ? "核验一致，但" : reason) + doubt];
  }
  // No status is given, so the row starts with the column's default. `decideIdentity` overwrites
  // it, but `awaitReview` does not touch the check, so a waiting check relies on that default
  // being "pending".
  const values = {
    userId: user.id,
    provider: identityProvider(settings).name,
    reason,
    nameEnc: encrypt(name, settings),
    numberEnc: encrypt(idNumber, settings),
    identityDigest,
    alipayEnc: alipayAccount ? encrypt(alipayAccount, settings) : null,
  };
  const check = await only(tx.insert(identityChecks).values(values).returning());
  if (status === "pending") await awaitReview(tx, check);
  else await decideIdentity(tx, check, { status, reason }, settings);
  return { verification: { id: check.id, status } };
}

/** Before the identity is verified for whoever it belongs to. A closed account that is restored has to prove another. */
export async function takeIdentity(tx: Tx, holderId: Id<"user">) {
  // The same outcome goes to the verified checks and to all payout bindings of the holder,
  // whatever their status. Checks that are not verified stay as they are.
  const lost = { status: "rejected", reason: "该身份信息已由其他账号认证" } as const;
  await tx
    .update(identityChecks)
    .set(lost)
    .where(and(eq(identityChecks.userId, holderId), eq(identityChecks.status, "verified")));
  await tx
    .update(payoutBindings)
    .set({ ...lost, updatedAt: clock.now() })
    .where(eq(payoutBindings.userId, holderId));
  await tx
    .update(users)
    .set({ identityStatus: "rejected", identityDigest: null, realNameEnc: null, verifiedAt: null })
    .where(eq(users.id, holderId));
}

async function awaitReview(tx: Tx, { id, userId }: Check) {
  await tx.update(users).set({ identityStatus: "pending" }).where(eq(users.id, userId));
  await notifyAdministrators(tx, {
    type: "identity",
    title: "实名认证待审核",
    body: "有一份实名认证等待人工审核。",
    entityType: "identity_verification",
    entityId: id,
  });
}

/**
 * A decision ends a check, so "pending" is ruled out by the type. `decidedBy` is left out when the
 * provider's answer decides.
 */
type Decision = {
  status: Exclude<Verification["status"], "pending">;
  reason: string;
  decidedBy?: Id<"user">;
};

/** Why a user's last check has not passed */
export async function realNameReason(db: Database | Tx, { id, identityStatus }: typeof users.$inferSelect) {
  // Other states have nothing to explain and cost no query. Below, the highest id is taken as the
  // latest check.
  if (identityStatus !== "rejected" && identityStatus !== "failed") return "";
  const last = await db.query.identityChecks.findFirst({
    columns: { reason: true },
    where: eq(identityChecks.userId, id),
    orderBy: desc(identityChecks.id),
  });
  return last?.reason ?? "";
}

/** Ends a check, by the provider's word or an administrator's. Whoever decides holds the lock on the account. */
export async function decideIdentity(tx: Tx, check: Check, decision: Decision, settings: Settings) {
  const { id, userId, nameEnc, identityDigest, alipayEnc, createdAt } = check;
  const { status } = decision;
  const now = clock.now();
  await tx
    .update(identityChecks)
    .set({ ...decision, decidedAt: now })
    .where(eq(identityChecks.id, id));
  // False unless verified, and spreading false adds nothing: a failed or rejected check changes
  // only `identityStatus`. The name is copied in its encrypted form.
  const person = status === "verified" && {
    ...(await withIdentity(tx, await lockUser(tx, userId), identityDigest)),
    realNameEnc: nameEnc,
    verifiedAt: now,
  };
  await tx
    .update(users)
    .set({ identityStatus: status, ...person })
    .where(eq(users.id, userId));
  await notifyUser(tx, userId, {
    type: "identity",
    severity: status === "verified" ? "success" : "warning",
    title: status === "verified" ? "实名认证已通过" : "实名认证未通过",
    body: status === "verified" ? "身份信息已通过核验。" : decision.reason,
    entityType: "identity_verification",
    entityId: id,
  });
  if (status !== "verified") return;
  // Runs after the user's row has been updated, so that within this transaction the account
  // already counts as verified.
  await updateEligibility(tx, userId);
  const alipay = alipayEnc && decrypt(alipayEnc, settings);
  // Where somebody else has bound the account while the check was waiting, the user has to name another.
  if (alipay && !(await isTaken(tx, userId, "alipay", alipay, settings))) {
    // Passes the time of the check, not of the decision: after a review that may be much later
    // than when the user named the account.
    await submitAlipay(tx, userId, alipay, settings, createdAt);
  }
}
