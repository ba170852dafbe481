// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Id } from "../../contract/common";
import { settleDoubts } from "../client/keyed-writes";
import { type Outgoing, outgoingOf, sendOutgoing, sendText } from "./outgoing";
import { forgetThreads, readOn, shownMessages, threadOf } from "./thread";

vi.mock("../shell/toast");

/** A server that keeps messages as the real one does, behind a connection that can lose replies. */
let stored: { id: string; senderId: string; type: string; content: string }[] = [];
let losesReplies = false;
const byKey = new Map<string, (typeof stored)[number]>();

// A message is stored under the key of its request. A POST that repeats a key gets the first
// message back and adds none, which lets the tests tell a retry from a second message.
vi.stubGlobal("fetch", async (url: string, { method, body }: { method: string; body?: string }) => {
  const after = new URL(url).searchParams.get("after");
  // Without a known "after", findIndex gives -1 and the slice starts at 0, so the whole list is
  // returned. After the first of two messages it starts at 1 and returns the second.
  let reply: unknown = { items: stored.slice(stored.findIndex(({ id }) => id === after) + 1) };
  if (method === "POST") {
    const { clientRequestId, ...message } = JSON.parse(body ?? "");
    if (!byKey.has(clientRequestId)) {
      byKey.set(clientRequestId, { id: `m${stored.length}`, senderId: "", ...message });
      stored.push(byKey.get(clientRequestId) as (typeof stored)[number]);
    }
    reply = { message: byKey.get(clientRequestId) };
  }
  const [, key] = url.split("/writes/");
  if (key) reply = { carriedOut: byKey.has(key), reply: { message: byKey.get(key) } };
  // Thrown only after the message has been stored, so the sender sees a failure although the write
  // was carried out.
  if (losesReplies) throw new TypeError("network");
  return new Response(JSON.stringify(reply), { headers: { "Content-Type": "application/json" } });
});

const thread = (id = "c1") => threadOf(id as Id<"conversation">);
/**
 * The clock is moved while the send runs: under fake timers, a send that waits on a timer would
 * otherwise never end.
 */
const say = (text: string) =>
  Promise.all([sendText(thread(), text), vi.advanceTimersByTimeAsync(4000)]).then(([isSent]) => isSent);
const shown = () => shownMessages(thread()).map(({ content }) => content);
const waiting = () => outgoingOf(thread()).map(({ preview }) => preview);

afterEach(() => void vi.useRealTimers());
// Outgoing texts are matched by their thread object. Forgetting the threads makes a new one, so
// what an earlier test left waiting does not show up here.
beforeEach(async () => {
  vi.useFakeTimers();
  stored = [];
  losesReplies = false;
  forgetThreads();
  await readOn(thread());
});

test("a text whose reply was lost waits for another try, and is then sent once", async () => {
  losesReplies = true;
  expect([await say("好的"), waiting(), shown()]).toEqual([false, ["好的"], []]);
  losesReplies = false;
  // The same entry goes out again under its old key, so the server answers with the message it
  // already has.
  expect(await sendOutgoing(outgoingOf(thread())[0] as Outgoing)).toBe(true);
  expect([waiting(), shown()]).toEqual([[], ["好的"]]);
  // Meant twice, it is said twice.
  await say("好的");
  expect(shown()).toEqual(["好的", "好的"]);
});

test("a text that has arrived after all no longer waits", async () => {
  losesReplies = true;
  await say("收到");
  losesReplies = false;
  // After its failure the text has no share, so outgoingOf would go on listing it even beside the
  // same words in the thread. Settling the doubt is what takes it out.
  await settleDoubts();
  await readOn(thread());
  expect([waiting(), shown()]).toEqual([[], ["收到"]]);
});

test("texts on their way are shown once, and go out in their order", async () => {
  // Neither is awaited yet: both join the list at once, while the second waits for the turn of the
  // first.
  const sending = [sendText(thread(), "第一句"), sendText(thread(), "第二句")];
  expect([waiting(), shown()]).toEqual([["第一句", "第二句"], []]);
  await sending[0];
  expect([waiting(), shown()]).toEqual([["第二句"], ["第一句"]]);
  await sending[1];
  expect([waiting(), shown()]).toEqual([[], ["第一句", "第二句"]]);
});

test("what the other side wrote just before an own message is not passed over", async () => {
  // Put straight into the store, so the thread has not read it. The next read asks for what
  // follows the last message read, not the last one sent, and thus brings both in the server's
  // order.
  stored.push({ id: "theirs", senderId: "peer", type: "text", content: "请补一张截图" });
  await say("交了");
  await readOn(thread());
  expect(shown()).toEqual(["请补一张截图", "交了"]);
});
