import { addHours } from "../../rules/deadlines";
import { HOUR_SECONDS, TOP_TIME_LASTS_DAYS } from "../../rules/promotion";

/** Top time that lapses together. */
export interface TopBatch {
  seconds: number;
  /** Epoch milliseconds */
  expiresAt: number;
}

export const topTime = (hours: number, expiresAt: Date): TopBatch => ({
  seconds: hours * HOUR_SECONDS,
  expiresAt: expiresAt.getTime(),
});

export const boughtTopTime = (hours: number) =>
  topTime(hours, addHours(new Date(), TOP_TIME_LASTS_DAYS * 24));

/** In the order in which they are spent: what lapses first comes first. */
export const usableBatches = (batches: TopBatch[]) =>
  batches
    .filter(({ seconds, expiresAt }) => seconds > 0 && expiresAt > Date.now())
    .sort((a, b) => a.expiresAt - b.expiresAt);

export const usableSeconds = (batches: TopBatch[]) =>
  usableBatches(batches).reduce((sum, { seconds }) => sum + seconds, 0);

/** Takes the seconds out of the batches, from the first on. What is taken keeps its batch's expiry. */
export function takeSeconds(batches: TopBatch[], wanted: number): TopBatch[] {
  let owed = wanted;
  return batches.flatMap((batch) => {
    const seconds = Math.min(batch.seconds, owed);
    batch.seconds -= seconds;
    owed -= seconds;
    return seconds > 0 ? [{ ...batch, seconds }] : [];
  });
}
