import { expect, test } from "vitest";
import { sharedReads } from "./shared-read";

test("who asks during a read shares the next one, also when the first fails", async () => {
  const shared = sharedReads<number>();
  let reads = 0;
  const read = async () => {
    if (++reads === 1) throw new Error("lost");
    return reads;
  };
  const [first, ...later] = [shared("a", read), shared("a", read), shared("a", read)];
  await expect(first).rejects.toThrow("lost");
  expect(await Promise.all(later)).toEqual([2, 2]);
  expect(await shared("a", read)).toBe(3);
});
