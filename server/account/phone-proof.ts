import { randomBytes, randomInt } from "node:crypto";
import { setTimeout } from "node:timers/promises";
import { eq } from "drizzle-orm";
import { CreateCaptcha, type ProofPurpose, SendSmsCode, VerifySmsCode } from "../../contract/account";
import type { Id } from "../../contract/common";
import { SMS_CODE_MINUTES } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { type Database, inTransaction, type Tx } from "../database/connection";
import { tellFault } from "../database/faults";
import { challenges, users } from "../database/schema";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, Visitor } from "../http/asked";
import { forgetOneAttempt } from "../http/attempts";
import { checkMayChangePhone } from "../http/phone-hold";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { storedRefusal, transact, transactAfter, writeInSteps } from "../http/transact";
import { smsChannel, whyNotSent } from "../outside/sms";
import { checkSwitch } from "../records/configuration";
import { createCaptcha, drawCaptcha, smsSentFor, useCaptcha } from "./captcha";
import { type Challenge, isAnswer, isExpired, lockChallenge, openChallenge } from "./challenges";
import { countCode, SECONDS_BETWEEN, unusedFrom } from "./code-limits";
import { howDeviceIsKnown } from "./sessions";
import { hasAccount } from "./users";

/** Whoever registers, resets a password or changes a phone proves the number: captcha, SMS code, token, use. */
export const phoneProofRoutes: Routes = async (app) => {
  answer(app, CreateCaptcha, transactAfter(drawCaptcha, createCaptcha), anyone);
  answer(app, SendSmsCode, writeInSteps(sendCode), anyone);
  answer(app, VerifySmsCode, transact(verifyCode), anyone);
};

const CODE_TRIES = 5;
const TOKEN_MINUTES = 10;
/** How long a request waits to learn that the message has failed */
const AT_ONCE_MS = 1000;

type Request = Asked<typeof SendSmsCode, Visitor>;

/**
 * The message goes out after the commit. A provider that is slow or fails holds no connection, and takes neither the
 * code nor its counts back: else one captcha would be good for any number of messages.
 */
async function sendCode(db: Database, asked: Request) {
  const { phone, purpose } = asked.body;
  const sendSms = smsChannel(asked.settings);
  const opened = await inTransaction(db, (tx) => openCode(tx, asked).catch(storedRefusal));
  if (opened instanceof Refusal) throw opened;
  const { code, ...reply } = opened;
  if (!code) return reply;
  const problem = sendSms(phone, purpose, code).then(
    () => "",
    (error) => {
      tellFault("an SMS code", error);
      return whyNotSent(error);
    },
  );
  // The answer about a password must not tell who has an account, neither by its words nor by its time.
  if (purpose === "reset_password") return reply;
  const why = await Promise.race([problem, setTimeout(AT_ONCE_MS, "", { ref: false })]);
  if (why) throw new Refusal("CAPTCHA_USED", why, { status: 400 });
  return reply;
}

/** Gives the code too, unless there is nobody to send it to. */
async function openCode(tx: Tx, { user, body, deviceId, networkAddress, settings }: Request) {
  const { phone, purpose } = body;
  const userId = await provingUser(tx, purpose, user, `向 ${phone} 发送更换登录手机号的验证码`);
  // A repeated request whose first reply was lost gets the SMS that was sent then, and no second one.
  const sent = await smsSentFor(tx, body, settings);
  if (isOpen(sent, { phone, purpose, userId })) {
    const secondsSince = Math.floor((clock.now().getTime() - sent.createdAt.getTime()) / 1000);
    // At least 1, because the app takes 0 for a full minute.
    return { smsChallengeId: sent.id, retryAfterSeconds: Math.max(1, SECONDS_BETWEEN - secondsSince) };
  }
  const captchaId = await useCaptcha(tx, body, settings);
  const known = await howDeviceIsKnown(tx, phone, { deviceId, networkAddress, settings });
  // The reply must not tell who has an account, so a number without one is answered in the same way.
  const isSent = purpose !== "reset_password" || (await hasAccount(tx, phone));
  const device = deviceId ?? networkAddress;
  await countCode(tx, { phone, purpose, isSent, known, device, networkAddress }, settings);

  const secret = String(randomInt(1_000_000)).padStart(6, "0");
  const smsChallengeId = await openChallenge(
    tx,
    "sms",
    { purpose, phone, userId, secret, minutes: SMS_CODE_MINUTES },
    settings,
  );
  await tx.update(challenges).set({ smsId: smsChallengeId }).where(eq(challenges.id, captchaId));
  return { smsChallengeId, retryAfterSeconds: SECONDS_BETWEEN, code: isSent && secret };
}

