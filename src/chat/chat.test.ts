// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { draft, keepDraft, readThread, sendDraft, startThread, thread } from "./chat";

/** A server that keeps messages as the real one does, behind a connection that can lose replies. */
let stored: { id: string; senderId: string; type: string; content: string }[] = [];
let losesReplies = false;
const byKey = new Map<string, (typeof stored)[number]>();

// Stores a message before the connection may fail, so a lost reply leaves it on the server. While
// replies are lost, reads fail too.
vi.stubGlobal("fetch", async (_url: string, { method, body }: { method: string; body?: string }) => {
  let reply: unknown = { items: [...stored] };
  if (method === "POST") {
    const { clientRequestId, ...message } = JSON.parse(body ?? "");
    // A repeated `clientRequestId` stores nothing new and is answered with the message kept the
    // first time.
    if (!byKey.has(clientRequestId)) {
      byKey.set(clientRequestId, { id: `m${stored.length}`, senderId: "", ...message });
      stored.push(byKey.get(clientRequestId) as (typeof stored)[number]);
    }
    reply = { message: byKey.get(clientRequestId) };
  }
  if (losesReplies) throw new TypeError("network");
  return new Response(JSON.stringify(reply), { headers: { "Content-Type": "application/json" } });
});

/**
 * Swallows the failure, so that a test can look at what a lost reply leaves behind.
 */
const say = async (text: string) => {
  keepDraft(text);
  await sendDraft().catch(() => {});
};
const shown = () => thread.messages.map(({ content }) => content);

beforeEach(() => {
  stored = [];
  losesReplies = false;
  startThread("c1", []);
});

test("a text whose reply was lost stays typed, and pressing again sends it once", async () => {
  losesReplies = true;
  await say("好的");
  expect(draft()).toBe("好的");
  losesReplies = false;
  // The thread still shows no message of the user's, so the scope is unchanged and the same key
  // goes out. Once m0 is in the thread, the next 好的 has another scope and becomes m1.
  await sendDraft();
  expect([draft(), shown()]).toEqual(["", ["好的"]]);
  // Meant twice, it is said twice.
  await say("好的");
  expect(shown()).toEqual(["好的", "好的"]);
});

test("a text that turns up although its reply was lost is no longer waiting to be sent", async () => {
  losesReplies = true;
  await say("收到");
  losesReplies = false;
  // No message preceded the lost one, so `findIndex` gives -1 and the search starts at -1 + 1 = 0,
  // where it finds m0.
  await readThread("c1");
  expect([draft(), shown()]).toEqual(["", ["收到"]]);
  await say("收到");
  expect(shown()).toEqual(["收到", "收到"]);
});

test("what is typed stays with its conversation", async () => {
  keepDraft("给第一个人");
  startThread("c2", []);
  expect(draft()).toBe("");
  startThread("c1", []);
  expect(draft()).toBe("给第一个人");
});
