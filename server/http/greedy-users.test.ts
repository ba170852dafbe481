import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { type AddressInfo, connect, type Socket } from "node:net";
import { PassThrough } from "node:stream";
import { setTimeout } from "node:timers/promises";
import { eq } from "drizzle-orm";
import { expect, test, vi } from "vitest";
import { sessions, tasks } from "../database/schema";
import { identityProvider } from "../outside/identity";
import { newIdNumber, verify } from "../testing/identity";
import { filledForm, newDraft } from "../testing/publisher";
import { openTestServer, type TestUser, waitingForLocks } from "../testing/server";
import { countReplyBytes } from "./reply-bytes";

/** How long WeChat takes to say who has agreed */
const wechat = vi.hoisted(() => ({ answer: async () => {} }));
vi.mock("../outside/wechat", async (original) => {
  const { wechatChannel, ...others } = await original<typeof import("../outside/wechat")>();
  const slow = (settings: Parameters<typeof wechatChannel>[0]) => {
    const channel = wechatChannel(settings);
    return { ...channel, account: (code: string) => wechat.answer().then(() => channel.account(code)) };
  };
  return { ...others, wechatChannel: slow };
});

const server = await openTestServer();
await server.app.listen({ port: 0, host: "127.0.0.1" });
const { port } = server.app.server.address() as AddressInfo;

function askOverNetwork({ headers }: TestUser, route = "GET /notifications", body = "") {
  const client = connect(port, "127.0.0.1").on("error", () => {});
  const [method, path] = route.split(" ");
  const all = { Host: "x", "Content-Type": "application/json", "Content-Length": body.length, ...headers };
  const lines = Object.entries(all).map(([name, value]) => `${name}: ${value}\r\n`);
  client.write(`${method} /api/v1${path} HTTP/1.1\r\n${lines.join("")}\r\n${body}`);
  return client;
}

test("a client that hangs up leaves no error in the log", async () => {
  const told = vi.spyOn(server.app.log, "error");
  const left = new Promise<void>((resolve) => {
    server.app.server.once("request", ({ socket }, response) => {
      socket.destroy();
      vi.spyOn(response, "end").mockImplementation(() => {
        resolve();
        return response;
      });
    });
  });
  const user = await server.newUser();
  // His app keeps no proof of the password, so his address is looked at.
  await server.db.update(sessions).set({ provedAt: new Date() }).where(eq(sessions.userId, user.id));
  askOverNetwork(user);
  await left;
  expect(told).not.toHaveBeenCalled();
});

test("whoever reads none of his replies waits for himself, and others do not", async () => {
  const [deaf, other] = [await server.newUser(), await server.newUser()];
  const full: Socket[] = [];
  // What is written never leaves, as when the other end reads nothing.
  const write = function (this: Socket) {
    full.push(this);
  };
  server.app.server.on("connection", (socket) => Object.assign(socket, { _write: write, _writev: write }));
  for (let asked = 0; asked < 10; asked++) askOverNetwork(deaf);
  await expect.poll(() => full.length, { timeout: 10_000 }).toBe(10);

  const replies: Awaited<ReturnType<TestUser["ask"]>>[] = [];
  const waiting = Array.from({ length: 60 }, async () => replies.push(await deaf.ask("GET", "/auth/me")));
  // Fifty wait in his line.
  await expect.poll(() => replies.length, { timeout: 10_000 }).toBe(10);
  for (const refused of replies) {
    expect(refused.json().error).toMatchObject({ code: "RATE_LIMITED", message: /请等前面的操作完成后再试/ });
  }
  expect((await other.ask("GET", "/auth/me")).statusCode).toBe(200);

  for (const socket of full) socket.destroy();
  await Promise.all(waiting);
  expect(replies.slice(10).every(({ statusCode }) => statusCode === 200)).toBe(true);
});

