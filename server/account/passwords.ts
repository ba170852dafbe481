import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { turns } from "../base/turns";

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);
/** What one guess costs: about a fifth of a second. */
const cost: ScryptOptions = { N: 16_384, r: 8, p: 5 };

/** "salt:hash" in base64 */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  const hash = await inTurn(() => derive(password, salt, 32, cost));
  return `${salt.toString("base64")}:${hash.toString("base64")}`;
}

/** Whoever asks has waited for a turn. */
export async function isPassword(password: string, stored: string): Promise<boolean> {
  const [salt, hash] = stored.split(":").map((part) => Buffer.from(part, "base64"));
  if (!salt || hash?.length !== 32) return false;
  return timingSafeEqual(await derive(password, salt, 32, cost), hash);
}

/** Half of the threads that a process has: files and compression need the others. */
export const inTurn = turns(2, "当前登录人数较多，请稍后再试");
