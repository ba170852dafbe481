/*
 * Checks what the whole server does with awkward requests, whatever the route: refusals carry a
 * message in Chinese, texts are cleaned before they are stored, and refused requests use up the
 * rate limit. All tests share one server and one user.
 */
import { expect, test } from "vitest";
import { openTestServer } from "./testing";

const server = await openTestServer();
const user = await server.newUser();

/**
 * Fifty arrays, one inside the other; well-formed JSON, so only its depth can offend.
 */
const nested = JSON.parse("[".repeat(50) + "]".repeat(50));

test.each([
  ["a record under an impossible id", "GET", "/discover/posts/abc", undefined, 404],
  ["an address that cannot be read", "GET", "/discover/posts/%E0%A4%A", undefined, 400],
  ["a body nested without end", "PATCH", "/profile", { displayName: "小榕", more: nested }, 400],
] as const)("%s is refused in words", async (_what, method, path, body, status) => {
  const reply = await user.ask(method, path, body);
  expect(reply.statusCode).toBe(status);
  expect(reply.json().error.message).toMatch(/[一-龥]/);
});

test("texts arrive without what the database cannot store", async () => {
  // PostgreSQL's text takes no NUL, and half a surrogate pair has no UTF-8 form. The leading space
  // goes too.
  const reply = await user.ask("PATCH", "/profile", { displayName: " 小\0榕树\ud83d" });
  expect(reply.json().profile.displayName).toBe("小榕树");
});

test("whoever is refused for a dead token counts for the rate limit too", async () => {
  // Sent without the user's session. The second request must find exactly one less remaining, say
  // 98 after 99.
  const refused = await server.ask("GET", "/auth/me");
  expect(refused.statusCode).toBe(401);
  const left = Number(refused.headers["x-ratelimit-remaining"]);
  expect(Number((await server.ask("GET", "/auth/me")).headers["x-ratelimit-remaining"])).toBe(left - 1);
});