test("whoever hangs up while the database stalls gets his places back", async () => {
  const user = await server.newUser();
  const clients: Socket[] = [];
  await server.db.transaction(async (tx) => {
    await tx.execute("LOCK TABLE attempts");
    for (let pressed = 0; pressed < 10; pressed++) {
      clients.push(askOverNetwork(user, "POST /support/tickets", "{}"));
    }
    await expect.poll(() => waitingForLocks(server.db), { timeout: 10_000 }).toBe(10);
    const left = clients.map((client) => once(client, "close"));
    for (const client of clients) client.destroy();
    await Promise.all(left);
    await setTimeout(200);
  });
  const reply = await Promise.race([user.ask("GET", "/auth/me"), setTimeout(5000)]);
  expect(reply?.statusCode).toBe(200);
});

test.each([
  ["a token", null],
  ["the token of a script in this network", new Date()],
])("whoever has copied %s uses up neither line nor minute of its owner", async (_, provedAt) => {
  const owner = await server.newUser();
  await server.db.update(sessions).set({ provedAt }).where(eq(sessions.userId, owner.id));
  const copied = { Authorization: owner.headers.Authorization, "Content-Type": "application/json" };
  const bodies = Array.from({ length: 61 }, () => new PassThrough());
  const replies = bodies.map((payload) =>
    server.app.inject({ method: "POST", url: "/api/v1/auth/password/prove", headers: copied, payload }),
  );
  expect((await Promise.race(replies)).statusCode).toBe(429);

  const end = owner.ask("POST", "/auth/sessions/revoke-others", {});
  const reply = await Promise.race([end, setTimeout(5000)]);
  for (const payload of bodies) payload.end("{}");
  await Promise.all([end, ...replies]);
  expect([reply?.statusCode, reply?.headers["x-ratelimit-remaining"]]).toEqual([200, "1199"]);

  const url = "/api/v1/support/tickets";
  const write = () => server.app.inject({ method: "POST", url, headers: copied, payload: {} });
  const statuses = (await Promise.all(Array.from({ length: 31 }, write))).map(({ statusCode }) => statusCode);
  expect([statuses.includes(429), (await owner.ask("POST", "/support/tickets", {})).statusCode]).toEqual([
    true,
    400,
  ]);
});

test("whoever confirms his WeChat many times over while that is slow takes no connection from the others", async () => {
  const [user, other] = [await server.newUser(), await server.newUser()];
  const path = "/auth/wechat/official-account";
  const { authorizationUrl } = (await user.ask("POST", `${path}/bind/start`, {})).json();
  const state = new URL(authorizationUrl).searchParams.get("state") ?? "";
  let answer = () => {};
  const slowly = new Promise<void>((resolve) => {
    answer = resolve;
  });
  wechat.answer = () => slowly;
  const presses = Array.from({ length: 40 }, (_, n) =>
    // In capitals it would wait in another line.
    server.ask("POST", `${path}/callback?code=me&state=${n % 2 ? state : state.toUpperCase()}`),
  );
  await setTimeout(500);
  const reply = await Promise.race([other.ask("GET", "/auth/me"), setTimeout(3000)]);
  answer();
  expect(reply?.statusCode).toBe(200);
  expect((await Promise.all(presses)).some(({ body }) => body.includes("微信绑定成功"))).toBe(true);
});

const copyStep = { type: "copy", instruction: "复制", proof: "长".repeat(500), asset: "" } as const;

test("what one user stores is limited: the words of a task, its changes and his drafts", async () => {
  const { publisher, id, create, edit, shown, operate } = await newDraft(server);
  // A draft from before there was a limit
  const content = { ...filledForm, stepDetails: Array(30).fill(copyStep), device: "all" as const };
  await server.db.update(tasks).set({ content }).where(eq(tasks.id, id));
  const [{ message }, { statusCode }] = [
    (await edit({ title: "新标题" })).json().error,
    await edit({ title: "新标题", stepDetails: Array(18).fill(copyStep) }),
  ];
  expect([message, statusCode]).toEqual(["任务的全部文字不能超过10000字，请精简步骤说明", 200]);

  const changes = await Promise.all(Array.from({ length: 30 }, () => edit({ title: "又一个" })));
  expect(changes.map((reply) => reply.statusCode)).toContain(429);

  await server.db.update(tasks).set({ content, status: "active" }).where(eq(tasks.id, id));
  expect((await shown()).stepDetails).toHaveLength(30);
  expect((await operate("pause")).statusCode).toBe(200);
  expect((await operate("end")).statusCode).toBe(200);

  const draft = { publisherId: publisher.id, status: "draft" } as const;
  for (let drafts = 0; drafts < 100; drafts++) await server.publish(draft);
  expect((await create()).statusCode).toBe(200);
  expect((await publisher.read("/publisher/tasks")).taskCounts.draft).toBe(100);
});