/** The user that the proof is bound to: only the change of a phone has one. */
async function provingUser(
  tx: Tx,
  purpose: ProofPurpose,
  user: Visitor,
  operation: string,
): Promise<Id<"user"> | null> {
  if (purpose === "register") await checkSwitch(tx, "registrationEnabled");
  if (purpose !== "change_phone") return null;
  if (!user) throw new Refusal("UNAUTHORIZED", "登录已失效，请重新登录");
  checkRecentSignIn(user, QUARTER_HOUR, operation);
  await checkMayChangePhone(tx, user);
  return user.id;
}

type Subject = Pick<Challenge, "phone" | "purpose" | "userId">;

const isAbout = (challenge: Challenge, { phone, purpose, userId }: Subject) =>
  challenge.phone === phone && challenge.purpose === purpose && challenge.userId === userId;

function isOpen(sms: Challenge | undefined, subject: Subject): sms is Challenge {
  return !!sms && isAbout(sms, subject) && sms.tries < CODE_TRIES && !sms.usedAt && !isExpired(sms);
}

/** Until it is spent, the right code gives a new token each time: a reply may have been lost. */
async function verifyCode(tx: Tx, { user, body, settings }: Asked<typeof VerifySmsCode, Visitor>) {
  const { phone, purpose } = body;
  const userId = await provingUser(tx, purpose, user, `把登录手机号换成 ${phone}`);
  const sms = await lockChallenge(tx, "sms", body.smsChallengeId);
  if (!isOpen(sms, { phone, purpose, userId }) || (await isOutlived(tx, sms))) {
    throw new Refusal("SMS_CHALLENGE_EXPIRED", "短信验证码已失效，请重新获取", { status: 400 });
  }
  if (!isAnswer(body.smsCode, sms, settings)) {
    await tx
      .update(challenges)
      .set({ tries: sms.tries + 1 })
      .where(eq(challenges.id, sms.id));
    throw new Refusal("SMS_CODE_INVALID", "短信验证码不正确", { status: 400, keepsChanges: true });
  }
  const secret = randomBytes(24).toString("base64url");
  const bound = { purpose, phone, userId, smsId: sms.id, secret, minutes: TOKEN_MINUTES };
  const id = await openChallenge(tx, "phone_proof", bound, settings);
  return { smsVerificationToken: `${id}.${secret}` };
}

interface Use {
  token: string;
  purpose: ProofPurpose;
  phone: string;
  userId?: Id<"user">;
}

/**
 * Spends a verification token, and with it the SMS code and its other tokens. A refusal later in the same
 * transaction leaves them unspent. Gives false when the token was right but has been spent already: the reply to
 * its first use may have been lost.
 */
export async function useProof(
  tx: Tx,
  use: Use,
  from: Pick<Request, "deviceId" | "networkAddress" | "settings">,
): Promise<boolean> {
  const { networkAddress, settings } = from;
  const sms = await lockProof(tx, use, settings);
  if (sms.usedAt) return false;
  await tx.update(challenges).set({ usedAt: clock.now() }).where(eq(challenges.id, sms.id));
  const wasCounted = !(await howDeviceIsKnown(tx, use.phone, from));
  if (wasCounted) await forgetOneAttempt(tx, unusedFrom(networkAddress), settings);
  if (await isOutlived(tx, sms)) throw unusable();
  return true;
}

/** Refuses a token as `useProof` does and spends nothing. Gives its SMS, which tells whether it is spent. */
export async function lockProof(tx: Tx, { token, purpose, phone, userId }: Use, settings: Settings) {
  const [id = "", secret = ""] = token.split(".");
  const proof = await lockChallenge(tx, "phone_proof", id);
  const isMeant = proof && isAbout(proof, { phone, purpose, userId: userId ?? null });
  if (!isMeant || !isAnswer(secret, proof, settings)) throw unusable();
  const sms = await lockChallenge(tx, "sms", proof.smsId ?? "");
  if (!sms || (!sms.usedAt && isExpired(proof))) throw unusable();
  return sms;
}

/** A code for a new password may have been talked out of its owner: the next password that is set ends it. */
async function isOutlived(tx: Tx, { purpose, phone, createdAt }: Challenge) {
  if (purpose !== "reset_password" || !phone) return false;
  // Locked, as another password may be on its way.
  const [owner] = await tx.select().from(users).where(eq(users.phone, phone)).for("no key update");
  return !!owner?.passwordChangedAt && owner.passwordChangedAt > createdAt;
}

export const unusable = () =>
  new Refusal("SMS_VERIFICATION_EXPIRED", "短信验证已失效，请重新获取验证码", { status: 400 });
