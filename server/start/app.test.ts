/*
 * Checks what the server does with any request, whatever its route: refusals of malformed and
 * oversized input, rate limits, cross-origin headers, and the cleaning of names and comments.
 * Requests go through inject or the test server's helpers. One user serves most tests, so a test
 * that uses up an allowance makes its own users or spends one that the others do not need.
 */
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { FORBIDDEN_WORDS_REFUSAL } from "../../rules/forbidden-words";
import { openTestServer } from "../testing/server";

const server = await openTestServer();
const user = await server.newUser();

/**
 * Fifty arrays inside one another, small in bytes but deep.
 */
const nested = JSON.parse("[".repeat(50) + "]".repeat(50));

// The store cursor pairs 2 ** 40, too large for a 32-bit integer, with an id of one letter. The
// zeros take about 200 KB, the long texts 30 × 10,000 characters of three bytes, or 900 KB.
test.each([
  ["a record under an impossible id", "GET", "/discover/posts/abc", undefined, 404],
  ["an address that cannot be read", "GET", "/discover/posts/%E0%A4%A", undefined, 400],
  ["a mark that no list has given", "GET", `/users/${user.id}/store?before=${2 ** 40}_a`, undefined, 404],
  ["a body of countless values", "PATCH", "/profile", { displayName: "小榕", more: Array(1e5).fill(0) }, 413],
  ["more text than any form has", "PATCH", "/profile", { more: Array(30).fill("字".repeat(1e4)) }, 413],
  ["a body nested without end", "PATCH", "/profile", { displayName: "小榕", more: nested }, 400],
] as const)("%s is refused in words", async (_what, method, path, body, status) => {
  const reply = await user.ask(method, path, body);
  expect(reply.statusCode).toBe(status);
  // One Chinese character is enough to show that the refusal was worded for the app's users.
  expect(reply.json().error.message).toMatch(/[一-龥]/);
});

test.each([
  ["POST", "/tasks", 429], // small ones count too: each makes a draft
  ["PUT", `/files/${user.id}/content`, 400],
] as const)("%s (%#) takes thirty large bodies a minute", async (method, path, answerToSmallOne) => {
  // The size that a request announces is enough: it is counted before anything is read.
  const headers = { ...user.headers, "Content-Length": "4000000" };
  // The headers announce 4,000,000 bytes while the payload is an empty object.
  const announce = () => server.app.inject({ method, url: `/api/v1${path}`, headers, payload: {} });
  const replies = await Promise.all(Array.from({ length: 31 }, announce));
  // Thirty of the 31 pass the limit and one is refused.
  expect(replies.filter(({ statusCode }) => statusCode === 429)).toHaveLength(1);
  // With the allowance spent, a small upload is still let through to be refused for its content,
  // whereas a small draft meets the limit.
  expect((await user.ask(method, path, {})).statusCode).toBe(answerToSmallOne);
});

test.each([42e6, 1e12])("a message of %i bytes counts as five of the thirty", async (size) => {
  // A new user for each size, so that the first case does not use up the allowance of the second.
  const headers = { Authorization: `Bearer ${(await server.newUser()).token}`, "Content-Length": `${size}` };
  const url = `/api/v1/conversations/${user.id}/messages`;
  const announce = () => server.app.inject({ method: "POST", url, headers, payload: {} });
  const replies = await Promise.all(Array.from({ length: 8 }, announce));
  // At five apiece, six messages use up the thirty, and two of the eight are refused. The second
  // size shows that the charge does not grow beyond five.
  expect(replies.filter(({ statusCode }) => statusCode === 429)).toHaveLength(2);
});

test("a phone shell's page may send headers of its own, and no page a visitor's cookies", async () => {
  // Browsers send "null" as the origin of pages that have none of their own, such as local files.
  const { headers } = await server.app.inject({
    method: "OPTIONS",
    url: "/api/v1/profile",
    headers: {
      Origin: "null",
      "Access-Control-Request-Method": "GET",
      "Access-Control-Request-Headers": "x-shell-version",
    },
  });
  expect(headers["access-control-allow-headers"]).toBe("x-shell-version");
  // Without this header a browser keeps replies to requests made with cookies from the page's
  // scripts.
  expect(headers["access-control-allow-credentials"]).toBeUndefined();
});

test("a packed body is not unpacked: a few kilobytes could stand for forty megabytes", async () => {
  const reply = await server.app.inject({
    method: "PATCH",
    url: "/api/v1/profile",
    headers: {
      Authorization: `Bearer ${user.token}`,
      "Content-Type": "application/json",
      "Content-Encoding": "gzip",
    },
    payload: gzipSync(JSON.stringify({ displayName: "小榕" })),
  });
  // Unpacked, the body would be an ordinary change of name, so the refusal is due to its encoding.
  expect(reply.statusCode).toBe(400);
});

