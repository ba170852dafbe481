import { randomBytes } from "node:crypto";
import { and, eq } from "drizzle-orm";
import type { FastifyReply } from "fastify";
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
import { maskAccount } from "../../rules/masks";
import type { Settings } from "../base/settings";
import type { Database, Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { challenges, files } from "../database/schema";
import { cleanPicture } from "../files/picture-content";
import { keepPictures, releaseReplacedAvatars, storeContent } from "../files/pictures";
import { deleteUnused } from "../files/unused-files";
import { anyone, holdAccount } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked } from "../http/asked";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { outsidePage, WAY_BACK } from "../outside/page";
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
import { isTaken, replaceBinding, warnOfNewPayee } from "./payout-bindings";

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
      if (request) return send(reply, await question(db, request, state));
      return send(reply, await inTransaction(db, (tx) => finish(tx, state, null, null, settings)));
    },
    anyone,
  );
  answer(
    app,
    FinishWechatBinding,
    async ({ query: { code, state = "" }, server: { db, settings, storage } }, reply) => {
      const request = await openRequest(db, state, settings);
      // Asked for before anything is locked: the answer may take long, and a code serves once.
      const account =
        request && code
          ? await wechatChannel(settings)
              .account(code)
              .catch(() => null)
          : null;
      const avatarId =
        request && account?.picture
          ? await receiveAvatar(db, storage, request.userId, account.picture)
          : null;
      const words = await inTransaction(db, (tx) => finish(tx, state, account, avatarId, settings));
      if (avatarId) await deleteUnused(db, storage, eq(files.id, avatarId));
      return send(reply, words);
    },
    anyone,
  );
  app.get<{ Querystring: { state: string } }>(
    `${PATH}/callback/stand-in`,
    { schema: { querystring: Type.Object({ state: Type.String({ pattern: "^[\\w.-]+$" }) }) }, ...anyone },
    async ({ query: { state }, server: { settings } }, reply) => {
      wechatChannel(settings);
      return reply.type("text/html; charset=utf-8").send(standInPage(state));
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
type Words = [title: string, text: string, controls?: string];

const endings: Record<Status, Words> = {
  pending: ["授权未完成", "请返回榕帆集重新发起"],
  completed: ["微信绑定成功", "可以返回榕帆集继续操作"],
  failed: ["微信绑定未完成", "请返回榕帆集重新发起授权"],
  expired: ["授权链接已失效", "请返回榕帆集重新发起"],
};

const send = (reply: FastifyReply, [title, text, controls = WAY_BACK]: Words) =>
  reply.type("text/html; charset=utf-8").send(outsidePage(title, text, controls));

/** The request that a link belongs to; null unless it bears the secret. */
async function findRequest(db: Database | Tx, state: string, settings: Settings) {
  const [id = "", secret = ""] = state.split(".");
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
async function question(db: Database, { userId }: { userId: Id<"user"> }, state: string): Promise<Words> {
  const { publicId, phone } = await findUser(db, userId);
  return [
    "绑定到这个账号？",
    `榕帆集账号 ID：${publicId}<br>手机号 ${maskAccount(phone ?? "")}<br>绑定后，该账号的微信提现会付到你的微信。如果这不是你的账号，请不要绑定。`,
    `<form method="post" enctype="text/plain"><button class="main">是我的账号，确认绑定</button></form>
<a href="?state=${state}">不是我的账号</a>`,
  ];
}

/** Without a picture that can be read, the account is bound all the same. */
async function receiveAvatar(db: Database, storage: Storage, userId: Id<"user">, bytes: Buffer) {
  const picture = await cleanPicture(bytes);
  return picture && storeContent(db, storage, userId, { purpose: "picture", ...picture });
}

/** Binds whoever agreed in WeChat, and gives what the page says about it. */
async function finish(
  tx: Tx,
  state: string,
  account: WechatAccount | null,
  avatarId: Id<"file"> | null,
  settings: Settings,
): Promise<Words> {
  const found = await findRequest(tx, state, settings);
  if (!found) return endings.expired;
  const { userId } = found;
  await lockUser(tx, userId);
  const request = await lockChallenge(tx, "wechat", found.id);
  if (!request) return endings.expired;
  if (statusOf(request) !== "pending") return endings[statusOf(request)];

  const end = (status: Status) => tx.update(challenges).set({ status }).where(eq(challenges.id, request.id));
  if (!account) {
    await end("failed");
    return endings.failed;
  }
  if (await isTaken(tx, userId, "wechat", account.openId, settings)) {
    await end("failed");
    return ["微信绑定未完成", "该微信已绑定其他榕帆集账号"];
  }
  const { openId, nickname } = account;
  if (avatarId) await keepPictures(tx, [avatarId], userId);
  await replaceBinding(
    tx,
    userId,
    { type: "wechat", status: "verified", account: openId, nickname, avatarId },
    settings,
  );
  await releaseReplacedAvatars(tx, userId);
  await warnOfNewPayee(tx, userId, "你的账号刚刚绑定了微信收款账户");
  await end("completed");
  return endings.completed;
}
