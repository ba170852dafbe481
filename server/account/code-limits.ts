import type { ProofPurpose } from "../../contract/account";
import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import type { Settings } from "../base/settings";
import type { Tx } from "../database/connection";
import { countAttempt, crowdedNetwork, endOfToday } from "../http/attempts";
import { notifyAdministrators } from "../records/notices";
import type { howDeviceIsKnown } from "./sessions";

export const SECONDS_BETWEEN = 60;
/** What the platform sends to each kind of people who ask: every message costs money. */
const CODES_AN_HOUR = 3000;
/** Kept for networks that have left few codes unused: newcomers get theirs while somebody asks for all he can get. */
const KEPT = 1000;
const FEW_UNUSED = 10;
/** So early that the warning's own SMS still gets through, where the operator has limited the service to some thousand a day */
const WARNED_AT = { hour: 1000, day: 2000 };

/**
 * Many people share a network address, so of its codes only those count that nobody uses. Of an IPv6 address its /48 counts:
 * anybody gets one for nothing, with the networks of 256 households in it.
 */
export const unusedFrom = (networkAddress: string) => `sms-address:${networkAddress.split(":", 3).join(":")}`;

interface Code {
  phone: string;
  purpose: ProofPurpose;
  /** A reset of a number without an account is answered like any other, and nobody gets an SMS. */
  isSent: boolean;
  /**
   * Devices that have signed in to the number's account have counts of their own, which strangers cannot use up. Those
   * from before the last password have others: a thief who has set that must not keep the owner from a code.
   */
  known: Awaited<ReturnType<typeof howDeviceIsKnown>>;
  device: string;
  networkAddress: string;
}

/** Refuses a code that is one too many: for its number, its device or network, or for the whole platform. */
export async function countCode(tx: Tx, code: Code, settings: Settings) {
  const ofHour = await countForAsker(tx, code, settings);
  await countForAll(tx, code, ofHour, settings);
}

const enoughSent = (seconds: number) =>
  seconds > SECONDS_BETWEEN
    ? `验证码发送次数已达上限，请${Math.ceil(seconds / 3600)}小时后再试`
    : `请 ${seconds} 秒后再获取验证码`;

/** Gives how many codes an hour has for people like him, and what he is told when there are no more. */
async function countForAsker(tx: Tx, { phone, known, device, networkAddress }: Code, settings: Settings) {
  const now = clock.now();
  const count = (what: string, count: number, until: Date) =>
    countAttempt(tx, `sms-${what}`, { count, until, refusal: enoughSent }, settings);
  const number = known ? `${phone}:${known}` : phone;
  await count(`minute:${number}`, 1, addMinutes(now, SECONDS_BETWEEN / 60));
  await count(`day:${number}:${known ? device : networkAddress}`, 10, endOfToday());
  // Carriers take 40 codes for one number within 24 hours, which may be those of two days: strangers leave ten of them.
  await count(`day:${number}`, known ? 30 : 15, endOfToday());
  if (known) return { most: CODES_AN_HOUR, refusal: enoughSent };
  // Only a stranger's: a copied device id could use up its owner's with other numbers. A device can change its id, so
  // the network is limited too.
  await count(`device:${device}`, 20, endOfToday());
  const refusal = crowdedNetwork("获取验证码");
  const ofNetwork = { count: 100, until: addMinutes(now, 60), refusal };
  const unused = await countAttempt(tx, unusedFrom(networkAddress), ofNetwork, settings);
  if (unused > FEW_UNUSED) return { most: CODES_AN_HOUR, refusal };
  return { most: CODES_AN_HOUR + KEPT, refusal: enoughSent };
}

/**
 * Only codes that are sent count here, or invented numbers would use up everybody's. The others wait in the same way, and
 * are refused where one more would be.
 */
async function countForAll(
  tx: Tx,
  { known, purpose, isSent }: Code,
  { most, refusal }: Awaited<ReturnType<typeof countForAsker>>,
  settings: Settings,
) {
  const now = clock.now();
  const weight = isSent ? 1 : 0;
  const count = (what: string, limit: number, until: Date) =>
    countAttempt(tx, `sms-${what}`, { count: limit - 1 + weight, weight, until, refusal }, settings);
  // Strangers' resets have a share apart. Of a common one, somebody could use up all codes but one, ask for a reset, and
  // see by whether he can still register if that was sent: so he would learn who has an account.
  const strangers = purpose === "reset_password" ? "resets" : "strangers";
  const endOfHour = new Date(Math.floor(now.getTime() / 3_600_000 + 1) * 3_600_000);
  const thisHour = await count(`hour:${known ? "own" : strangers}`, most, endOfHour);
  const today = await count("today", NEVER_REACHED, endOfToday());
  if (isSent && (thisHour === WARNED_AT.hour || today === WARNED_AT.day)) await warnOfManyCodes(tx, today);
}

const NEVER_REACHED = 1e9;

function warnOfManyCodes(tx: Tx, today: number) {
  return notifyAdministrators(tx, {
    type: "system",
    severity: "warning",
    title: "短信验证码用量异常",
    body: `今天已发送 ${today} 条验证码。一小时内发送过多时，新设备暂时无法获取；达到短信服务的每日上限后，所有人都无法获取。`,
    alsoBySms: "验证码短信用量异常，请尽快检查",
  });
}
