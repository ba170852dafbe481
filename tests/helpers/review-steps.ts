/*
 * Sets up tasks and handed-in work for journeys about reviewing, and steps through the publisher's
 * pages. The setup goes through the server's sample-data helpers inside a transaction, so the
 * browser sees it only once it is complete. Task and check fit together: the default task asks for
 * two pictures, and two are expected on the member's page.
 */
import { expect, type Page } from "@playwright/test";
import type { Id } from "../../contract/common";
import { createUser } from "../../server/account/users";
import type { Database, Tx } from "../../server/database/connection";
import { folderStorage } from "../../server/outside/storage";
import { askingIn } from "../../server/starting-data/sample/asked";
import { keepDrawing } from "../../server/starting-data/sample/drawings";
import { ordersIn } from "../../server/starting-data/sample/orders";
import { step } from "../../server/starting-data/sample/steps";
import { displayTask, screenshotStep } from "../../server/starting-data/task";
import { journeySettings } from "./database";
import { openTab } from "./journey";
import type { Person } from "./people";

/** Lets members and publishers act, straight in the database. */
export async function play<Result>(
  db: Database,
  act: (orders: ReturnType<typeof ordersIn>, tx: Tx) => Promise<Result>,
) {
  const settings = journeySettings();
  const storage = folderStorage(settings);
  // Stored before the transaction begins, so one drawing serves as proof for whatever `act`
  // submits.
  const proof = await keepDrawing(storage, "proof-profile");
  // If `act` throws, everything it wrote to the database is rolled back, and the error reaches the
  // journey.
  return db.transaction((tx) => act(ordersIn(tx, askingIn(tx, storage, settings), proof), tx));
}

/** Sign-ups with all that the task asks for, in the order of the names. */
export function handIn(db: Database, taskId: Id<"task">, members: (string | Person)[]) {
  return play(db, async (orders, tx) => {
    const ids: Id<"application">[] = [];
    for (const member of members) {
      // A plain name becomes a new user without a phone, for members who are only looked at; pass
      // a Person for somebody who must act later.
      const user =
        typeof member === "string"
          ? await createUser(tx, { phone: null, passwordHash: "", displayName: member }, journeySettings())
          : member.session.user;
      const id = await orders.signUp(taskId, user.id);
      await orders.submit(id);
      ids.push(id);
    }
    return ids;
  });
}

/** Pays 2.00 for two pictures and a phone number. */
export function taskOf(
  db: Database,
  { session }: Person,
  values: Partial<Parameters<typeof displayTask>[1]> = {},
) {
  // `values` is spread last, so a caller's own steps replace these three altogether.
  const steps = [screenshotStep, screenshotStep, step("phone")("填写注册使用的手机号")];
  return db.transaction((tx) => displayTask(tx, { publisherId: session.user.id, steps, ...values }));
}

export const tap = (page: Page, attribute: string) =>
  page.locator(`#publisherPage [${attribute}]`).first().click();

export async function openMyTasks(page: Page) {
  await openTab(page, "我的");
  await page.locator('[data-mine-action="publish-center"]').click();
}

/** The member's page is shown, with every picture drawn. */
export async function expectProofsOf(page: Page, name: string) {
  await expect(page.locator("#publisherPageBody h3").first()).toHaveText(name);
  const widths = () =>
    page
      .getByAltText(/^会员提交的验证图/)
      .evaluateAll((all) => all.map((one) => one instanceof HTMLImageElement && one.naturalWidth > 0));
  // An image that is still loading or broken has a natural width of 0. Polling waits for the
  // loading, and the comparison also fails for one picture or three.
  await expect.poll(widths).toEqual([true, true]);
}
