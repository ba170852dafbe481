import { and, eq } from "drizzle-orm";
import type { FastifyInstance } from "fastify";
import type { Id } from "../../contract/common";
import type { Settings } from "../base/settings";
import { inTransaction, type Tx } from "../database/connection";
import { payoutBindings, withdrawals } from "../database/schema";
import { cleanPicture } from "../files/picture-content";
import { keepPictures, releaseReplacedAvatars, storeContent } from "../files/pictures";
import type { WechatAccount } from "../outside/wechat";
import { lockUser } from "../records/users";
import { accountDigest, replaceBinding, warnOfNewPayee } from "./payout-bindings";

type Binding = typeof payoutBindings.$inferSelect;

/** Makes who agreed in WeChat the user's payee there. */
export const bindWechat = async (tx: Tx, userId: Id<"user">, account: WechatAccount, settings: Settings) =>
  (await renameBound(tx, userId, account, settings)) ?? (await bindNew(tx, userId, account, settings));

/** The same account again keeps what has been proved about it, on which its user's inviter depends. */
async function renameBound(
  tx: Tx,
  userId: Id<"user">,
  { openId, nickname }: WechatAccount,
  settings: Settings,
) {
  const isSame = and(
    eq(payoutBindings.userId, userId),
    eq(payoutBindings.type, "wechat"),
    eq(payoutBindings.status, "verified"),
    eq(payoutBindings.accountDigest, accountDigest(openId, settings)),
  );
  const [bound] = await tx.update(payoutBindings).set({ nickname }).where(isSame).returning();
  return bound;
}

async function bindNew(tx: Tx, userId: Id<"user">, { openId, nickname }: WechatAccount, settings: Settings) {
  const nameChecked = await isNameChecked(tx, userId, settings);
  const payee = { type: "wechat", status: "verified", account: openId, nickname, nameChecked } as const;
  const binding = await replaceBinding(tx, userId, payee, settings);
  await releaseReplacedAvatars(tx, userId);
  await (settings.wechatPayouts
    ? warnOfNewPayee(tx, userId, "你的账号刚刚绑定了微信收款账户")
    : warnOfNewPayee(tx, userId, "你的账号刚刚绑定了微信", {
        what: "微信账户",
        alsoBySms: "账号有了新的第三方账户",
      }));
  return binding;
}

/**
 * Binding an account proves nothing: its name is checked by a payment to it. Where WeChat cannot be paid, any payout has
 * to do, before the binding or after it, as each goes to an account in the user's verified name.
 */
async function isNameChecked(tx: Tx, userId: Id<"user">, { wechatPayouts }: Settings) {
  const isPaid = and(eq(withdrawals.userId, userId), eq(withdrawals.status, "paid"));
  return !wechatPayouts && (await tx.$count(withdrawals, isPaid)) > 0;
}

/** The account is bound already, and stays so without a picture that can be read. */
export async function addAvatar({ db, storage }: FastifyInstance, { id, userId }: Binding, bytes: Buffer) {
  const picture = await cleanPicture(bytes);
  if (!picture) return;
  const avatarId = await storeContent(db, storage, userId, { purpose: "picture", ...picture });
  await inTransaction(db, async (tx) => {
    await lockUser(tx, userId);
    const isStill = eq(payoutBindings.id, id);
    const { rowCount } = await tx.update(payoutBindings).set({ avatarId }).where(isStill);
    if (!rowCount) return;
    await keepPictures(tx, [avatarId], userId);
    await releaseReplacedAvatars(tx, userId);
  });
}
