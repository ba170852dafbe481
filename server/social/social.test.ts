/*
 * Runs stores, follows, bars, comments and the feed through HTTP requests against one test server,
 * with direct writes to the database where a state is quicker to set up than to reach. The server,
 * its clock and the three users are shared by all tests here, so rows and elapsed time carry over
 * from one test to the next. Tests that need untouched lists or long waits therefore make users of
 * their own.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import type { DiscoverPost } from "../../contract/discover";
import { createUser } from "../account/users";
import { advanceClock } from "../base/clock";
import { newId } from "../base/ids";
import { discoverPosts, marks, users } from "../database/schema";
import { mark } from "../records/marks";
import { displayTask } from "../starting-data/task";
import { openTestServer, type TestUser } from "../testing/server";

const DAY_MS = 86_400_000;

const server = await openTestServer();
/**
 * Only the publisher is verified. The last test relies on bob not being so.
 */
const [publisher, ann, bob] = await Promise.all([
  server.newUser({ identityStatus: "verified" }),
  server.newUser(),
  server.newUser(),
]);

/**
 * Without an authorId the post counts as the platform's own and needs no verified author to be
 * shown.
 */
async function post(values: Partial<typeof discoverPosts.$inferInsert> = {}) {
  const [row] = await server.db
    .insert(discoverPosts)
    .values({ type: "article", title: "新手攻略", ...values })
    .returning();
  return row as typeof discoverPosts.$inferSelect;
}

/**
 * The cast hides a missing post: find then gives undefined, and the caller's expectation fails.
 */
async function postAsSeenBy(user: TestUser, id: string) {
  const { items } = (await user.ask("GET", "/discover/posts?limit=100")).json();
  return items.find((item: DiscoverPost) => item.id === id) as DiscoverPost;
}

test("a store counts as open only what can be signed up for, and its follow counts match its lists", async () => {
  const publish = (values: object) => server.publish({ publisherId: publisher.id, ...values });
  await publish({ title: "在线" });
  // Seven slots are stored, yet the store must report none, since nobody can sign up while the
  // task is paused.
  await publish({ title: "暂停", status: "paused", completedCount: 3, availableSlots: 7 });
  await publish({ title: "审核中", status: "platform_review" });
  const follow = `/users/${publisher.id}/follow`;
  // Ann follows twice and must count once, which makes two followers in all.
  for (const fan of [ann, ann, bob]) expect((await fan.ask("POST", follow)).statusCode).toBe(200);
  expect((await publisher.ask("POST", follow)).statusCode).toBe(409);

  const { store } = (await ann.ask("GET", `/users/${publisher.id}/store`)).json();
  // An array has to match in length as well, so this also proves that the task under review stays
  // out.
  expect(store.tasks).toMatchObject([
    { title: "在线", availableSlots: 10 },
    { title: "暂停", availableSlots: 0, completedCount: 3 },
  ]);
  expect(store).toMatchObject({ followersCount: 2, followingCount: 0, user: { reputationScore: 100 } });
  expect((await ann.ask("GET", `/users/${publisher.id}/followers`)).json().items).toHaveLength(2);

  await ann.ask("DELETE", follow);
  expect((await ann.ask("GET", `/users/${ann.id}/following`)).json().items).toEqual([]);
});

