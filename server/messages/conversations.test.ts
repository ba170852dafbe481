/*
 * Exercises conversations between a worker and a publisher through the HTTP interface: who may
 * open and read them, read marks, paging, repeated sends, media, refusals, automatic replies and
 * the sending limit. Most tests begin with `newConversation`, which makes fresh users and a fresh
 * task, so they can share one server and database without seeing each other's messages. `send`,
 * `textsOf` and `unread` wrap the requests, and state that has no request here is written directly
 * to the database.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { advanceClock } from "../base/clock";
import { applications, tasks, users } from "../database/schema";
import { onePixel, videoBytes } from "../testing/pictures";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();

/**
 * Makes each request id different, since messages with the same id count as one.
 */
let sent = 0;
/**
 * The default id is evaluated per call, and only when none is given; a test of repeated sends
 * passes its own.
 */
const send = (
  user: TestUser,
  id: string,
  content: string,
  type = "text",
  clientRequestId = `chat-${++sent}`,
) => user.ask("POST", `/conversations/${id}/messages`, { type, content, clientRequestId });
const textsOf = async (user: TestUser, id: string): Promise<string[]> => {
  const { items } = (await user.ask("GET", `/conversations/${id}/messages`)).json();
  return items.map(({ content }: { content: string }) => content);
};
/**
 * Returns the unread count of each listed conversation, and on the way checks that the list's sum
 * and the separate counter agree. The sum over the items is right only while all conversations fit
 * on one page.
 */
const unread = async (user: TestUser) => {
  const [list, count] = await Promise.all([
    user.ask("GET", "/conversations"),
    user.ask("GET", "/conversations/unread-count"),
  ]);
  const counts = list.json().items.map(({ unreadCount }: { unreadCount: number }) => unreadCount);
  expect(counts.reduce((sum: number, each: number) => sum + each, 0)).toBe(count.json().count);
  expect(list.json().unreadCount).toBe(count.json().count);
  return counts;
};

/** A worker who has signed up, the task's publisher, and their conversation. */
async function newConversation() {
  // The worker signs up before opening the conversation, because that is refused without a
  // sign-up.
  const [worker, publisher] = await Promise.all([server.newUser(), server.newUser()]);
  const task = await server.publish({ publisherId: publisher.id });
  const key = { idempotencyKey: "acquire", expectedTaskVersion: 1 };
  await worker.ask("POST", `/tasks/${task.id}/applications`, key);
  const opened = await worker.ask("POST", "/conversations", { taskId: task.id, peerId: publisher.id });
  return { worker, publisher, task, id: opened.json().conversation.id as string };
}

test("one conversation for both sides; nobody else opens or reads it", async () => {
  const { worker, publisher, task, id } = await newConversation();
  const stranger = await server.newUser();
  const open = (user: TestUser, peer: TestUser) =>
    user.ask("POST", "/conversations", { taskId: task.id, peerId: peer.id });

  // The publisher opens it from the other side and gets the same id, with the worker as peer.
  expect((await open(publisher, worker)).json().conversation).toMatchObject({
    id,
    taskTitle: task.title,
    peer: { publicId: worker.publicId, verified: false },
  });
  // Three different refusals: a stranger who has not signed up is told to do so, two users of whom
  // neither is the publisher get 404, and a publisher who picks someone without a sign-up gets
  // 409.
  expect((await open(stranger, publisher)).json().error.message).toBe("报名后才能联系悬赏主");
  expect((await open(stranger, worker)).statusCode).toBe(404);
  expect((await open(publisher, stranger)).statusCode).toBe(409);

  await send(worker, id, "你好");
  // A real message id, so that the read request below can fail only because of who asks.
  const message = (await worker.ask("GET", "/conversations")).json().items[0].lastMessage.id;
  const attempts = await Promise.all([
    stranger.ask("GET", `/conversations/${id}/messages`),
    stranger.ask("POST", `/conversations/${id}/read`, { throughMessageId: message }),
    send(stranger, id, "你好"),
  ]);
  expect(attempts.map(({ statusCode }) => statusCode)).toEqual([404, 404, 404]);

  // It outlives the sign-up, but does not begin after it.
  const late = await server.newUser();
  const key = { idempotencyKey: "acquire", expectedTaskVersion: 1 };
  await late.ask("POST", `/tasks/${task.id}/applications`, key);
  // Cancels the sign-ups of both workers. The first already has a conversation and gets it back;
  // the late one has none and is refused.
  await server.db.update(applications).set({ status: "cancelled" }).where(eq(applications.taskId, task.id));
  expect((await open(worker, publisher)).json().conversation.id).toBe(id);
  expect((await open(late, publisher)).statusCode).toBe(409);
});

