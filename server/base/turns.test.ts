import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { newId } from "./ids";
import { ownTurns, turns } from "./turns";

test("a user who floods a shared line neither fills it nor makes others wait for all of it", async () => {
  const [inTurn, inOwnTurn] = [turns(1, "人较多"), ownTurns("太多了")];
  const [flooder, other] = [newId<"user">(), newId<"user">()];
  const served: string[] = [];
  const ask = (userId: typeof other) =>
    inOwnTurn(userId, () => inTurn(async () => served.push(await setImmediate(userId))));

  const outcomes = await Promise.allSettled([...Array(300).fill(flooder), other].map(ask));
  expect(served.indexOf(other)).toBe(1);
  expect(outcomes.at(-2)).toMatchObject({ reason: { message: "太多了" } });
  await expect(ask(flooder)).resolves.toBeDefined();
});
