import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { ownTurns, turns } from "../base/turns";

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);
/** What one guess costs: about a fifth of a second. */
const cost: ScryptOptions = { N: 16_384, r: 8, p: 5 };

/** "salt:hash" in base64. Whoever sets a password has proved a number, or the password before it. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  const hash = await inTurn(() => derive(password, salt, 32, cost));
  return `${salt.toString("base64")}:${hash.toString("base64")}`;
}

const tooOften = "操作过于频繁，请10秒后再试";
const ofNumber = ownTurns(tooOften, { mostWaiting: 2 });

/** For whoever has proved a number. With that one proof he could fill the line of all who sign in. */
export const hashForNumber = (phone: string, password: string) =>
  ofNumber(phone, () => hashPassword(password));

/** Whoever asks has waited for a turn. */
export async function isPassword(password: string, stored: string): Promise<boolean> {
  const [salt, hash] = stored.split(":").map((part) => Buffer.from(part, "base64"));
  if (!salt || hash?.length !== 32) return false;
  return timingSafeEqual(await derive(password, salt, 32, cost), hash);
}

const tooBusy = "当前登录人数较多，请稍后再试";

/** Half of the threads that a process has: files and compression need the others. */
export const inTurn = turns(2, tooBusy);

const ofAccount = ownTurns(tooOften, { mostWaiting: 50 });

/** Each account has one place in the line, however often it is signed in to at once. */
export const inAccountsTurn = <Result>(account: string, work: () => Promise<Result>) =>
  ofAccount(account, () => inTurn(work));

const crowded = "当前网络登录的人较多，请切换到其他网络，或1分钟后再试";
const amongStrangers = turns(2, tooBusy);
const inNetwork = ownTurns(crowded);
/** A network can name any number of accounts, and their lines together would fill the memory. */
const fromNetwork = ownTurns(crowded, { atOnce: 500, mostWaiting: 0 });

/**
 * Strangers wait in lines of their own: one from each network, and two of all, stand in the line of those who are
 * known. So neither a household nor a crowd fills that.
 */
export function inStrangersTurn<Result>(
  networkAddress: string,
  account: string,
  work: () => Promise<Result>,
) {
  const inLine = () => inNetwork(networkAddress, () => amongStrangers(() => inTurn(work)));
  return fromNetwork(networkAddress, () => ofAccount(account, inLine));
}
