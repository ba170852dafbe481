// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { beforeEach, expect, test, vi } from "vitest";
import type { AuthSession } from "../../contract/account";
import { api } from "../client/api";
import { keyedWrite } from "../client/keyed-writes";
import { saveSession, session } from "../client/session";
import { html } from "../common/markup";
import { closeDialog, openDialog, shownDialog, startDialogs } from "../shell/dialog";
import { markPlace } from "../shell/place";
import { startPasswordQuestion } from "./password-question";

const fetch = vi.spyOn(globalThis, "fetch");

/**
 * The key of each write that reached the fake server, refused ones included; password checks
 * return before they are recorded.
 */
const keys: string[] = [];

beforeEach(() => {
  keys.length = 0;
  saveSession(null);
  // `startPasswordQuestion` moves its dialog into `previewStage`, so both must be in the page
  // before it runs.
  document.body.innerHTML = `<main id="previewStage">${readFileSync("src/shell/dialogs.html", "utf8")}</main>`;
  startDialogs();
  startPasswordQuestion();
  saveSession({ token: "old", user: { id: "ann" } } as AuthSession);
  fetch.mockImplementation(async (address, request) => {
    const { password, idempotencyKey } = JSON.parse(String(request?.body));
    const refuse = (code: string, status: number, details?: object) =>
      Response.json({ error: { code, message: code, details } }, { status });
    if (String(address).endsWith("/prove")) {
      return password === "right"
        ? Response.json({ passwordProof: "typed" })
        : refuse("PASSWORD_INCORRECT", 400);
    }
    keys.push(idempotencyKey);
    const isProved = new Headers(request?.headers).get("X-Password-Proof") === "typed";
    // Numbered by arrival, so two waiting writes give 1.00 and 2.00, and the question can be
    // checked for both.
    const operation = `支付 ${keys.length}.00 元`;
    return isProved ? Response.json({}) : refuse("SIGN_IN_AGAIN", 403, { operation });
  });
});

/**
 * Turns a failure into its message, so the promise can be awaited late without an unhandled
 * rejection.
 */
const end = (id: string) =>
  keyedWrite({ prefix: "end", scope: [id] }, (idempotencyKey) =>
    api("POST /publisher/tasks/:id/end", { id, body: { idempotencyKey, expectedVersion: 1 } }),
  ).then(
    () => "done",
    (error) => error.message,
  );

const question = () => vi.waitUntil(() => shownDialog("passwordDialog"));

async function answer(password: string) {
  const dialog = await question();
  (document.querySelector("#passwordDialog input") as HTMLInputElement).value = password;
  // Called directly and not through a submit, so that a refused password reaches the test as a
  // rejection.
  return dialog.confirm?.(dialog);
}

test("one question serves several writes; they go out again, and the user is where he was", async () => {
  openDialog({ title: "价格", draw: () => html`<input id="price">` });
  // The element itself is kept, because a redrawn dialog could show the same price in a new input
  // and lose the user's place.
  const price = document.querySelector("#price") as HTMLInputElement;
  price.value = "2.50";
  const isStillHere = markPlace();
  const writes = Promise.all([end("a"), end("b")]);
  // Both writes must have been sent before the answer, or the second could go out with the proof
  // and never join the question.
  await vi.waitUntil(() => keys.length === 2);
  await vi.waitUntil(() =>
    /支付 1.00 元.*支付 2.00 元/s.test(document.querySelector("#passwordDialog")?.textContent ?? ""),
  );
  // A refusal settles nothing: the question stays open, both writes go on waiting, and the next
  // answer serves them.
  await expect(answer("wrong")).rejects.toThrow("PASSWORD_INCORRECT");
  await answer("right");
  expect(await writes).toEqual(["done", "done"]);
  // Four keys have come in, and the last two must repeat the first two, so that the server can
  // tell a retry from a new write. Sorting allows for either order.
  expect(keys.slice(2).sort()).toEqual(keys.slice(0, 2).sort());
  expect([shownDialog("passwordDialog"), price.isConnected, price.value, isStillHere()]).toEqual([
    undefined,
    true,
    "2.50",
    true,
  ]);
  // A copy of the stored session does not hold what the password gave.
  saveSession({ ...session(), passwordProof: "typed" } as AuthSession);
  expect(JSON.stringify(localStorage)).not.toContain("typed");
});

test("without an answer nothing goes out, and the next press asks again", async () => {
  for (const _press of [1, 2]) {
    const write = end("a");
    await question();
    // Closing runs the dialog's `left`, which resolves the question with false.
    closeDialog("passwordDialog");
    expect(await write).toBe("已取消，操作未提交");
  }
  // One refused attempt for each press; a write sent again after the cancel would make it more.
  expect(keys).toHaveLength(2);
});

test("whoever has signed in meanwhile is not asked to confirm what another wanted", async () => {
  const write = end("a");
  // The user changes in the same turn as the write begins, before its refusal can be handled. So
  // the write is sent once, and no question opens for the new user.
  saveSession({ token: "new", user: { id: "bob" } } as AuthSession);
  expect([await write, shownDialog("passwordDialog"), keys.length]).toEqual([
    "已取消，操作未提交",
    undefined,
    1,
  ]);
});
