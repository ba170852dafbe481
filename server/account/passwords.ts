import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { rateLimited } from "../refusal";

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
let freeTurns = 2;
const waiting: (() => void)[] = [];
/** Whoever came after them would wait longer than the app does. */
const MOST_WAITING = 200;

export async function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  if (freeTurns > 0) freeTurns--;
  else if (waiting.length >= MOST_WAITING) throw rateLimited("当前登录人数较多，请稍后再试", 10);
  else await new Promise<void>((begin) => waiting.push(begin));
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else freeTurns++;
  }
}