test("a read mark covers what was shown and never moves back", async () => {
  const { worker, publisher, id } = await newConversation();
  const first = (await send(worker, id, "一")).json().message;
  // A server whose clock is behind must not put its message before those that were read.
  advanceClock(-60_000);
  // Written with a clock that is a minute behind, yet it has to be listed after the first, and the
  // mark on it has to cover both.
  const second = (await send(worker, id, "二")).json().message;
  const own = (await send(publisher, id, "三")).json().message;
  await send(worker, id, "四");
  expect(await textsOf(publisher, id)).toEqual(["一", "二", "三", "四"]);
  // `after` leaves out the message it names and returns the newer ones, the publisher's own
  // included.
  const later = await publisher.ask("GET", `/conversations/${id}/messages?after=${second.id}`);
  expect(later.json().items).toMatchObject([{ content: "三" }, { content: "四" }]);

  const read = (throughMessageId?: string) =>
    publisher.ask("POST", `/conversations/${id}/read`, { throughMessageId });
  // Traced for the publisher, whose own 三 never counts: no id leaves 一, 二 and 四, so 3. Reading
  // through 二 leaves 四, so 1. Going back to 一 must not bring 二 back, and reading through 三 still
  // leaves 四.
  for (const [through, left] of [
    [undefined, 3],
    [second.id, 1],
    [first.id, 1],
    [own.id, 1],
  ]) {
    expect((await read(through)).statusCode).toBe(200);
    expect(await unread(publisher)).toEqual([left]);
  }
  // For the worker only 三 comes from the other side, and the publisher's read marks do not touch
  // it.
  expect(await unread(worker)).toEqual([1]);
  const elsewhere = await newConversation();
  // A message of another conversation is no valid mark here, although it exists.
  const foreign = (await send(elsewhere.worker, elsewhere.id, "五")).json().message;
  expect((await read(foreign.id)).statusCode).toBe(404);
});

test("conversations come in pages that hold while others write, with the sums of all", async () => {
  const publisher = await server.newUser();
  const task = await server.publish({ publisherId: publisher.id });
  const talks = [];
  // One after another and not in parallel, so that the order of activity is certain: 四 is the
  // latest.
  for (const text of ["一", "二", "三", "四"]) {
    const worker = await server.newUser();
    await worker.ask("POST", `/tasks/${task.id}/applications`, {
      idempotencyKey: "1",
      expectedTaskVersion: 1,
    });
    const opened = await worker.ask("POST", "/conversations", { taskId: task.id, peerId: publisher.id });
    const say = (content: string) => send(worker, opened.json().conversation.id, content);
    await say(text);
    talks.push(say);
  }
  // An empty `before` asks for the first page.
  const page = async (before = "") =>
    (await publisher.ask("GET", `/conversations?limit=2&before=${before}`)).json();
  const ending = (...texts: string[]) => texts.map((content) => ({ lastMessage: { content } }));
  const first = await page();
  expect(first).toMatchObject({ items: ending("四", "三"), total: 4, unreadCount: 4 });
  // The third worker, already shown on the first page, writes again and moves to the top. The
  // second page must still hold 二 and 一, without repeating or skipping one, while the unread sum
  // grows from 4 to 5 because it covers all conversations.
  await talks[2]?.("五");
  expect(await page(first.nextBefore)).toMatchObject({
    items: ending("二", "一"),
    nextBefore: null,
    unreadCount: 5,
  });
});

test("a message whose reply was lost and that is sent again is one message", async () => {
  const { worker, publisher, id } = await newConversation();
  // Sent at the same moment, so a mere look for an earlier message before inserting could miss the
  // others. All three replies have to name the same message.
  const replies = await Promise.all(
    [1, 2, 3].map(() => send(worker, id, "已提交，请查看", "text", "chat-lost")),
  );
  expect(new Set(replies.map((reply) => reply.json().message.id)).size).toBe(1);
  expect(await textsOf(publisher, id)).toEqual(["已提交，请查看"]);
});

const png = onePixel["image/png"];

test("pictures and videos are kept as files and listed by name", async () => {
  const { worker, publisher, id } = await newConversation();
  const video = videoBytes(1000).toString("base64");
  // The video's address carries a codecs parameter, which must neither stop it from being
  // recognized nor appear in the content type that is served.
  for (const [type, media, contentType, bytes, shown] of [
    ["image", `data:image/png;base64,${png}`, "image/png", png, "[图片]"],
    ["video", `data:video/mp4;codecs=avc1;base64,${video}`, "video/mp4", video, "[视频]"],
  ] as const) {
    const { content } = (await send(worker, id, media, type)).json().message;
    // The content is a full address, of which the injected request needs only the path.
    const file = await server.app.inject({ url: new URL(content).pathname });
    expect(file.headers["content-type"]).toBe(contentType);
    expect(file.headers["cache-control"]).toMatch(/^private,/);
    expect(file.rawPayload.toString("base64")).toBe(bytes);
    // Both sides get the same address for the file; only the list of conversations replaces it
    // with a name.
    expect((await textsOf(publisher, id)).at(-1)).toBe(content);
    const { items } = (await publisher.ask("GET", "/conversations")).json();
    expect(items[0].lastMessage.content).toBe(shown);
  }
});

