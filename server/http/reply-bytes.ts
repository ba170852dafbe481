import { clock } from "../base/clock";
import { rateLimited } from "../base/refusal";
import { endOfToday } from "./attempts";
import { type Counted, counted } from "./own-line";

/** Room for ten thousand approvals, each with the texts of its task */
const BYTES_A_DAY = 100_000_000;

let today = { end: new Date(0), bytes: new Map<string, number>() };

/**
 * The replies of keyed writes are stored for a week, also of those that change nothing: whoever repeats one with ever
 * new keys would fill the disk. A copied token uses up nothing of its owner's. Each process counts for itself, since a
 * count in the database would slow down every write.
 *
 * Asked before the work: after it, an outside service may have been paid for nothing.
 */
export function checkReplyRoom(user: Counted) {
  if (bytesToday(user) < BYTES_A_DAY) return;
  const seconds = Math.ceil((today.end.getTime() - clock.now().getTime()) / 1000);
  throw rateLimited("今日操作次数过多，请明天再试", seconds);
}

export function countReplyBytes(user: Counted, bytes: number) {
  const total = bytesToday(user) + bytes;
  today.bytes.set(counted(user), total);
}

function bytesToday(user: Counted) {
  if (clock.now() >= today.end) today = { end: endOfToday(), bytes: new Map() };
  return today.bytes.get(counted(user)) ?? 0;
}
