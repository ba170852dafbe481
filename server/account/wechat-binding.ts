import { randomBytes } from "node:crypto";
import { and, eq } from "drizzle-orm";
import { toDataURL } from "qrcode";
import { Type } from "typebox";
import type { Id } from "../../contract/common";
import { FinishWechatBinding, ReadWechatBinding, StartWechatBinding } from "../../contract/profile";
import { WECHAT_CODE_MINUTES } from "../../rules/deadlines";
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
import { checkRecentSignIn } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { outsidePage, WAY_BACK } from "../outside/page";
import type { Storage } from "../outside/storage";
import { standInPage, type WechatAccount, wechatChannel } from "../outside/wechat";
import { lockUser } from "../records/users";
import {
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
    FinishWechatBinding,
    async ({ query: { code, state = "" }, server: { db, settings, storage } }, reply) => {
      // Asked for before anything is locked: the answer may take long, and a code serves once.
      const account = code
        ? await wechatChannel(settings)
            .account(code)
            .catch(() => null)
        : null;
      const avatarId = account?.picture ? await receiveAvatar(db, storage, state, account.picture) : null;
      const [title, text] = await inTransaction(db, (tx) => finish(tx, state, account, avatarId, settings));
      if (avatarId) await deleteUnused(db, storage, eq(files.id, avatarId));
      return reply.type("text/html; charset=utf-8").send(outsidePage(title, text, WAY_BACK));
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
  checkRecentSignIn(user);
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

/** The app asks on and on: what it cannot know any more has expired. */
async function readBinding(db: Database, { user, params }: Asked<typeof ReadWechatBinding>) {
  const id = params.requestId;
  const request = isChallengeId(id)
    ? await db.query.challenges.findFirst({
        where: and(eq(challenges.id, id), eq(challenges.type, "wechat"), eq(challenges.userId, user.id)),
      })
    : undefined;
  return { bindingRequest: { id, status: request ? statusOf(request) : "expired" } };
}

type Request = typeof challenges.$inferSelect;
type Status = "pending" | "completed" | "failed" | "expired";

const statusOf = (request: Request): Status =>
  request.status === "pending" && isExpired(request) ? "expired" : (request.status as Status);

type Words = [title: string, text: string];

const endings: Record<Status, Words> = {
  pending: ["授权未完成", "请返回榕帆集重新发起"],
  completed: ["微信绑定成功", "可以返回榕帆集继续操作"],
  failed: ["微信绑定未完成", "请返回榕帆集重新发起授权"],
  expired: ["授权链接已失效", "请返回榕帆集重新发起"],
};

/** Without a picture that can be read, the account is bound all the same. */
async function receiveAvatar(db: Database, storage: Storage, state: string, bytes: Buffer) {
  const request = await db.transaction((tx) => lockChallenge(tx, "wechat", state.split(".")[0] ?? ""));
  const picture = request?.userId && (await cleanPicture(bytes));
  if (!request?.userId || !picture) return null;
  return storeContent(db, storage, request.userId, { purpose: "picture", ...picture });
}

/** Binds whoever agreed in WeChat, and gives what the page says about it. */
async function finish(
  tx: Tx,
  state: string,
  account: WechatAccount | null,
  avatarId: Id<"file"> | null,
  settings: Settings,
): Promise<Words> {
  const [id = "", secret = ""] = state.split(".");
  const found = isChallengeId(id)
    ? await tx.query.challenges.findFirst({ where: eq(challenges.id, id) })
    : null;
  if (found?.userId) await lockUser(tx, found.userId);
  const request = await lockChallenge(tx, "wechat", id);
  if (!request?.userId || !isAnswer(secret, request, settings)) return endings.expired;
  const { userId } = request;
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