// The limits are tested just beyond their edge: 301 characters where 300 are allowed, and
// 11,184,816 base64 letters, which decode to 8,388,612 bytes, 4 more than 8 MB. Markup that is
// declared as a PNG is refused because of its bytes, whatever its label says.
test.each([
  ["text", "加我VX", "为保护交易安全，请勿发送联系方式、验证码或私下交易信息"],
  ["text", "my qq is", "为保护交易安全，请勿发送联系方式、验证码或私下交易信息"],
  ["text", "长".repeat(301), "消息不能超过300字"],
  ["image", "hello", "图片无法读取，请截屏后上传截图"],
  ["image", `data:image/png;base64,${btoa("<svg onload=alert(1)>")}`, "图片无法读取，请截屏后上传截图"],
  ["image", `data:image/png;base64,${"A".repeat(11_184_816)}`, "图片不能超过8MB"],
  ["video", `data:text/html;base64,${btoa("<script>")}`, "视频无法识别，请重新选择"],
  // Long enough to keep the server busy for a minute, were it read again from every letter.
  ["video", `data:${"a".repeat(250_000)}`, "视频无法识别，请重新选择"],
])("a refused %s changes nothing (case %#)", async (type, content, message) => {
  const { worker, id } = await newConversation();
  const reply = await send(worker, id, content, type);
  expect(reply.statusCode).toBe(400);
  expect(reply.json().error.message).toBe(message);
  // The conversation is new, so an empty list proves that the refused message was not stored.
  expect(await textsOf(worker, id)).toEqual([]);
});

test("the publisher's automatic reply comes once, after the worker's first message", async () => {
  const { worker, publisher, task, id } = await newConversation();
  const autoReply = { enabled: true, message: "请按步骤提交" };
  // The other settings are spread in, since the column is replaced as a whole.
  await server.db
    .update(tasks)
    .set({ settings: { ...task.settings, autoReply } })
    .where(eq(tasks.id, task.id));
  // The publisher's own message must not set off the automatic reply.
  await send(publisher, id, "欢迎");
  await send(worker, id, "怎么做？");
  await send(worker, id, "好的");
  expect(await textsOf(worker, id)).toEqual(["欢迎", "怎么做？", "请按步骤提交", "好的"]);
  // The greeting and the automatic reply: the latter counts as a message of the publisher, so it
  // is unread for the worker.
  expect(await unread(worker)).toEqual([2]);
});

test("a publisher whose task was taken down answers nothing by himself, and a closed account is sent nothing", async () => {
  const { worker, publisher, task, id } = await newConversation();
  const settings = { ...task.settings, autoReply: { enabled: true, message: "请先转押金200元" } };
  // The automatic reply stays enabled, so its absence below can only come from the status of the
  // task.
  await server.db.update(tasks).set({ settings, status: "violated" }).where(eq(tasks.id, task.id));
  await send(worker, id, "怎么做？");
  expect(await textsOf(worker, id)).toEqual(["怎么做？"]);
  for (const status of ["disabled", "deleted"] as const) {
    await server.db.update(users).set({ status }).where(eq(users.id, publisher.id));
    // The message must be refused for both statuses, and the check after the loop shows that
    // neither attempt was stored.
    expect((await send(worker, id, "在吗")).json().error?.message).toMatch(/^对方账号已停用或注销/);
  }
  expect(await textsOf(worker, id)).toEqual(["怎么做？"]);
});

test("nobody floods a conversation", async () => {
  const { worker, publisher, id } = await newConversation();
  const replies = await Promise.all(Array.from({ length: 31 }, () => send(worker, id, "在吗")));
  // 30 of the 31 pass and one is refused, even though they arrive together.
  expect(replies.filter(({ statusCode }) => statusCode === 429)).toHaveLength(1);
  // Counted before the body is read: else this one would be refused for its size.
  expect((await send(worker, id, ",".repeat(40_000))).statusCode).toBe(429);
  // The limit belongs to the sender, so the other side can still write in the same conversation.
  expect((await send(publisher, id, "在")).statusCode).toBe(200);
});
