import { eq } from "drizzle-orm";
import type { CreateCaptcha, ProofPurpose } from "../../contract/account";
import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { type Database, inTransaction, type Tx } from "../database/connection";
import { challenges } from "../database/schema";
import type { Asked, Visitor } from "../http/asked";
import { countAttempt, crowdedNetwork, tooOften } from "../http/attempts";
import { counted } from "../http/own-line";
import { captchaPicture, newCaptchaCode } from "./captcha-picture";
import { type Challenge, isAnswer, isExpired, lockChallenge, openChallenge } from "./challenges";

const LIFE_MINUTES = 5;

/** Drawing one costs more than asking for it. */
const DRAWN_A_MINUTE = 300;

export async function drawCaptcha(
  db: Database,
  { user, networkAddress, settings }: Asked<typeof CreateCaptcha, Visitor>,
) {
  const refusal = user ? tooOften : crowdedNetwork("获取验证码");
  const limit = { count: DRAWN_A_MINUTE, until: addMinutes(clock.now(), 1), refusal };
  const asker = user ? counted(user) : networkAddress;
  await inTransaction(db, (tx) => countAttempt(tx, `captcha:${asker}`, limit, settings));
  const secret = newCaptchaCode();
  return { secret, imageDataUrl: await captchaPicture(secret) };
}

export async function createCaptcha(
  tx: Tx,
  { body, settings }: Asked<typeof CreateCaptcha, Visitor>,
  { secret, imageDataUrl }: Awaited<ReturnType<typeof drawCaptcha>>,
) {
  const captchaId = await openChallenge(
    tx,
    "captcha",
    { purpose: body.purpose, secret, minutes: LIFE_MINUTES },
    settings,
  );
  // Journeys and people at the command line read it where they read the SMS code.
  if (!settings.production) console.log(`图形验证码 ${captchaId}：${secret}`);
  return { captchaId, imageDataUrl };
}

interface Answer {
  captchaId: string;
  captchaCode: string;
  purpose: ProofPurpose;
}

/** A captcha takes one answer: a wrong one spends it, a right one only together with what it was for. */
export async function useCaptcha(tx: Tx, { captchaId, captchaCode, purpose }: Answer, settings: Settings) {
  const captcha = await lockChallenge(tx, "captcha", captchaId);
  if (captcha?.purpose !== purpose) throw refused("CAPTCHA_NOT_FOUND", "图形验证码已失效，请重新输入");
  if (captcha.usedAt) throw refused("CAPTCHA_USED", "图形验证码已使用，请重新输入");
  if (isExpired(captcha)) throw refused("CAPTCHA_EXPIRED", "图形验证码已过期，请重新输入");
  await tx.update(challenges).set({ usedAt: clock.now() }).where(eq(challenges.id, captcha.id));
  if (!isRight(captchaCode, captcha, settings)) {
    throw refused("CAPTCHA_INVALID", "图形验证码不正确，请重新输入");
  }
  return captcha.id;
}

/** The SMS for which this very answer has been given before */
export async function smsSentFor(tx: Tx, { captchaId, captchaCode }: Answer, settings: Settings) {
  const captcha = await lockChallenge(tx, "captcha", captchaId);
  if (!captcha?.smsId || !isRight(captchaCode, captcha, settings)) return undefined;
  return lockChallenge(tx, "sms", captcha.smsId);
}

/** What a line across a letter makes of it. No picture has one of these. */
const misread: Record<string, string> = { G: "6", S: "6", 8: "6", R: "P", N: "M" };

const isRight = (typed: string, captcha: Challenge, settings: Settings) =>
  isAnswer(
    typed.toUpperCase().replace(/./g, (letter) => misread[letter] ?? letter),
    captcha,
    settings,
  );

const refused = (code: string, message: string) =>
  new Refusal(code, message, { status: 400, keepsChanges: true });
