import { setTimeout as sleep } from "node:timers/promises";

/*
 * A chat's video arrives as a text of 42 million letters. One step over the whole of it takes tens of milliseconds, on
 * a busy machine a second, and nobody else is served meanwhile.
 */

/** The letters that a step may take at once */
export const PIECE = 4_000_000;

/** Between two such steps. One turn of the loop would not do: others' requests wait several times for the database. */
export async function restIfLong({ length }: { length: number }) {
  if (length > PIECE) await sleep(20);
}
