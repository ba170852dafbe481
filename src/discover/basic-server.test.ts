// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { api } from "../client/api";
import "../chat/basic-server";
import "./basic-server";

vi.mock("../client/account", () => ({ ownUserId: () => "me" }));

// Both writes send the text with a leading space, while the list later holds it without one, so
// the comparison has to bear that difference.
test("a write that a basic server does not repeat is found by what was written, not by an earlier one", async () => {
  const sent = { content: " 第二句", clientRequestId: "key" };
  const write = () => [
    api("POST /discover/posts/:id/comments", { id: "post", body: sent }),
    api("POST /conversations/:id/messages", { id: "chat", body: { ...sent, type: "text" } }),
  ];
  const by = { user: { id: "me" }, senderId: "me", type: "text" };
  const items = [{ ...by, id: "1", content: "第一句" }];
  vi.spyOn(globalThis, "fetch").mockImplementation(async (_address, request) =>
    Response.json(request?.method === "POST" ? {} : { items }),
  );
  // Every POST is answered with an empty object and the list holds only 第一句 by the same user. Both
  // writes must fail here, since returning id 1 would pass off an older text as the new one.
  for (const writing of write()) await expect(writing).rejects.toThrow("操作未生效");
  items.push({ ...by, id: "2", content: "第二句" });
  const [comment, message] = await Promise.all(write());
  expect(comment).toMatchObject({ comment: { id: "2" } });
  expect(message).toMatchObject({ message: { id: "2" } });
});
