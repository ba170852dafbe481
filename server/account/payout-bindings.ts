import { and, eq, inArray, ne } from "drizzle-orm";
import type { Id } from "../../contract/common";
import { BindAlipay, ListBindings, type PayoutBinding } from "../../contract/profile";
import { addHours } from "../../rules/deadlines";
import { maskAccount } from "../../rules/masks";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import { digest, encrypt, type Keys } from "../base/secrets";
import type { Settings } from "../base/settings";
import { type Database, only, type Tx } from "../database/connection";
import { payoutBindings, users } from "../database/schema";
import { updateEligibility } from "../growth/eligibility";
import { finishNewcomer } from "../growth/missions";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { countAttempt, endOfToday } from "../http/attempts";
import { checkNotJustReset } from "../http/phone-hold";
import { avatarAddress } from "../http/picture-address";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { notifyAdministrators, notifyUser } from "../records/notices";
import type { SmsNews } from "../records/sms-news";
import { lockUser } from "../records/users";

export const payoutBindingRoutes: Routes = async (app) => {
  answer(app, ListBindings, read(listBindings));
  answer(app, BindAlipay, transact(bindAlipay));
};

type Binding = typeof payoutBindings.$inferSelect;
type NewBinding = Pick<Binding, "type" | "status"> & Partial<Binding> & { account: string };

async function listBindings(db: Database, { user, origin, settings }: Asked<typeof ListBindings>) {
  const rows = await db
    .select({ binding: payoutBindings, identityStatus: users.identityStatus })
    .from(payoutBindings)
    .innerJoin(users, eq(users.id, payoutBindings.userId))
    .where(eq(payoutBindings.userId, user.id))
    .orderBy(payoutBindings.type);
  return {
    items: rows.map(({ binding, identityStatus }) => ({
      ...bindingReply(binding),
      ...(binding.type === "wechat" && {
        nickname: binding.nickname ?? "",
        avatarUrl: avatarAddress(origin, binding.avatarId),
        externalRealNameStatus: binding.nameChecked ? ("verified" as const) : ("unverified" as const),
        payoutEligible: identityStatus === "verified" && settings.wechatPayouts,
      }),
    })),
  };
}

const bindingReply = ({ id, type, status, accountMasked, reason }: Binding): PayoutBinding => ({
  id,
  type,
  status,
  accountMasked,
  reason,
});

/** Nobody may find out by trying which Alipay accounts belong to users. */
const TRIES_A_DAY = 10;

async function bindAlipay(tx: Tx, { user, body: { account }, settings }: Asked<typeof BindAlipay>) {
  const { identityStatus } = await lockUser(tx, user.id);
  if (identityStatus !== "verified") throw new Refusal("REAL_NAME_REQUIRED", "请先完成实名认证");
  const current = await tx.query.payoutBindings.findFirst({
    where: and(
      eq(payoutBindings.userId, user.id),
      eq(payoutBindings.type, "alipay"),
      eq(payoutBindings.accountDigest, accountDigest(account, settings)),
      ne(payoutBindings.status, "rejected"),
    ),
  });
  if (current) return { binding: bindingReply(current) };
  checkRecentSignIn(user, QUARTER_HOUR, `把提现的支付宝账户换成 ${account}`);
  await checkNotJustReset(tx, user.id, "设置收款账户");
  const limit = { count: TRIES_A_DAY, until: endOfToday(), refusal: () => "今日绑定次数已用完，请明天再试" };
  await countAttempt(tx, `bind-alipay:${user.id}`, limit, settings);
  await checkAlipayFree(tx, user.id, account, settings);
  return { binding: bindingReply(await submitAlipay(tx, user.id, account, settings)) };
}

/** The refusal keeps the count of the attempt. */
export async function checkAlipayFree(tx: Tx, userId: Id<"user">, account: string, settings: Settings) {
  if (!(await isTaken(tx, userId, "alipay", account, settings))) return;
  throw new Refusal("ALIPAY_ACCOUNT_IN_USE", "该支付宝账号已绑定其他账号", { keepsChanges: true });
}

