// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import type { AuthSession } from "../../contract/account";
import { send, trustedApiBase } from "./api";
import { keyedWrite, settleDoubts, whenCarriedOut } from "./keyed-writes";
import { saveSession, session } from "./session";

/**
 * Only the network is replaced: `send`, the keyed writes and the session are the real ones.
 */
const fetch = vi.spyOn(globalThis, "fetch");
const reply = (body: object, status = 200) => Response.json(body, { status });
beforeEach(() => void fetch.mockReset());

/**
 * The user is the same for any token, so a new token alone looks like the same person signing in
 * again.
 */
const signedInWith = (token: string) => ({ token, user: { id: "ann" } }) as AuthSession;

// A local address or a path on the page's own origin is taken, without its query. Another host,
// one that merely begins with "localhost", another API version or another scheme falls back to the
// page's own origin. A page opened from a file falls back to the local server.
test.each([
  ["https://shop.example/", "", "https://shop.example/api/v1"],
  ["https://shop.example/", "http://localhost:3100/api/v1/?x=1", "http://localhost:3100/api/v1"],
  ["https://shop.example/", "/branch/api/v1", "https://shop.example/branch/api/v1"],
  ["https://shop.example/", "https://thief.example/api/v1", "https://shop.example/api/v1"],
  ["https://shop.example/", "http://localhost.thief.example/api/v1", "https://shop.example/api/v1"],
  ["https://shop.example/", "http://localhost:3100/api/v2", "https://shop.example/api/v1"],
  ["https://shop.example/", "ftp://localhost/api/v1", "https://shop.example/api/v1"],
  ["file:///sdcard/index.html", "file:///sdcard/api/v1", "http://127.0.0.1:3100/api/v1"],
])("the page %s that names the server %j talks to %s", (page, named, base) => {
  // Encoded, so that the `?x=1` of the second row stays part of the named address.
  expect(trustedApiBase(`${page}?api=${encodeURIComponent(named)}`)).toBe(base);
});

test("a write that the platform has switched off is refused before it is sent", async () => {
  // A body can be read only once, so each call gets a fresh response.
  fetch.mockImplementation(async () => reply({ settings: { taskPublishingEnabled: false } }));
  await expect(send("/tasks", { method: "POST", body: {} })).rejects.toMatchObject({
    status: 503,
    code: "TASK_PUBLISHING_DISABLED",
    message: "任务发布功能当前已暂停",
  });
  // The settings were the only request, so the POST itself never went out.
  expect(fetch.mock.calls.map(([address]) => address)).toEqual([expect.stringMatching(/\/system\/config$/)]);
  // A read passes the switch, and the settings are not fetched again: one request for them and one
  // for this make two.
  await send("/tasks");
  expect(fetch).toHaveBeenCalledTimes(2);
});

const stored = () => JSON.parse(localStorage.getItem("korvel-real-auth-v1") ?? "null")?.token;
/**
 * Goes past `saveSession`, so this page's memory still holds the old token, as when another page
 * signs in.
 */
const storeFromOtherPage = (signedIn: AuthSession) =>
  localStorage.setItem("korvel-real-auth-v1", JSON.stringify(signedIn));
/**
 * The token equals the newer one of the other rows; only the user's id can tell the cases apart.
 */
const somebodyElse = { token: "new", user: { id: "somebody else" } } as AuthSession;

