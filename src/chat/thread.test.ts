// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import type { Id } from "../../contract/common";
import { forgetThreads, readOn, sendDraft, shownMessages, threadOf } from "./thread";

/** A server that keeps messages as the real one does, behind a connection that can lose replies. */
let stored: { id: string; senderId: string; type: string; content: string }[] = [];
let losesReplies = false;
/**
 * Unlike a lost reply, this fails before the server does anything, so nothing is stored.
 */
let isOffline = false;
const byKey = new Map<string, (typeof stored)[number]>();

vi.stubGlobal("fetch", async (url: string, { method, body }: { method: string; body?: string }) => {
  if (isOffline) throw new TypeError("network");
  const after = new URL(url).searchParams.get("after");
  // An "after" that is missing or unknown gives index -1, hence a slice from 0: the whole list.
  let reply: unknown = { items: stored.slice(stored.findIndex(({ id }) => id === after) + 1) };
  if (method === "POST") {
    const { clientRequestId, ...message } = JSON.parse(body ?? "");
    // Only the first request with a key adds a message; a repeated one is answered with that same
    // message.
    if (!byKey.has(clientRequestId)) {
      byKey.set(clientRequestId, { id: `m${stored.length}`, senderId: "", ...message });
      stored.push(byKey.get(clientRequestId) as (typeof stored)[number]);
    }
    reply = { message: byKey.get(clientRequestId) };
  }
  if (losesReplies) throw new TypeError("network");
  return new Response(JSON.stringify(reply), { headers: { "Content-Type": "application/json" } });
});

const thread = (id = "c1") => threadOf(id as Id<"conversation">);
const draft = () => thread().draft;
/**
 * Types and sends in one step. A failure is swallowed, because the tests judge it by the draft and
 * the messages that are left.
 */
const say = async (text: string) => {
  thread().draft = text;
  await sendDraft(thread()).catch(() => {});
};
const shown = () => shownMessages(thread()).map(({ content }) => content);

// The thread is read while the store is still empty, so that reads within a test ask only for what
// has come since.
beforeEach(async () => {
  stored = [];
  losesReplies = false;
  forgetThreads();
  await readOn(thread());
});

test("a text whose reply was lost stays typed, and pressing again sends it once", async () => {
  losesReplies = true;
  await say("好的");
  expect(draft()).toBe("好的");
  losesReplies = false;
  // Nothing is typed anew here. The server has stored the text once already, so one message must
  // be shown and the draft must be empty.
  await sendDraft(thread());
  expect([draft(), shown()]).toEqual(["", ["好的"]]);
  // Meant twice, it is said twice.
  await say("好的");
  expect(shown()).toEqual(["好的", "好的"]);
});

test("a text that turns up although its reply was lost is no longer waiting to be sent", async () => {
  losesReplies = true;
  await say("收到");
  losesReplies = false;
  // The read brings the stored text, which has to clear the draft. Saying the same words
  // afterwards counts as a new message, hence two in the end.
  await readOn(thread());
  expect([draft(), shown()]).toEqual(["", ["收到"]]);
  await say("收到");
  expect(shown()).toEqual(["收到", "收到"]);
});

test("the same words said long ago are not taken for a text that never arrived", async () => {
  // The first text is stored, the second never reaches the server. The read then brings the older
  // message with the same words, and the draft must stay, since equal words alone do not prove
  // arrival.
  await say("好的");
  forgetThreads();
  isOffline = true;
  await say("好的");
  isOffline = false;
  await readOn(thread());
  expect(draft()).toBe("好的");
});

test("what is typed stays with its conversation", async () => {
  // Nothing is sent: the draft of c1 is set, and c2 must still have none.
  thread().draft = "给第一个人";
  expect([thread("c2").draft, draft()]).toEqual(["", "给第一个人"]);
});

test("what the other side wrote just before an own message is not passed over", async () => {
  // Stored without the thread knowing. It has to come before the own message, although that one
  // was confirmed first.
  stored.push({ id: "theirs", senderId: "peer", type: "text", content: "请补一张截图" });
  await say("交了");
  await readOn(thread());
  expect(shown()).toEqual(["请补一张截图", "交了"]);
});
