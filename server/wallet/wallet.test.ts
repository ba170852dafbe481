/*
 * Checks the wallet's credit sums and the lookup of a write by its key, through requests to one
 * test server that both tests share. The ledger rows of the first test are booked directly with
 * move, and the page's sums are then compared before and after the clock passes a midnight.
 */
import { expect, test } from "vitest";
import { advanceClock } from "../base/clock";
import { newId } from "../base/ids";
import { move } from "../ledger/move";
import { newPayee } from "../testing/money";
import { openTestServer } from "../testing/server";

const server = await openTestServer();

test("the sums count every credit by its kind, and today's begin anew at midnight", async () => {
  const user = await newPayee(server, { incomeCents: 1, bountyCents: 20 });
  const book = (kind: string, amountCents: number) =>
    server.db.transaction((tx) =>
      move(tx, user.id, { wallet: "income", kind, amountCents, sourceKey: newId() }),
    );
  const sums = async () => (await user.ask("GET", "/wallet")).json().sums;
  await book("task_reward_received", 300);
  await book("invite_reward", 4_000);
  await book("withdrawal_freeze", -100);
  // 1 + 20 + 300 + 4,000 = 4,321. The freeze of -100 is no credit, so it lowers neither sum.
  expect(await sums()).toMatchObject({ totalCents: 4_321, todayCents: 4_321 });

  // A full day in milliseconds, so that a midnight lies between the bookings whatever the hour of
  // the run.
  advanceClock(86_400_000);
  await book("task_end_refund", 50_000);
  // taskCents is 300 + 50,000. The three kinds make 54,301; the missing 20 is the bounty money the
  // payee began with, which counts in the total but in none of them.
  expect(await sums()).toEqual({
    totalCents: 54_321,
    todayCents: 50_000,
    taskCents: 50_300,
    benefitCents: 1,
    inviteCents: 4_000,
  });
});

test("a key tells its owner what became of the write, and nobody else", async () => {
  const user = await newPayee(server, { incomeCents: 5_00 });
  const made = await user.withdraw("income", "5", "made");
  // The first withdrawal took the whole 5 yuan, so this one finds nothing left.
  await user.withdraw("income", "5", "refused");
  // A stranger gets the same answer as for a refused write and so cannot tell that the key exists.
  const asked = [
    user.ask("GET", "/writes/made"),
    user.ask("GET", "/writes/refused"),
    (await server.newUser()).ask("GET", "/writes/made"),
  ];
  expect((await Promise.all(asked)).map((reply) => reply.json())).toEqual([
    { carriedOut: true, reply: made.json() },
    { carriedOut: false },
    { carriedOut: false },
  ]);
});
