import { addMinutes } from "../../rules/deadlines";
import { clock } from "../base/clock";
import type { Settings } from "../base/settings";
import type { Tx } from "../database/connection";
import { countAttempt, crowdedNetwork, endOfToday } from "../http/attempts";
import { notifyAdministrators } from "../records/notices";
import type { howDeviceIsKnown } from "./sessions";

export const SECONDS_BETWEEN = 60;
/** All codes of an hour: each message costs money. */
const CODES_AN_HOUR = 3000;
/** So early that the warning's own SMS still gets through, where the operator has limited the service to some thousand a day */
const WARNED_AT = 1000;

/** Many people share a network address, so of its codes only those count that nobody uses. */
export const unusedFrom = (networkAddress: string) => `sms-address:${networkAddress}`;

interface From {
  phone: string;
  /**
   * Devices that have signed in to the number's account have counts of their own, which strangers cannot use up. Those
   * from before the last password have others: a thief who has set that must not keep the owner from a code.
   */
  known: Awaited<ReturnType<typeof howDeviceIsKnown>>;
  device: string;
  networkAddress: string;
}

export async function countCode(tx: Tx, { phone, known, device, networkAddress }: From, settings: Settings) {
  const now = clock.now();
  const refusal = (seconds: number) =>
    seconds > SECONDS_BETWEEN
      ? `验证码发送次数已达上限，请${Math.ceil(seconds / 3600)}小时后再试`
      : `请 ${seconds} 秒后再获取验证码`;
  const count = (what: string, count: number, until: Date) =>
    countAttempt(tx, `sms-${what}`, { count, until, refusal }, settings);
  const number = known ? `${phone}:${known}` : phone;
  await count(`minute:${number}`, 1, addMinutes(now, SECONDS_BETWEEN / 60));
  await count(`day:${number}:${known ? device : networkAddress}`, 10, endOfToday());
  // Carriers take 40 codes for one number within 24 hours, which may be those of two days: strangers leave ten of them.
  await count(`day:${number}`, known ? 30 : 15, endOfToday());
  // Only a stranger's: a copied device id could use up its owner's with other numbers. A device can change its id, so
  // the network is limited too.
  if (!known) {
    await count(`device:${device}`, 20, endOfToday());
    const limit = { count: 100, until: addMinutes(now, 60), refusal: crowdedNetwork("获取验证码") };
    await countAttempt(tx, unusedFrom(networkAddress), limit, settings);
  }
  const endOfHour = new Date(Math.floor(now.getTime() / 3_600_000 + 1) * 3_600_000);
  const sent = await count(`hour:${known ? "own" : "strangers"}`, CODES_AN_HOUR, endOfHour);
  if (sent === WARNED_AT) await warnOfManyCodes(tx, sent);
}

function warnOfManyCodes(tx: Tx, sent: number) {
  return notifyAdministrators(tx, {
    type: "system",
    severity: "warning",
    title: "短信验证码用量异常",
    body: `本小时已发送 ${sent} 条验证码，达到 ${CODES_AN_HOUR} 条后，新设备要到下一小时才能获取。`,
    alsoBySms: "验证码短信用量异常，请尽快检查",
  });
}