/** An administrator decides whether the account belongs to the verified person. */
export async function submitAlipay(
  tx: Tx,
  userId: Id<"user">,
  account: string,
  settings: Settings,
  namedAt = clock.now(),
) {
  const payee = { type: "alipay", status: "pending", account, createdAt: namedAt } as const;
  const binding = await replaceBinding(tx, userId, payee, settings);
  await warnOfNewPayee(tx, userId, `你的账号提交了新的支付宝收款账户 ${binding.accountMasked}`);
  await notifyAdministrators(tx, {
    type: "binding",
    title: "收款账户待审核",
    body: `支付宝账户 ${binding.accountMasked} 等待审核。`,
    entityType: "binding",
    entityId: binding.id,
  });
  return binding;
}

export function warnOfNewPayee(
  tx: Tx,
  userId: Id<"user">,
  news: string,
  { what = "收款账户", alsoBySms = "账号有了新的收款账户" }: { what?: string; alsoBySms?: SmsNews } = {},
) {
  return notifyUser(tx, userId, {
    type: "security",
    severity: "warning",
    title: `${what}变更提醒`,
    body: `${news}。如非本人操作，请立即修改密码，在“个人信息”中换成自己的${what}，并联系客服。`,
    alsoBySms,
  });
}

/**
 * Whether a payout account is already another user's. Anybody can name an account, so only an approved one counts,
 * and none of a user whom the platform has closed.
 */
export async function isTaken(
  tx: Tx,
  userId: Id<"user">,
  type: Binding["type"],
  account: string,
  settings: Settings,
): Promise<boolean> {
  return isOthers(tx, { userId, type, accountDigest: accountDigest(account, settings) });
}

type Payee = Pick<Binding, "userId" | "type" | "accountDigest">;

export async function isOthers(tx: Tx, payee: Payee): Promise<boolean> {
  const holders = tx
    .select({ id: users.id })
    .from(payoutBindings)
    .innerJoin(users, eq(users.id, payoutBindings.userId))
    .where(and(isVerifiedElsewhere(payee), eq(users.status, "active")));
  return (await holders).length > 0;
}

const isVerifiedElsewhere = ({ userId, type, accountDigest }: Payee) =>
  and(
    eq(payoutBindings.type, type),
    eq(payoutBindings.accountDigest, accountDigest),
    eq(payoutBindings.status, "verified"),
    ne(payoutBindings.userId, userId),
  );

/** Before an account is verified for its user: a closed one that bears it too has lost it, even when it is restored. */
export async function takePayee(tx: Tx, payee: Payee) {
  const closed = tx.select({ id: users.id }).from(users).where(ne(users.status, "active"));
  await tx
    .update(payoutBindings)
    .set({ status: "rejected", reason: "该账户已由其他账号绑定", updatedAt: clock.now() })
    .where(and(isVerifiedElsewhere(payee), inArray(payoutBindings.userId, closed)));
}

/**
 * Puts an account in the place of the user's last one of its type. It is a new record: a withdrawal to the old
 * account, or the review of it, can never count for the new one.
 */
export async function replaceBinding(
  tx: Tx,
  userId: Id<"user">,
  { account, ...values }: NewBinding,
  settings: Settings,
): Promise<Binding> {
  const [last] = await tx
    .delete(payoutBindings)
    .where(and(eq(payoutBindings.userId, userId), eq(payoutBindings.type, values.type)))
    .returning();
  // It counts from when the account that it corrects was named: newcomers have only some days to name theirs.
  const isCorrection = last && (last.status === "pending" || last.updatedAt > addHours(clock.now(), -24));
  const payee = { userId, type: values.type, accountDigest: accountDigest(account, settings) };
  if (values.status === "verified") await takePayee(tx, payee);
  const inserted = tx
    .insert(payoutBindings)
    .values({
      ...values,
      ...payee,
      ...(isCorrection && { createdAt: last.createdAt }),
      accountEnc: encrypt(account, settings),
      accountMasked: maskAccount(account),
    })
    .returning();
  const binding = await only(inserted);
  await updateEligibility(tx, userId);
  if (binding.status === "verified") await finishNewcomer(tx, { user: { id: userId }, settings });
  return binding;
}

/** Mail addresses are the same in any case. */
export const accountDigest = (account: string, keys: Keys) => digest(account.toLowerCase(), keys);
