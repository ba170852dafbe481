import { randomBytes } from "node:crypto";
import { and, eq } from "drizzle-orm";
import { toDataURL } from "qrcode";
import { Type } from "typebox";
import type { Id } from "../../contract/common";
import {
  FinishWechatBinding,
  ReadWechatBinding,
  ReturnFromWechat,
  StartWechatBinding,
} from "../../contract/profile";
import { WECHAT_CODE_MINUTES } from "../../rules/deadlines";
import { html } from "../../rules/markup";
import { maskAccount } from "../../rules/masks";
import type { Settings } from "../base/settings";
import { ownTurns } from "../base/turns";
import type { Database, Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { challenges, payoutBindings } from "../database/schema";
import { cleanPicture } from "../files/picture-content";
import { keepPictures, releaseReplacedAvatars, storeContent } from "../files/pictures";
import { anyone, holdAccount } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { checkNotJustReset } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { type PageWords, sendPage } from "../outside/page";
import type { Storage } from "../outside/storage";
import { standInPage, type WechatAccount, wechatChannel } from "../outside/wechat";
import { findUser, lockUser } from "../records/users";
import {
  type Challenge,
  endWechatRequests,
  isAnswer,
  isChallengeId,
  isExpired,
  lockChallenge,
  openChallenge,
} from "./challenges";
import { accountDigest, isTaken, replaceBinding, warnOfNewPayee } from "./payout-bindings";

const PATH = "/auth/wechat/official-account";

/** The user starts in the app, agrees in WeChat, perhaps on another phone, and the app asks how it went. */
export const wechatBindingRoutes: Routes = async (app) => {
  answer(app, StartWechatBinding, transact(startBinding));
  answer(app, ReadWechatBinding, read(readBinding));
  answer(
    app,
    ReturnFromWechat,
    async ({ query: { code, state = "" }, server: { db, settings } }, reply) => {
      const request = code && (await openRequest(db, state, settings));
      if (request) return sendPage(reply, await question(db, request, state));
      const { words } = await finishInTurn(db, state, undefined, settings);
      return sendPage(reply, words);
    },
    anyone,
  );
  answer(
    app,
    FinishWechatBinding,
    async ({ query: { code, state = "" }, server: { db, settings, storage }, log }, reply) => {
      const { words, bound } = await finishInTurn(db, state, code, settings);
      if (bound?.picture) {
        await addAvatar(db, storage, bound.binding, bound.picture).catch((error) => log.warn(error));
      }
      return sendPage(reply, words);
    },
    anyone,
  );
  app.get<{ Querystring: { state: string } }>(
    `${PATH}/callback/stand-in`,
    { schema: { querystring: Type.Object({ state: Type.String({ pattern: "^[\\w.-]+$" }) }) }, ...anyone },
    async ({ query: { state }, server: { settings } }, reply) => {
      wechatChannel(settings);
      return sendPage(reply, standInPage(state));
    },
  );
};

async function startBinding(tx: Tx, { user, origin, settings }: Asked<typeof StartWechatBinding>) {
  const channel = wechatChannel(settings);
  // Of two starts at once only one may stay open: the other link would replace what the first has bound.
  await lockUser(tx, user.id);
  // Whoever held the lock may have ended this session, and with it all links.
  await holdAccount(tx, user);
  await endWechatRequests(tx, user.id);
  checkRecentSignIn(user, QUARTER_HOUR, "绑定用来收款的微信账户");
  await checkNotJustReset(tx, user.id, "设置收款账户");
  const secret = randomBytes(24).toString("base64url");
  const id = await openChallenge(
    tx,
    "wechat",
    { userId: user.id, secret, minutes: WECHAT_CODE_MINUTES },
    settings,
  );
  const authorizationUrl = channel.authorizationUrl(`${origin}/api/v1${PATH}/callback`, `${id}.${secret}`);
  return {
    bindingRequest: { id },
    authorizationUrl,
    qrCodeDataUrl: await toDataURL(authorizationUrl, { width: 460, margin: 2 }),
  };
}

/** An unknown request counts as expired: after an error the app would go on asking. */
async function readBinding(db: Database, { user, params }: Asked<typeof ReadWechatBinding>) {
  const id = params.requestId;
  const request = isChallengeId(id)
    ? await db.query.challenges.findFirst({
        where: and(eq(challenges.id, id), eq(challenges.type, "wechat"), eq(challenges.userId, user.id)),
      })
    : undefined;
  return { bindingRequest: { id, status: request ? statusOf(request) : "expired" } };
}

const statusOf = (request: Challenge): Status =>
  request.status === "pending" && isExpired(request) ? "expired" : (request.status as Status);

type Status = "pending" | "completed" | "failed" | "expired";

const endings: Record<Status, PageWords> = {
  pending: ["授权未完成", "请返回榕帆集重新发起"],
  // Also for whoever comes second: a link that was forwarded binds the first.
  completed: ["微信绑定成功", "请回到榕帆集，核对显示的微信昵称是不是你的；如果不是，请立即重新绑定"],
  failed: ["微信绑定未完成", "请返回榕帆集重新发起授权"],
  expired: ["授权链接已失效", "请返回榕帆集重新发起"],
};

/** The request that a link belongs to; null unless it bears the secret. */
async function findRequest(db: Database | Tx, state: string, settings: Settings) {
  const [, id = "", secret = ""] = /^([\w-]+)\.([\w-]+)$/.exec(state) ?? [];
  if (!isChallengeId(id)) return null;
  const request = await db.query.challenges.findFirst({
    where: and(eq(challenges.id, id), eq(challenges.type, "wechat")),
  });
  if (!request?.userId || !isAnswer(secret, request, settings)) return null;
  return { ...request, userId: request.userId };
}

async function openRequest(db: Database, state: string, settings: Settings) {
  const request = await findRequest(db, state, settings);
  return request && statusOf(request) === "pending" ? request : null;
}

/**
 * Whoever is sent a link could bind his WeChat to the sender's account. The number tells whose it is: a name can be
 * anybody's. The form is sent to this very address, so that no link can answer it.
 */
async function question(db: Database, { userId }: { userId: Id<"user"> }, state: string): Promise<PageWords> {
  const { publicId, phone } = await findUser(db, userId);
  return [
    "绑定到这个账号？",
    html`榕帆集账号 ID：${publicId}<br>手机号 ${maskAccount(phone ?? "")}<br>绑定后，该账号的微信提现会付到你的微信。如果这不是你的账号，请不要绑定。`,
    html`<form method="post" enctype="text/plain"><button class="main">是我的账号，确认绑定</button></form>
<a href="?state=${state}">不是我的账号</a>`,
  ];
}

const inItsTurn = ownTurns("正在确认授权，请稍后再试", { mostWaiting: 5 });

/**
 * WeChat answers while the request is locked. Whoever presses many times waits without a connection to the database:
 * nobody is signed in here, and so has no line of his own.
 */
function finishInTurn(db: Database, state: string, code: string | undefined, settings: Settings) {
  // An id may also be written in capitals.
  return inItsTurn(state.toLowerCase(), () => inTransaction(db, (tx) => finish(tx, state, code, settings)));
}

/** Binds whoever agreed in WeChat, and gives what the page says about it. Without a code he has declined. */
async function finish(
  tx: Tx,
  state: string,
  code: string | undefined,
  settings: Settings,
): Promise<{ words: PageWords; bound?: Bound }> {
  const found = await findRequest(tx, state, settings);
  if (!found) return { words: endings.expired };
  const { userId } = found;
  await lockUser(tx, userId);
  const request = await lockChallenge(tx, "wechat", found.id);
  if (!request) return { words: endings.expired };
  if (statusOf(request) !== "pending") return { words: endings[statusOf(request)] };

  const end = (status: Status) => tx.update(challenges).set({ status }).where(eq(challenges.id, request.id));
  // Asked for with the request locked: a code serves once, and of two presses the second waits for the first.
  const account = code ? await askWechat(code, settings) : null;
  if (!account) {
    await end("failed");
    return { words: endings.failed };
  }
  if (await isTaken(tx, userId, "wechat", account.openId, settings)) {
    await end("failed");
    return { words: ["微信绑定未完成", "该微信已绑定其他榕帆集账号"] };
  }
  const binding =
    (await renameBound(tx, userId, account, settings)) ?? (await bindNew(tx, userId, account, settings));
  await end("completed");
  return { words: endings.completed, bound: { binding, picture: account.picture } };
}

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
  const payee = { type: "wechat", status: "verified", account: openId, nickname } as const;
  const binding = await replaceBinding(tx, userId, payee, settings);
  await releaseReplacedAvatars(tx, userId);
  await warnOfNewPayee(tx, userId, "你的账号刚刚绑定了微信收款账户");
  return binding;
}

const askWechat = (code: string, settings: Settings) =>
  wechatChannel(settings)
    .account(code)
    .catch((error) => {
      console.error("WeChat account not read:", error);
      return null;
    });

interface Bound {
  binding: typeof payoutBindings.$inferSelect;
  picture: Buffer | null;
}

/** The account is bound already, and stays so without a picture that can be read. */
async function addAvatar(db: Database, storage: Storage, { id, userId }: Bound["binding"], bytes: Buffer) {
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
