import { isUnanswered } from "./api";
import { refresh } from "./remote";

/**
 * For a write without a key whose control then turns into its opposite, such as 关注. When the answer is lost,
 * `source` is read anew and `hasArrived` looks there: told as a failure, it would be pressed again, and undone.
 */
export async function writeOrCheck(
  write: Promise<unknown>,
  source: { read: () => Promise<unknown> },
  hasArrived: () => boolean,
) {
  try {
    await write;
  } catch (error) {
    if (!isUnanswered(error)) throw error;
    await refresh(source);
    if (!hasArrived()) throw error;
  }
}
