/*
 * Closes a publisher's account by suspension or ban and checks that his tasks are paused, stay
 * paused when the account is restored, and can then be resumed by himself. Two tasks are followed,
 * the one that newListing brings and one still under review when the account is closed. The sweeps
 * are run by hand after each change.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { tasks } from "../database/schema";
import { runSweeps } from "../database/sweep";
import { sweeps } from "../sweeps";
import { newListing } from "../testing/publisher";
import { openTestServer } from "../testing/server";

const server = await openTestServer();

test.each(["suspend", "ban"])(
  "a publisher's tasks pay no strangers after a %s, and wait for his return",
  async (action) => {
    const listing = await newListing(server);
    const { publisher, administrator } = listing;
    // A new key each time, so that restoring is not taken for a repetition of the closing.
    const dispose = (action: string) =>
      administrator.ask("POST", "/admin/violations", {
        userId: publisher.id,
        action,
        reason: "任务验证图不实",
        idempotencyKey: randomUUID(),
      });
    const underReview = (await listing.create()).json().task;
    const paid = { expectedVersion: 1, idempotencyKey: randomUUID() };
    await publisher.ask("POST", `/tasks/${underReview.id}/submit-review`, paid);

    // The approval comes after the closing on purpose of the case: a task approved late must end
    // up paused like the other.
    await dispose(action);
    await administrator.ask("POST", `/admin/tasks/${underReview.id}/review`, { decision: "approve" });
    // A sweep that fails is logged and not thrown, so it would show only in the statuses below.
    await runSweeps(server.db, sweeps(server.settings));
    const statuses = async () =>
      (await server.db.select().from(tasks).where(eq(tasks.publisherId, publisher.id))).map(
        ({ status }) => status,
      );
    expect(await statuses()).toEqual(["paused", "paused"]);

    await dispose("restore");
    // Running the sweeps again shows that they do not reopen the tasks either.
    await runSweeps(server.db, sweeps(server.settings));
    expect(await statuses()).toEqual(["paused", "paused"]);
    // The publisher signs in anew, and the version is read afresh because the task has changed
    // since it was listed.
    const returned = await server.signIn(publisher);
    const { version } = (await returned.read(`/tasks/${listing.id}`)).task;
    const resumed = { expectedVersion: version, idempotencyKey: randomUUID() };
    expect((await returned.ask("POST", `/publisher/tasks/${listing.id}/resume`, resumed)).statusCode).toBe(
      200,
    );
    const { items } = await returned.read("/notifications");
    expect(items[0].body).toBe(
      "账号已恢复正常，停用期间暂停的任务，可由你在“管理悬赏”中重新开启。如有被驳回的报名或待答辩的申诉，请立即处理，以免逾期。原因：任务验证图不实",
    );
  },
);
