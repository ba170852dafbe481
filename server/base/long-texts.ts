import { setTimeout as sleep } from "node:timers/promises";
import { turns } from "./turns";

/*
 * A chat's video arrives as a text of 42 million letters. One step over the whole of it takes tens of milliseconds, on
 * a busy machine a second, and nobody else is served meanwhile.
 */

/** The letters that a step may take at once */
export const PIECE = 4_000_000;

/** Parsed or written out again, a long text takes several times its size: two at a time do so. */
const inTurn = turns(2, "正在上传的人较多，请稍后再试", 20);

export function inTurnIfLong<Result>({ length }: { length: number }, work: () => Promise<Result>) {
  return length > PIECE ? inTurn(work) : work();
}

/** Between two such steps. One turn of the loop would not do: others' requests wait several times for the database. */
export async function restIfLong({ length }: { length: number }) {
  if (length > PIECE) await sleep(20);
}