// The last column gives the token in memory and the one in storage. In the last row they differ:
// this page is signed out, but the other page's sign-in stays stored.
test.each([
  ["nothing else is known", () => {}, [undefined, undefined]],
  ["this page has a newer one", () => saveSession(signedInWith("new")), ["new", "new"]],
  ["another page has stored a newer one", () => storeFromOtherPage(signedInWith("new")), ["new", "new"]],
  ["another page has signed somebody else in", () => storeFromOtherPage(somebodyElse), [undefined, "new"]],
])("a token is refused while %s", async (_case, meanwhile, [inUse, kept]) => {
  saveSession(signedInWith("old"));
  fetch.mockImplementation(async (_address, request) => {
    if (new Headers(request?.headers).get("Authorization") === "Bearer new") return reply({});
    // Runs after the request has left with the old token and before its refusal is handled.
    meanwhile();
    return reply({ error: { code: "UNAUTHORIZED", message: "登录已失效，请重新登录" } }, 401);
  });
  const isAnswered = await send("/profile").then(Boolean, () => false);
  expect([session()?.token, stored(), isAnswered]).toEqual([inUse, kept, inUse !== undefined]);
});

test("a write without an answer is repeated with its key and version, any answer ends it", async () => {
  const sent: [string, number][] = [];
  const write = (version: number) =>
    keyedWrite({ prefix: "acquire-task", scope: ["task"], version }, (key, expected) => {
      sent.push([key, expected]);
      return send("/applications");
    });
  // The response begins but its body breaks off, so nobody knows whether the write was carried
  // out, and its key must stay.
  const brokenOff = new ReadableStream({ start: (stream) => stream.error(new Error("connection lost")) });
  fetch.mockResolvedValueOnce(new Response(brokenOff));
  // Two taps are one write.
  const taps = await Promise.allSettled([write(1), write(1)]);
  expect(taps.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  fetch.mockResolvedValueOnce(reply({ error: { code: "TASK_FULL", message: "任务名额已满" } }, 409));
  await expect(write(2)).rejects.toThrow("任务名额已满");
  fetch.mockResolvedValueOnce(reply({}));
  await write(2);

  const [first, second, third] = sent;
  // Four calls, three sendings: the second tap shared the first one's outcome.
  expect(sent).toHaveLength(3);
  expect(first?.[0]).toMatch(/^acquire-task-\d+-[0-9a-f]{1,8}$/);
  // The second attempt asked for version 1 again although it was called with 2. Its 409 is a
  // decision, so the third starts with a new key and version 2.
  expect(second).toEqual(first);
  expect(third?.[0]).not.toBe(first?.[0]);
  expect(third?.[1]).toBe(2);
});

test("an unanswered write keeps its key until the server says that it was carried out", async () => {
  saveSession(signedInWith("token"));
  const told: string[] = [];
  const keys: string[] = [];
  // Must come before the first write: a write is marked as in doubt only if its prefix has a
  // listener by then.
  whenCarriedOut("transfer", (note) => told.push(note));
  const write = () =>
    keyedWrite({ prefix: "transfer", scope: [5], note: "5.00" }, async (key) => {
      keys.push(key);
      throw new Error("no answer");
    }).catch(settleDoubts);
  let carriedOut = false;
  fetch.mockImplementation(async () => reply({ carriedOut }));
  await write();
  await write();
  expect([new Set(keys).size, told]).toEqual([1, []]);

  carriedOut = true;
  // The pending id begins with "ann:", so under another user it is neither asked about nor told.
  saveSession(somebodyElse);
  await settleDoubts();
  expect(told).toEqual([]);
  saveSession(signedInWith("token"));
  // Both calls may hear that it was carried out, but the first to handle the answer removes the
  // entry, and the other then finds it gone. The note is told once.
  await Promise.all([settleDoubts(), settleDoubts()]);
  expect(told).toEqual(["5.00"]);
  await write();
  expect(new Set(keys).size).toBe(2);
});

test("a write that waits for its answer leaves nothing readable of what it is about", async () => {
  fetch.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  // The scope reaches storage only as a fingerprint within the id, while the prefix stays
  // readable.
  const scope = ["李雷", "11010119900307888X"];
  await expect(keyedWrite({ prefix: "real-name", scope }, () => send("/profile"))).rejects.toThrow();
  const stored = JSON.stringify({ ...sessionStorage });
  expect(stored).toContain("real-name");
  expect(stored).not.toMatch(/李雷|11010119900307888X/);
});
