import { randomBytes } from "node:crypto";
import { and, eq, gt, isNull } from "drizzle-orm";
import type { FastifyInstance } from "fastify";
import { toDataURL } from "qrcode";
import type { Id } from "../../contract/common";
import {
  FinishWechatBinding,
  ReadWechatBinding,
  ReturnFromWechat,
  ShowWechatConsent,
  StartWechatBinding,
} from "../../contract/profile";
import { WECHAT_CODE_MINUTES } from "../../rules/deadlines";
import { html, type Markup } from "../../rules/markup";
import { maskAccount } from "../../rules/masks";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { ownTurns } from "../base/turns";
import { type Database, inTransaction, type Tx } from "../database/connection";
import { tellFault } from "../database/faults";
import { challenges } from "../database/schema";
import { anyone, holdAccount } from "../http/access";
import { answer, type Routes } from "../http/answer";
import { type Asked, askedOf } from "../http/asked";
import { thirtyAMinute } from "../http/attempts";
import { checkNotJustReset } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { read, transact } from "../http/transact";
import { type PageWords, sendPage } from "../outside/page";
import { type WechatAccount, wechatChannel } from "../outside/wechat";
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
import { isTaken } from "./payout-bindings";
import { addAvatar, bindWechat } from "./wechat-payee";

const PATH = "/auth/wechat/official-account";

/** The user starts in the app, agrees in WeChat, perhaps on another phone, and the app asks how it went. */
export const wechatBindingRoutes: Routes = async (app) => {
  // Each lets WeChat be asked once, also for a made-up code, and it answers the whole platform only so often.
  answer(app, StartWechatBinding, transact(startBinding), thirtyAMinute);
  answer(app, ReadWechatBinding, read(readBinding));
  answer(
    app,
    ShowWechatConsent,
    async (request, reply) => {
      const { origin, userAgent, settings } = askedOf(request);
      const { state = "" } = request.query;
      const channel = wechatChannel(settings);
      const returnAddress = `${origin}/api/v1${PATH}/callback`;
      const words = await whilePending(request.server, state, (account) =>
        channel.consentPage({ account, state, returnAddress, userAgent }),
      );
      return sendPage(reply, words);
    },
    anyone,
  );
  answer(
    app,
    ReturnFromWechat,
    async ({ query: { code, state = "" }, server }, reply) => {
      const words = code
        ? await whilePending(server, state, (account) => question(account, state, server.settings))
        : (await finishInTurn(server, state)).words;
      return sendPage(reply, words);
    },
    anyone,
  );
  answer(
    app,
    FinishWechatBinding,
    async ({ query: { code, state = "" }, server }, reply) => {
      const { words, binding, picture } = await finishInTurn(server, state, code);
      if (binding && picture) {
        const added = addAvatar(server, binding, picture);
        await added.catch((error) => tellFault("picture of a WeChat account", error));
      }
      return sendPage(reply, words);
    },
    anyone,
  );
};

async function startBinding(tx: Tx, { user, origin, settings }: Asked<typeof StartWechatBinding>) {
  wechatChannel(settings);
  // Of two starts at once only one may stay open: the other link would replace what the first has bound.
  await lockUser(tx, user.id);
  // Whoever held the lock may have ended this session, and with it all links.
  await holdAccount(tx, user);
  await endWechatRequests(tx, user.id);
  const operation = settings.wechatPayouts ? "绑定用来收款的微信账户" : "绑定微信账户";
  checkRecentSignIn(user, QUARTER_HOUR, operation);
  await checkNotJustReset(tx, user.id, operation);
  const secret = randomBytes(16).toString("hex");
  const id = await openChallenge(
    tx,
    "wechat",
    { userId: user.id, secret, minutes: WECHAT_CODE_MINUTES },
    settings,
  );
  // WeChat hands on letters and digits only.
  const state = id.replace(/-/g, "") + secret;
  const authorizationUrl = `${origin}/api/v1${PATH}/consent?state=${state}`;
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
  // Somebody has confirmed already, and WeChat has not answered yet.
  pending: ["正在绑定微信", "请回到榕帆集查看结果"],
  // Also for whoever comes second: a link that was forwarded binds the first.
  completed: ["微信绑定成功", "请回到榕帆集，核对显示的微信昵称是不是你的；如果不是，请立即重新绑定"],
  failed: ["微信绑定未完成", "请返回榕帆集重新发起授权"],
  expired: ["授权链接已失效", "请返回榕帆集重新发起"],
};

