import { randomBytes, randomInt } from "node:crypto";
import { eq } from "drizzle-orm";
import { CreateCaptcha, type ProofPurpose, SendSmsCode, VerifySmsCode } from "../../contract/account";
import type { Id } from "../../contract/common";
import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import type { Tx } from "../database/connection";
import { challenges } from "../database/schema";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, Visitor } from "../http/asked";
import { countAttempt, endOfToday } from "../http/attempts";
import { checkRecentSignIn, QUARTER_HOUR } from "../http/recent-sign-in";
import { transact, transactAfter } from "../http/transact";
import { smsChannel } from "../outside/sms";
import { checkSwitch } from "../records/configuration";
import { createCaptcha, drawCaptcha, smsSentFor, useCaptcha } from "./captcha";
import { type Challenge, isAnswer, isExpired, lockChallenge, openChallenge } from "./challenges";
import { isKnownDevice } from "./sessions";
import { hasAccount } from "./users";

/** Whoever registers, resets a password or changes a phone proves the number: captcha, SMS code, token, use. */
export const phoneProofRoutes: Routes = async (app) => {
  answer(app, CreateCaptcha, transactAfter(drawCaptcha, createCaptcha), anyone);
  answer(app, SendSmsCode, transact(sendCode), anyone);
  answer(app, VerifySmsCode, transact(verifyCode), anyone);
};

const CODE_MINUTES = 5;
const CODE_TRIES = 5;
const TOKEN_MINUTES = 10;
const SECONDS_BETWEEN = 60;

async function sendCode(
  tx: Tx,
  { user, body, deviceId, networkAddress, settings }: Asked<typeof SendSmsCode, Visitor>,
) {
  const { phone, purpose } = body;
  const userId = await provingUser(tx, body, user);
  const sendSms = smsChannel(settings);
  // A repeated request whose first reply was lost gets the SMS that was sent then, and no second one.
  const sent = await smsSentFor(tx, body, settings);
  if (isOpen(sent, { phone, purpose, userId })) {
    const secondsSince = Math.floor((clock.now().getTime() - sent.createdAt.getTime()) / 1000);
    // At least 1, because the app takes 0 for a full minute.
    return { smsChallengeId: sent.id, retryAfterSeconds: Math.max(1, SECONDS_BETWEEN - secondsSince) };
  }
  const captchaId = await useCaptcha(tx, body, settings);
  // Otherwise a stranger who asks for ten codes would shut the owner out until midnight.
  const asker = (await isKnownDevice(tx, phone, { deviceId })) ? `${phone}:own` : phone;
  await checkRhythm(tx, { asker, device: deviceId ?? networkAddress, address: networkAddress }, settings);

  const secret = String(randomInt(1_000_000)).padStart(6, "0");
  const smsChallengeId = await openChallenge(
    tx,
    "sms",
    { purpose, phone, userId, secret, minutes: CODE_MINUTES },
    settings,
  );
  await tx.update(challenges).set({ smsId: smsChallengeId }).where(eq(challenges.id, captchaId));
  // The reply must not tell who has an account, so a number without one is answered in the same way.
  if (purpose !== "reset_password" || (await hasAccount(tx, phone))) {
    await sendSms(phone, "短信验证码", secret);
  }
  return { smsChallengeId, retryAfterSeconds: SECONDS_BETWEEN };
}

/** The user that the proof is bound to: only the change of a phone has one. */
async function provingUser(
  tx: Tx,
  { purpose, phone }: { purpose: ProofPurpose; phone: string },
  user: Visitor,
): Promise<Id<"user"> | null> {
  if (purpose === "register") await checkSwitch(tx, "registrationEnabled");
  if (purpose !== "change_phone") return null;
  if (!user) throw new Refusal("UNAUTHORIZED", "登录已失效，请重新登录");
  checkRecentSignIn(user, QUARTER_HOUR, `把登录手机号换成 ${phone}`);
  return user.id;
}

type Subject = Pick<Challenge, "phone" | "purpose" | "userId">;

const isAbout = (challenge: Challenge, { phone, purpose, userId }: Subject) =>
  challenge.phone === phone && challenge.purpose === purpose && challenge.userId === userId;

function isOpen(sms: Challenge | undefined, subject: Subject): sms is Challenge {
  return !!sms && isAbout(sms, subject) && sms.tries < CODE_TRIES && !sms.usedAt && !isExpired(sms);
}

type From = { asker: string; device: string; address: string };

async function checkRhythm(tx: Tx, { asker, device, address }: From, settings: Settings) {
  const now = clock.now();
  const refusal = (seconds: number) => `请 ${seconds} 秒后再获取验证码`;
  const limits = [
    { what: `sms:${asker}`, count: 1, until: addMinutes(now, SECONDS_BETWEEN / 60) },
    { what: `sms-day:${asker}`, count: 10, until: endOfToday() },
    { what: `sms-device:${device}`, count: 20, until: endOfToday() },
    // A device can change its id, so the network address is limited too. Many people share one, so its limit is
    // higher.
    { what: `sms-address:${address}`, count: 100, until: addMinutes(now, 60) },
  ];
  for (const { what, ...limit } of limits) await countAttempt(tx, what, { ...limit, refusal }, settings);
}

/** Until it is spent, the right code gives a new token each time: a reply may have been lost. */
async function verifyCode(tx: Tx, { user, body, settings }: Asked<typeof VerifySmsCode, Visitor>) {
  const { phone, purpose } = body;
  const userId = await provingUser(tx, body, user);
  const sms = await lockChallenge(tx, "sms", body.smsChallengeId);
  if (!isOpen(sms, { phone, purpose, userId })) {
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
export async function useProof(tx: Tx, use: Use, settings: Settings): Promise<boolean> {
  const sms = await lockProof(tx, use, settings);
  if (sms.usedAt) return false;
  await tx.update(challenges).set({ usedAt: clock.now() }).where(eq(challenges.id, sms.id));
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

export const unusable = () =>
  new Refusal("SMS_VERIFICATION_EXPIRED", "短信验证已失效，请重新获取验证码", { status: 400 });