test("a store's tasks and followers come in pages, and its figures count them all", async () => {
  const owner = await server.newUser();
  await server.db.transaction(async (tx) => {
    // Two more than a page of 100, so the second page holds two entries. Even numbers are active
    // and odd ones paused, 51 of each.
    for (let number = 0; number < 102; number++) {
      const status = number % 2 ? "paused" : "active";
      await displayTask(tx, { publisherId: owner.id, status, completedCount: 1, availableSlots: 9 });
      const fan = await createUser(tx, { phone: `fan-${number}`, passwordHash: "" }, server.settings);
      await mark(tx, fan.id, "follow", owner.id);
    }
  });
  const bothPages = async (path: string) => {
    const first = (await ann.ask("GET", `/users/${owner.id}/${path}`)).json();
    const last = (await ann.ask("GET", `/users/${owner.id}/${path}?before=${first.nextBefore}`)).json();
    expect(last.nextBefore).toBeNull();
    return [first, last];
  };
  const stores = (await bothPages("store")).map(({ store }) => store);
  // The first page already carries the figures for all 102 tasks, not just for the 100 it shows.
  expect(stores[0]).toMatchObject({ openTaskCount: 51, completedCount: 102, followersCount: 102 });
  const slots = stores.flatMap(({ tasks }) => tasks).map((task) => task.availableSlots);
  // Open tasks come first across the cut: page one has 51 open and 49 paused, page two the last
  // two paused.
  expect(slots).toEqual([...Array(51).fill(9), ...Array(51).fill(0)]);
  const fans = (await bothPages("followers")).flatMap(({ items }) => items).map(({ id }) => id);
  // The length shows that no follower is lost between the pages, the set that none comes twice.
  expect([fans.length, new Set(fans).size]).toEqual([102, 102]);
});

test.each([
  { type: "follow", method: "POST", refusal: "最多关注1000人" },
  { type: "favorite", method: "PUT", refusal: "最多收藏1000个任务" },
] as const)("the thousandth $type is the last, and may be repeated", async ({ type, method, refusal }) => {
  const user = await server.newUser();
  // Written directly, 999 marks leave room for exactly one. Their targets are fresh ids with no
  // user or task behind them.
  await server.db
    .insert(marks)
    .values(Array.from({ length: 999 }, () => ({ userId: user.id, type, targetId: newId<"task">() })));
  const newTarget = async () =>
    type === "follow"
      ? `/users/${(await server.newUser()).id}/follow`
      : `/tasks/${(await server.publish({ publisherId: bob.id })).id}/favorite`;
  const [last, tooMany] = [await newTarget(), await newTarget()];
  // The first request makes the thousandth mark. The second meets a full list and still succeeds,
  // because its target is already on it.
  for (const path of [last, last]) expect((await user.ask(method, path)).statusCode).toBe(200);
  expect((await user.ask(method, tooMany)).json().error.message).toBe(refusal);
});

test("a barred member stays out for 30 days, counted from the last time", async () => {
  // Weeks pass, and would end the sessions of those whom the next tests need.
  const [publisher, member] = [await server.newUser(), await server.newUser()];
  const task = await server.publish({ publisherId: publisher.id });
  const bar = () => publisher.ask("PUT", `/blacklist/${member.id}`, { reason: "发布者任务风控" });
  const listed = async () => (await publisher.ask("GET", "/blacklist")).json().items;
  await bar();
  // As an earlier release stored it
  await server.db.update(marks).set({ barredAt: null });
  advanceClock(20 * DAY_MS);
  // Even with barredAt empty, the bar must hold on day 20, so a missing time may not be read as no
  // bar.
  expect(await listed()).toMatchObject([{ id: member.id }]);
  // Day 20: the 30 days start again from here.
  await bar();
  const signUp = { expectedTaskVersion: 1, idempotencyKey: "acquire-1" };
  const refused = await member.ask("POST", `/tasks/${task.id}/applications`, signUp);
  expect(refused.json().error.message).toBe("该会员已被当前悬赏主限制报名");
  // Day 49 is 29 days after the second bar. Counted from the first, the bar would be over.
  advanceClock(29 * DAY_MS);
  // A mark set without details must neither wipe the reason nor renew the time.
  await server.db.transaction((tx) => mark(tx, publisher.id, "blacklist", member.id));
  expect(await listed()).toMatchObject([{ id: member.id, reason: "发布者任务风控" }]);
  // Day 51 is 31 days after the second bar. Had the bare mark on day 49 renewed it, the member
  // would still be listed.
  advanceClock(2 * DAY_MS);
  expect(await listed()).toEqual([]);
});