/** The request that a link belongs to; null unless it bears the secret. */
async function findRequest(db: Database, state: string, settings: Settings) {
  const [, id, secret = ""] = /^([\da-f]{32})([\da-f]+)$/.exec(state) ?? [];
  if (!id) return null;
  const request = await db.query.challenges.findFirst({
    where: and(eq(challenges.id, id as Id<"challenge">), eq(challenges.type, "wechat")),
  });
  if (!request?.userId || !isAnswer(secret, request, settings)) return null;
  return { ...request, userId: request.userId };
}

/**
 * A page of a request that is still open. Whoever is sent a link could bind his WeChat to the sender's account, so each
 * tells whose it is: by the number, since a name can be anybody's.
 */
async function whilePending(
  { db, settings }: FastifyInstance,
  state: string,
  page: (account: Markup) => PageWords,
): Promise<PageWords> {
  const request = await findRequest(db, state, settings);
  const status = request ? statusOf(request) : "expired";
  if (!request || status !== "pending") return endings[status];
  const { publicId, phone } = await findUser(db, request.userId);
  return page(html`榕帆集账号 ID：${publicId}<br>手机号 ${maskAccount(phone ?? "")}`);
}

/** The form is sent to this very address, so that no link can answer it. */
const question = (account: Markup, state: string, { wechatPayouts }: Settings): PageWords => [
  "绑定到这个账号？",
  html`${account}<br>${wechatPayouts && "绑定后，该账号的微信提现会付到你的微信。"}如果这不是你的账号，请不要绑定。`,
  html`<form method="post" enctype="text/plain"><button class="main">是我的账号，确认绑定</button></form>
<a href="?state=${state}">不是我的账号</a>`,
];

const inItsTurn = ownTurns("正在确认授权，请稍后再试", { mostWaiting: 5 });

/** Of two presses the second waits, and is told what became of the first. */
function finishInTurn(server: FastifyInstance, state: string, code?: string) {
  return inItsTurn(state, () => finish(server, state, code));
}

interface Ending {
  words: PageWords;
  binding?: Awaited<ReturnType<typeof bindWechat>>;
  picture?: Buffer | null;
}

/** Binds whoever agreed in WeChat, and gives what the page says about it. Without a code he has declined. */
async function finish({ db, settings }: FastifyInstance, state: string, code?: string): Promise<Ending> {
  const request = await findRequest(db, state, settings);
  if (!request) return { words: endings.expired };
  if (!(await takeRequest(db, request))) return { words: endings[statusOf(request)] };
  const answer = code ? await askWechat(code, settings) : endings.failed;
  return inTransaction(db, (tx) => applyAnswer(tx, request, answer, settings));
}

/**
 * WeChat takes a code once, and may take seconds to answer. So only one press asks, also where another process gets the
 * next, and meanwhile holds neither lock nor connection.
 */
async function takeRequest(db: Database, { id }: Challenge) {
  const now = clock.now();
  const isOpen = and(
    eq(challenges.status, "pending"),
    isNull(challenges.usedAt),
    gt(challenges.expiresAt, now),
  );
  const { rowCount } = await db
    .update(challenges)
    .set({ usedAt: now })
    .where(and(eq(challenges.id, id), isOpen));
  return rowCount === 1;
}

/** Who agreed, or what to tell him */
async function askWechat(code: string, settings: Settings): Promise<WechatAccount | PageWords> {
  try {
    return await wechatChannel(settings).account(code);
  } catch (error) {
    if (error instanceof Refusal) return [endings.failed[0], error.message];
    tellFault("WeChat account", error);
    return endings.failed;
  }
}

async function applyAnswer(
  tx: Tx,
  { id, userId }: { id: Id<"challenge">; userId: Id<"user"> },
  account: WechatAccount | PageWords,
  settings: Settings,
): Promise<Ending> {
  await lockUser(tx, userId);
  // Meanwhile the session from which it was opened may have ended, and with it the link.
  const request = await lockChallenge(tx, "wechat", id);
  const status = request ? statusOf(request) : "expired";
  if (status !== "pending") return { words: endings[status] };

  const end = (status: Status) => tx.update(challenges).set({ status }).where(eq(challenges.id, id));
  if (!("openId" in account)) {
    await end("failed");
    return { words: account };
  }
  if (await isTaken(tx, userId, "wechat", account.openId, settings)) {
    await end("failed");
    return { words: [endings.failed[0], "该微信已绑定其他榕帆集账号"] };
  }
  const binding = await bindWechat(tx, userId, account, settings);
  await end("completed");
  return { words: endings.completed, binding, picture: account.picture };
}
