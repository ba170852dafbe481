/*
 * Checks the publisher's lists of tasks and of submissions, and the settings of a task, through
 * HTTP requests to one test server shared by the whole file. The list tests read through readOn,
 * which follows the cursor in very small pages, so the expected order must also hold across page
 * borders. Each test makes its own publisher, which keeps the exact lists independent of what
 * other tests leave behind.
 */
import { expect, test } from "vitest";
import { openOrder, workerOn } from "../testing/orders";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();

/** The ids of a whole list, read two at a time. */
async function readOn(user: TestUser, path: string, before = ""): Promise<string[]> {
  // The path must already contain a question mark, since the limit and cursor are appended with an
  // ampersand. That is why callers pass paths such as "/publisher/applications?".
  const { items, nextBefore } = (await user.ask("GET", `${path}&limit=2&before=${before}`)).json();
  const ids = items.map(({ id }: { id: string }) => id);
  // Recursion ends at the first page without a cursor, so a list that repeated its cursor would
  // never finish.
  return nextBefore ? [...ids, ...(await readOn(user, path, nextBefore))] : ids;
}

test("own tasks come in pages, by what needs their publisher, and are found by what he knows of them", async () => {
  const { publisher, task, ...order } = await openOrder(server);
  await order.signUp();
  await order.submit();
  const add = async (values: object) => (await server.publish({ publisherId: publisher.id, ...values })).id;
  // Without free slots this task must lead the active list, although it is neither the newest nor
  // waiting for a review.
  const full = await add({ availableSlots: 0 });
  const plain = await add({ title: "返现50%" });
  const draft = await add({ status: "draft" });
  const ended = await add({ status: "ended" });
  // Its id is not kept: a removed task must show up neither in the lists nor in the counts below,
  // where ended stays 1.
  await add({ status: "ended", removedAt: new Date() });
  await publisher.ask("PUT", `/publisher/tasks/${ended}/settings`, { privateNote: "老客户 VIP" });

  const found = (query: string) => readOn(publisher, `/publisher/tasks?${encodeURI(query)}`);
  // Running tasks come first, then the ended one, then the draft, with the newest first inside
  // each group.
  expect(await found("")).toEqual([plain, full, task.id, ended, draft]);
  // The order here is by need: no slots left, then a submission waiting, then the rest.
  expect(await found("status=active")).toEqual([full, task.id, plain]);
  expect(await found("search=vip")).toEqual([ended]);
  // The percent sign must match literally. As a wildcard it would find each of the tasks instead
  // of the one with it in the title.
  expect(await found("search=%")).toEqual([plain]);
  expect(await found(`search=${full.replace(/\D/g, "").slice(-8)}`)).toEqual([full]);
  // The status filter narrows the items but not the counts, which still cover all three active
  // tasks.
  expect((await publisher.ask("GET", "/publisher/tasks?status=ended")).json()).toMatchObject({
    items: [{ privateNote: "老客户 VIP", signUpsLastDay: 0, lastSignUpAt: null, enabledPlans: { top: 0 } }],
    taskCounts: { active: 3, ended: 1, draft: 1, paused: 0 },
    applicationCounts: { pending: 1, doing: 0 },
  });
  const { lastSignUpAt } = (await publisher.ask("GET", `/tasks/${task.id}`)).json().task;
  expect(lastSignUpAt).toBe((await order.own()).registeredAt);
});

test("submissions come in pages: the longest waiting first, then the others from the newest", async () => {
  const publisher = await server.newUser();
  const one = await server.publish({ publisherId: publisher.id });
  const other = await server.publish({ publisherId: publisher.id });
  const signUp = async ({ id }: typeof one) => {
    const actor = await workerOn(server, publisher, id);
    return { ...actor, id: (await actor.signUp()).json().application.id };
  };
  const [a, b, c, d] = [await signUp(one), await signUp(other), await signUp(one), await signUp(one)];
  const [e, f] = [await signUp(other), await signUp(one)];
  // Submitting in another order than signing up tells the two sort keys apart. Once a, e and f are
  // settled, d, b and c are left waiting in the order they were submitted, and f, e, a follow in
  // reverse order of sign-up.
  for (const { submit } of [d, e, b, a, c]) await submit();
  await a.approve();
  await e.reject();
  await f.cancel();

  const idsOf = (...orders: { id: string }[]) => orders.map(({ id }) => id);
  expect(await readOn(publisher, "/publisher/applications?")).toEqual(idsOf(d, b, c, f, e, a));
  expect(await readOn(publisher, `/publisher/tasks/${one.id}/applications?`)).toEqual(idsOf(d, c, f, a));
  expect(await readOn(publisher, "/publisher/applications?status=pending")).toEqual(idsOf(d, b, c));
  expect(await readOn(publisher, "/publisher/applications?status=approved")).toEqual(idsOf(a));
  const decided = "/publisher/applications?status=approved&status=member_rejected";
  expect(await readOn(publisher, decided)).toEqual(idsOf(e, a));
  expect(await readOn(await server.newUser(), "/publisher/applications?")).toEqual([]);
});

test("settings change only what is sent, and never to something that cannot be carried out", async () => {
  const { publisher, task } = await openOrder(server);
  const put = async (body: object) =>
    (await publisher.ask("PUT", `/publisher/tasks/${task.id}/settings`, body)).json();
  const expiryPauseAt = new Date(Date.now() + 3_600_000).toISOString();
  // Stored first, so that the refused bodies below have a value they could wrongly overwrite.
  await put({ expiryPauseAt });
  for (const [body, message] of [
    [{ expiryPauseAt: "2020-01-01T00:00:00Z" }, "到期暂停时间必须晚于当前时间"],
    [{ autoReply: { enabled: true, message: "好" } }, "自动回复至少填写2个字"],
    [{ autoReply: { enabled: true, message: "加我微信" } }, expect.stringContaining("请勿发送联系方式")],
  ]) {
    expect((await put(body)).error.message).toEqual(message);
  }
  // Sending only the note must return the earlier time as well, which shows that neither the
  // refusals nor the missing field touched it.
  expect((await put({ privateNote: "备注" })).settings).toMatchObject({ privateNote: "备注", expiryPauseAt });
  // An explicit null clears the time, unlike a field left out, and the note stays.
  expect((await put({ expiryPauseAt: null })).settings).toMatchObject({
    privateNote: "备注",
    expiryPauseAt: null,
  });
});
