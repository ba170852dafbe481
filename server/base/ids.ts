import { randomBytes, randomUUID } from "node:crypto";
import type { Id } from "../../contract/common";
import { clock } from "./clock";

let lastTime = 0;
let counter = 0;

/**
 * A time-ordered id (UUID v7): later ids of one process are always greater, because lists take
 * their order from them. The counter fills the 12 bits after the time and starts low enough to
 * leave room; when it is used up, or the clock goes back, the ids run ahead of the clock.
 */
export function newId<Kind extends string>(): Id<Kind> {
  const time = clock.now().getTime();
  const random = randomBytes(10);
  if (time > lastTime) {
    lastTime = time;
    counter = random.readUInt16BE(0) & 0x7ff;
  } else if (++counter > 0xfff) {
    lastTime++;
    counter = 0;
  }
  const timePart = lastTime.toString(16).padStart(12, "0");
  const counterPart = counter.toString(16).padStart(3, "0");
  const variant = ((random.readUInt16BE(2) & 0x3fff) | 0x8000).toString(16);
  const rest = random.toString("hex", 4);
  return `${timePart.slice(0, 8)}-${timePart.slice(8)}-7${counterPart}-${variant}-${rest}` as Id<Kind>;
}

/** A new id greater than an earlier one, also when another process with a faster clock has made that. */
export function newIdAfter<Kind extends string>(earlier: Id<Kind> | null): Id<Kind> {
  const time = earlier ? Number.parseInt(earlier.slice(0, 8) + earlier.slice(9, 13), 16) : 0;
  if (time >= lastTime) {
    lastTime = time;
    counter = 0xfff;
  }
  return newId();
}

/** A lower bound for the ids made since a moment, with a margin for clocks that run late. */
export function idsSince<Kind extends string>(moment: Date): Id<Kind> {
  const timePart = (moment.getTime() - 60_000).toString(16).padStart(12, "0");
  return `${timePart.slice(0, 8)}-${timePart.slice(8)}-0000-0000-000000000000` as Id<Kind>;
}

/** An id that is itself a permission, such as a picture's: nobody can guess it. */
export function newSecretId<Kind extends string>(): Id<Kind> {
  return randomUUID() as string as Id<Kind>;
}

/** Asked for any other text as an id, the database fails and writes to its log. */
export const isId = (text: string) => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(text);
