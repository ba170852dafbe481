import { and, desc, eq } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { type Verification, VerifyRealName } from "../../contract/profile";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import { decrypt, digest, encrypt } from "../base/secrets";
import type { Settings } from "../base/settings";
import { type Database, only, type Tx } from "../database/connection";
import { identityChecks, payoutBindings, users } from "../database/schema";
import { updateEligibility } from "../growth/eligibility";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { countAttempt, endOfToday } from "../http/attempts";
import { checkNotJustReset } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { transact } from "../http/transact";
import { identityProvider } from "../outside/identity";
import { notifyAdministrators, notifyUser } from "../records/notices";
import { lockUser } from "../records/users";
import { IDENTITY_TAKEN, readClaim, withIdentity } from "./one-person";
import { checkAlipayFree, isTaken, submitAlipay } from "./payout-bindings";

export const realNameRoutes: Routes = async (app) => {
  answer(app, VerifyRealName, transact(verifyRealName));
};

type Check = typeof identityChecks.$inferSelect;

/** Nobody may find out by trying which names and numbers belong together. */
const TRIES_A_DAY = 10;

const noAnswer = { status: "failed", reason: "认证服务没有返回结果，请稍后重新提交。" } as const;

async function verifyRealName(tx: Tx, { user, body, settings }: Asked<typeof VerifyRealName>) {
  const { name, idNumber, alipayAccount } = body;
  const account = await lockUser(tx, user.id);
  if (account.identityStatus === "verified") throw new Refusal("REAL_NAME_VERIFIED", "已完成实名认证");
  const open = await tx.query.identityChecks.findFirst({
    where: and(eq(identityChecks.userId, user.id), eq(identityChecks.status, "pending")),
  });
  if (open) return { verification: { id: open.id, status: open.status } };
  checkRecentSignIn(user, QUARTER_HOUR, `以 ${name} 的身份完成实名认证`);
  await checkNotJustReset(tx, user.id, "进行实名认证");

  const provider = identityProvider(settings);
  const limit = {
    count: TRIES_A_DAY,
    until: endOfToday(),
    refusal: () => "今日实名认证次数已用完，请明天再试",
  };
  await countAttempt(tx, `real-name:${user.id}`, limit, settings);
  const identityDigest = digest(idNumber, settings);
  const { fault, doubt } = await readClaim(tx, user.id, identityDigest);
  const wayOut = fault === IDENTITY_TAKEN ? "，请登录该账号，或联系客服核实" : "";
  if (fault) throw new Refusal("IDENTITY_IN_USE", fault + wayOut, { keepsChanges: true });
  if (alipayAccount) await checkAlipayFree(tx, user.id, alipayAccount, settings);

  const answer = await provider.check({ name, idNumber }).catch((error) => {
    console.error("identity not checked:", error);
    return noAnswer;
  });
  const isInDoubt = doubt && (answer.status === "verified" || answer.status === "pending");
  const finding = answer.status === "verified" ? "核验一致，但" : answer.reason;
  const { status, reason } = isInDoubt ? { status: "pending" as const, reason: finding + doubt } : answer;
  const asked = {
    userId: user.id,
    provider: provider.name,
    reason,
    nameEnc: encrypt(name, settings),
    numberEnc: encrypt(idNumber, settings),
    identityDigest,
    alipayEnc: alipayAccount ? encrypt(alipayAccount, settings) : null,
  };
  const check = await only(tx.insert(identityChecks).values(asked).returning());
  if (status === "pending") await awaitReview(tx, check);
  else await decideIdentity(tx, check, { status, reason }, settings);
  return { verification: { id: check.id, status } };
}

/** Before the identity is verified for whoever it belongs to. A closed account that is restored has to prove another. */
export async function takeIdentity(tx: Tx, holderId: Id<"user">) {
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

type Decision = {
  status: Exclude<Verification["status"], "pending">;
  reason: string;
  decidedBy?: Id<"user">;
};

/** Why a user's last check has not passed */
export async function realNameReason(db: Database | Tx, { id, identityStatus }: typeof users.$inferSelect) {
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
  await updateEligibility(tx, userId);
  const alipay = alipayEnc && decrypt(alipayEnc, settings);
  // Where somebody else has bound the account while the check was waiting, the user has to name another.
  if (alipay && !(await isTaken(tx, userId, "alipay", alipay, settings))) {
    await submitAlipay(tx, userId, alipay, settings, createdAt);
  }
}