/**
 * A joined profession and a keycap. The joiner and variation selectors are invisible elsewhere,
 * but removing them here would break the signs apart.
 */
const emoji = "👩🏽\u200d⚕\ufe0f1\ufe0f\u20e3";

// The last column is the name as stored or the code of the refusal. In the first row the NUL
// cannot be held by a PostgreSQL text, nor the lone surrogate be written in UTF-8.
test.each([
  ["what the database cannot store", " 小\0榕树\ud83d", "小榕树"],
  ["direction marks", "\u202e小\u200f榕\u2066", "小榕"],
  ["joiners between letters", "小\u200d榕\ufe0f\u00ad", "小榕"],
  ["joiners inside emoji", emoji, emoji],
  ["nothing to see", "\u3164\u2800\u200b\u{e0020}", "NICKNAME_INVALID"],
  ["accents on nothing", "\u0301\u0301", "NICKNAME_INVALID"],
  ["the platform's words, parted invisibly", "官\u200b方客\u2060服", "NICKNAME_INVALID"],
  ["the platform's words, parted by blanks", "官 方客\u3000服", "NICKNAME_INVALID"],
  ["the platform's words, parted by punctuation", "官.方、客·服", "NICKNAME_INVALID"],
  ["the platform's words, parted by strokes", "官丶方客丨服", "NICKNAME_INVALID"],
  ["the platform's words, parted by symbols", "客★服~小榕", "NICKNAME_INVALID"],
  ["the platform's own name", "榕帆集运营团队", "NICKNAME_INVALID"],
  ["the platform's name behind that of a newcomer", "榕帆用户中心", "NICKNAME_INVALID"],
  ["a newcomer's name", "榕帆用户_5821", "榕帆用户_5821"],
  ["the voice of a notice", "系统通知", "NICKNAME_INVALID"],
  ["a department of the platform", "平台财务", "NICKNAME_INVALID"],
  ["the platform's words in traditional characters", "管理員小榕", "NICKNAME_INVALID"],
  ["a common wish", "财务自由", "财务自由"],
  ["room for another's user number", "小榕12-34-56", "NICKNAME_INVALID"],
  ["a few digits", "小榕12345", "小榕12345"],
  ["harmless punctuation", "小榕·^_^", "小榕·^_^"],
  ["a radical for a character", "官\u2f45小榕", "NICKNAME_INVALID"],
  ["a number in wide digits", "１３８ ００００", "NICKNAME_INVALID"],
])("a name with %s", async (_what, displayName, outcome) => {
  const { profile, error } = (await user.ask("PATCH", "/profile", { displayName })).json();
  // A success carries a profile and a refusal an error, so one expectation serves both kinds of
  // row.
  expect(profile?.displayName ?? error.code).toBe(outcome);
});

// Words must be found through invisible characters, blanks, line breaks and wide letters. Text of
// invisible characters alone counts as empty.
test.each([
  ["微\u200b信", FORBIDDEN_WORDS_REFUSAL],
  ["加 我", FORBIDDEN_WORDS_REFUSAL],
  ["Ｑ\nｑ", FORBIDDEN_WORDS_REFUSAL],
  ["\u200b\u3164", "请输入评论内容"],
])("the comment %j is refused", async (content, message) => {
  // Nothing here adds a post, so the server has to start with one in its feed.
  const [post] = (await user.ask("GET", "/discover/posts")).json().items;
  const reply = await user.ask("POST", `/discover/posts/${post.id}/comments`, {
    content,
    clientRequestId: "first",
  });
  expect(reply.json().error?.message).toBe(message);
});

test("the addresses of one IPv6 line share their requests", async () => {
  const leftAfter = async (remoteAddress: string) =>
    (await server.app.inject({ url: "/api/v1/system/config", remoteAddress })).headers[
      "x-ratelimit-remaining"
    ];
  // The first two agree in their leading 56 bits, as 2 and ff differ only in the low byte of the
  // fourth group. The third has 102 there, which changes the high byte and makes it another line.
  const addresses = ["2001:db8:1:2::1", "2001:db8:1:ff:a:b:c:d", "2001:db8:1:102::1"];
  const left = [];
  // One after the other, because each expected number depends on the requests before it.
  for (const address of addresses) left.push(Number(await leftAfter(address)));
  expect(left).toEqual([2999, 2998, 2999]);
});

test("whoever is refused for a dead token counts for the rate limit too", async () => {
  const refused = await server.ask("GET", "/auth/me");
  expect(refused.statusCode).toBe(401);
  const left = Number(refused.headers["x-ratelimit-remaining"]);
  // One fewer is left although both requests were refused, so the count does not wait for a valid
  // token.
  expect(Number((await server.ask("GET", "/auth/me")).headers["x-ratelimit-remaining"])).toBe(left - 1);
});