test("the replies kept for one user's repeats have room for a day, and only he is refused beyond it", async () => {
  const [greedy, other, { id: publisherId }] = [
    await server.newUser(),
    await server.newUser(),
    await server.newUser(),
  ];
  const task = await server.publish({ publisherId });
  // One has used it up himself, of the other only a copied token has.
  countReplyBytes({ id: greedy.id, typedPasswordAt: new Date() }, 100_000_000);
  countReplyBytes({ id: other.id, typedPasswordAt: null }, 100_000_000);
  const signUp = (user: TestUser) =>
    user.ask("POST", `/tasks/${task.id}/applications`, {
      expectedTaskVersion: 1,
      idempotencyKey: randomUUID(),
    });
  expect([(await signUp(greedy)).statusCode, (await signUp(other)).statusCode]).toEqual([429, 200]);
  expect((await greedy.read("/applications/mine")).items).toEqual([]);
});

test("without room for his replies a user is refused before a service is asked, and may still repeat", async () => {
  const user = await server.newUser();
  const check = vi.spyOn(identityProvider(server.app.settings), "check");
  countReplyBytes({ id: user.id, typedPasswordAt: new Date() }, 99_999_999);
  const person = { name: "不符", idNumber: newIdNumber() };
  const statuses = [];
  for (const key of ["last", "late", "last"]) statuses.push((await verify(user, person, key)).statusCode);
  expect(statuses).toEqual([200, 429, 200]);
  expect(check).toHaveBeenCalledTimes(1);
});

test("nobody downloads texts that no screen shows", async () => {
  const { shown } = await newDraft(server, {
    steps: ["长".repeat(500)],
    proofRequirements: ["长".repeat(500)],
  });
  expect(await shown()).toMatchObject({ steps: ["上传截图"], proofRequirements: ["上传截图"] });
});

test.each([
  ["nowhere", "/nothing", 404],
  ["the sign-in", "/auth/login", 413],
])("a stranger's endless body to %s is refused while it arrives", async (_, path, status) => {
  const payload = new PassThrough();
  payload.write("[".repeat(20_001));
  const headers = { "Content-Type": "application/json" };
  const reply = server.app.inject({ method: "POST", url: `/api/v1${path}`, headers, payload });
  expect((await Promise.race([reply, setTimeout(5000)]))?.statusCode).toBe(status);
});

test("strangers read two later pages of the hall at a time, and keep nobody from his", async () => {
  const user = await server.newUser();
  const read = ({ ask }: Pick<TestUser, "ask">, rankedAt: number) =>
    ask("GET", `/tasks?before=${rankedAt}_0_0_${user.id}`);
  let replies: ReturnType<typeof read>[] = [];
  await server.db.transaction(async (tx) => {
    await tx.execute("LOCK TABLE tasks");
    replies = [1, 2, 3, 4, 5].map((rankedAt) => read(server, rankedAt));
    await setTimeout(500);
    expect(await waitingForLocks(server.db)).toBe(2);
    replies.push(read(user, 6));
    await expect.poll(() => waitingForLocks(server.db)).toBe(3);
  });
  expect((await Promise.all(replies)).map(({ statusCode }) => statusCode)).toEqual(Array(6).fill(200));
});

test("a video for a chat of others is refused before it has arrived", async () => {
  const sender = await server.newUser();
  const headers = { "Content-Type": "application/json", Authorization: `Bearer ${sender.token}` };
  const url = `/api/v1/conversations/${sender.id}/messages`;
  const payload = new PassThrough();
  expect((await server.app.inject({ method: "POST", url, headers, payload })).statusCode).toBe(404);
});
