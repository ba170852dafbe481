import { findOut } from "./keyed-writes";

/**
 * For a write without a key. When the answer is lost, `source` is read anew and `hasArrived` looks there: told as a
 * failure, a control that turns into its opposite, such as 关注, would be pressed again, and undone.
 */
export async function writeOrCheck(
  write: Promise<unknown>,
  source: { read: () => Promise<unknown> },
  hasArrived: () => boolean,
) {
  await write.catch((failure) =>
    findOut(failure, async () => {
      await source.read();
      return hasArrived() && { outcome: undefined };
    }),
  );
}

/** Whether a record, as it was read last, has what was written. */
export function holds<Values extends object>(record: Partial<Values> | null | undefined, written: Values) {
  const names = Object.keys(written) as (keyof Values)[];
  return names.every((name) => JSON.stringify(record?.[name]) === JSON.stringify(written[name]));
}