test("likes and comments are counted once, those of a banned user not at all, and only the author deletes a comment", async () => {
  const { id } = await post();
  // The blanks around the text must be gone when it is read back. The request id is sent twice
  // below and must yield one comment.
  const comment = { content: " 很有用 ", clientRequestId: "discover-comment-1" };
  const written = await ann.ask("POST", `/discover/posts/${id}/comments`, comment);
  await ann.ask("POST", `/discover/posts/${id}/comments`, comment);
  // Ann likes twice and bob once; after bob takes his back, one like is left.
  for (const user of [ann, ann, bob]) await user.ask("PUT", `/discover/posts/${id}/like`);
  await bob.ask("DELETE", `/discover/posts/${id}/like`);
  expect(await postAsSeenBy(ann, id)).toMatchObject({ likeCount: 1, likedByMe: true, commentCount: 1 });
  expect(await postAsSeenBy(bob, id)).toMatchObject({ likedByMe: false });

  const setStatus = (status: "active" | "disabled") =>
    server.db.update(users).set({ status }).where(eq(users.id, ann.id));
  await setStatus("disabled");
  expect(await postAsSeenBy(bob, id)).toMatchObject({ commentCount: 0 });
  expect((await bob.ask("GET", `/discover/posts/${id}/comments`)).json().items).toEqual([]);
  // Ann is restored before she acts again, and her comment must reappear with her.
  await setStatus("active");

  const path = `/discover/comments/${written.json().comment.id}`;
  // Bob gets the answer for a comment that does not exist, and the list that follows shows that
  // ann's is untouched.
  expect((await bob.ask("DELETE", path)).statusCode).toBe(404);
  expect((await ann.ask("GET", `/discover/posts/${id}/comments`)).json().items).toMatchObject([
    { content: "很有用", user: { id: ann.id } },
  ]);
  expect((await ann.ask("DELETE", path)).statusCode).toBe(200);
  expect(await postAsSeenBy(ann, id)).toMatchObject({ commentCount: 0 });
  // The request id has been used before, yet the blank text must be refused and not answered with
  // the earlier comment.
  const blank = await ann.ask("POST", `/discover/posts/${id}/comments`, { ...comment, content: "  " });
  expect(blank.json().error.message).toBe("请输入评论内容");
});

test("the feed brings the tasks that it recommends, while they are on offer", async () => {
  const open = await server.publish({ publisherId: publisher.id });
  const paused = await server.publish({ publisherId: publisher.id, status: "paused" });
  // Neither post has an author, so both are the platform's recommendations and depend on their
  // tasks.
  for (const { id } of [open, paused]) await post({ type: "task", taskId: id });
  const { items, tasks } = (await ann.ask("GET", "/discover/posts")).json();
  expect(tasks).toMatchObject([{ id: open.id }]);
  expect(items.filter(({ type }: DiscoverPost) => type === "task")).toMatchObject([{ taskId: open.id }]);
});

test("the feed stays small and shows nobody as verified who is not", async () => {
  const task = await server.publish({ publisherId: publisher.id });
  // Each character takes three bytes in UTF-8, so one copy is 60,000 bytes. Every post holds two,
  // which would make 12 MB for a hundred. Cut to 200 characters and "…", the contents come to
  // about 60 KB, well below the limit of 200,000 bytes.
  const content = "长".repeat(20_000);
  const payload = {
    presentation: "article" as const,
    article: { sections: [["一", content]] as [string, string][] },
  };
  const posts = await Promise.all(
    Array.from({ length: 100 }, () => post({ content, payload, authorId: publisher.id, taskId: task.id })),
  );
  const hidden = await post({ authorId: bob.id, content: "未实名" });
  // Asking for 500 must still give no more than 100.
  const feed = await ann.ask("GET", "/discover/posts?limit=500");
  expect(feed.json().items).toHaveLength(100);
  expect(feed.payload).not.toContain(hidden.id);
  expect(Buffer.byteLength(feed.payload)).toBeLessThan(200_000);

  const whole = (await ann.ask("GET", `/discover/posts/${posts[0]?.id}`)).json();
  expect(whole.post).toMatchObject({ content, payload });
  // The linked task has to lead the related ones, ahead of others by the same publisher.
  expect(whole.relatedTasks[0]).toMatchObject({ id: task.id });
});
