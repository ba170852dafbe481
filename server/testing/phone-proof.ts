/*
 * Takes a test through phone verification over the HTTP endpoints, reading both the picture
 * captcha's answer and the SMS code from what the server prints to the console. The console spy is
 * shared by all helpers here and emptied before each test. `prove` builds on `sendCode` and ends
 * with the token that `registration` puts into its body.
 */
import { randomInt } from "node:crypto";
import { beforeEach, expect, vi } from "vitest";
import type { ProofPurpose } from "../../contract/account";
import { agreementVersion, privacyVersion } from "../../rules/agreements";
import type { TestUser } from "./server";

/** What the development server writes for people to read. */
export const log = vi.spyOn(console, "log");
beforeEach(() => void log.mockReset().mockImplementation(() => {}));

/** A code is the last word of its line. */
export function readLog(subject: string): string | undefined {
  // The newest matching line wins, so a code sent again replaces the earlier one.
  const line = log.mock.calls.map(([text]) => String(text)).findLast((text) => text.startsWith(subject));
  return line?.split(/[：\s]/).at(-1);
}

/**
 * `randomInt` excludes its upper bound, so eight digits suffice: 42 becomes 13700000042.
 */
export const newPhone = () => `137${String(randomInt(100_000_000)).padStart(8, "0")}`;

export const codeOf = (reply: { json: () => { error?: { code: string } } }) => reply.json().error?.code;

export type Ask = TestUser["ask"];

export async function sendCode(ask: Ask, phone: string, purpose: ProofPurpose, changes: object = {}) {
  const { captchaId, imageDataUrl } = (await ask("POST", "/auth/captcha", { purpose })).json();
  expect(imageDataUrl).toMatch(/^data:image\/png;base64,/);
  // As somebody may read it who sees a line across the 6
  const captchaCode = readLog("图形验证码")?.toLowerCase().replace("6", "g");
  // `changes` comes last, so a test can replace even the captcha's answer.
  return ask("POST", "/auth/sms/send", { phone, purpose, captchaId, captchaCode, ...changes });
}

export async function prove(ask: Ask, phone: string, purpose: ProofPurpose): Promise<string> {
  const { smsChallengeId } = (await sendCode(ask, phone, purpose)).json();
  const smsCode = readLog("短信验证码");
  const reply = await ask("POST", "/auth/sms/verify", { phone, purpose, smsChallengeId, smsCode });
  return reply.json().smsVerificationToken;
}

export const registration = (phone: string, smsVerificationToken: string, changes: object = {}) => ({
  phone,
  password: " 8 Zeichen ",
  smsVerificationToken,
  agreementAccepted: true,
  userAgreementVersion: agreementVersion,
  privacyPolicyVersion: privacyVersion,
  ...changes,
});
