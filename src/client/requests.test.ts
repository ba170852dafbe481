// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { AuthSession } from "../../contract/account";
import { showToast } from "../shell/toast";
import { systemConfig } from "./account";
import { api, send } from "./api";
import { draftPictures, formDrafts } from "./form-drafts";
import { keyedWrite, settleDoubts } from "./keyed-writes";
import { trustedApiBase, unreachableText } from "./server-address";
import { saveSession, session } from "./session";
import { readAnew } from "./synchronise";

// Both modules become recording stubs. Vitest moves these calls above the imports, so the code
// under test gets the stubs too.
vi.mock("../shell/toast");
vi.mock("./synchronise");

const fetch = vi.spyOn(globalThis, "fetch");
/**
 * Used inside `mockImplementation`, so that each request gets a response of its own whose body is
 * still unread.
 */
const reply = (body: object, status = 200) => Response.json(body, { status });
beforeEach(() => void fetch.mockReset());

/** A gateway, or a hotel's sign-in, answers in the server's place and says that all is well. */
const foreign = {
  page: () =>
    new Response("<h1>系统维护中</h1>", { headers: { "Content-Type": "text/html; charset=utf-8" } }),
  empty: () => new Response(null, { status: 200 }),
};

test.each(["page", "empty"] as const)("a good status with a foreign %s is no reply", async (what) => {
  fetch.mockImplementation(async () => foreign[what]());
  const unanswered = { code: "NETWORK_ERROR" };
  await expect(api("GET /profile")).rejects.toMatchObject(unanswered);
  await expect(api("POST /auth/logout")).rejects.toMatchObject(unanswered);
  // A text given to `Response` is labelled as plain text, not HTML, and `send` hands it on as it
  // came.
  fetch.mockImplementation(async () => new Response("订单号,金额"));
  expect(await send("/a-host-s-own-table")).toBe("订单号,金额");
});

test("a reply 204 is an empty text to a host, and none to the app", async () => {
  // Unlike the empty 200 above, a 204 declares that there is no content. `send` accepts that only
  // when the caller says so by `takesNoContent`.
  fetch.mockImplementation(async () => new Response(null, { status: 204 }));
  expect(await send("/a-host-s-own", { method: "PUT" }, { takesNoContent: true })).toBe("");
  await expect(api("GET /profile")).rejects.toMatchObject({ code: "NETWORK_ERROR" });
});

/**
 * The id is the same for every token, so sessions made here belong to one person; `somebodyElse`
 * differs in the id as well.
 */
const signedInWith = (token: string) => ({ token, user: { id: "ann" } }) as AuthSession;

// In these rows a page on this device may name another server on this device, and a page elsewhere
// only a path of its own origin. Otherwise the page's own `/api/v1` is used, or port 3100 of this
// device for a page from a file. `localhost.thief.example` shows that the beginning of a host name
// is not enough. A closing slash and a query are cut off.
test.each([
  ["https://shop.example/", "", "https://shop.example/api/v1"],
  ["http://127.0.0.1:3101/", "http://localhost:3100/api/v1/?x=1", "http://localhost:3100/api/v1"],
  ["file:///sdcard/index.html", "http://127.0.0.1:4000/api/v1", "http://127.0.0.1:4000/api/v1"],
  ["https://shop.example/", "http://localhost:3100/api/v1", "https://shop.example/api/v1"],
  ["https://shop.example/", "/branch/api/v1", "https://shop.example/branch/api/v1"],
  ["https://shop.example/", "https://thief.example/api/v1", "https://shop.example/api/v1"],
  ["https://shop.example/", "http://localhost.thief.example/api/v1", "https://shop.example/api/v1"],
  ["https://shop.example/", "http://localhost:3100/api/v2", "https://shop.example/api/v1"],
  ["https://shop.example/", "ftp://localhost/api/v1", "https://shop.example/api/v1"],
  ["file:///sdcard/index.html", "file:///sdcard/api/v1", "http://127.0.0.1:3100/api/v1"],
])("the page %s that names the server %j talks to %s", (page, named, base) => {
  expect(trustedApiBase(`${page}?api=${encodeURIComponent(named)}`)).toBe(base);
});

test("a page in a phone's own files talks to the server that it was built for", () => {
  const base = "https://shop.example/api/v1";
  expect(trustedApiBase("file:///sdcard/index.html", `${base}/`)).toBe(base);
});

test("a write that the platform has switched off is refused before it is sent", async () => {
  // Every address gets this answer, so the list of addresses below is what proves that the write
  // itself never went out.
  fetch.mockImplementation(async () => reply({ settings: { taskPublishingEnabled: false } }));
  await expect(send("/tasks", { method: "POST", body: {} })).rejects.toMatchObject({
    status: 503,
    code: "TASK_PUBLISHING_DISABLED",
    message: "任务发布功能当前已暂停",
  });
  expect(fetch.mock.calls.map(([address]) => address)).toEqual([expect.stringMatching(/\/system\/config$/)]);
  // A read is not held up by the switches: it adds exactly one request, and none for the
  // configuration.
  await send("/tasks");
  expect(fetch).toHaveBeenCalledTimes(2);
});

test("what the app has read last decides about a write while the switches cannot be read", async () => {
  saveSession(signedInWith("mine"));
  fetch.mockImplementation(async () => reply({ settings: { supportEnabled: false } }));
  await systemConfig.read();
  // The switches are read without the token, although somebody is signed in.
  expect(fetch.mock.calls[0]?.[1]?.headers).toEqual({ Accept: "application/json" });
  // From here on the configuration cannot be read either, so the refusal can only come from the
  // value that was read before.
  fetch.mockRejectedValue(new TypeError("offline"));
  const ticket = send("/support/tickets", { method: "POST", body: {} });
  await expect(ticket).rejects.toMatchObject({ code: "SUPPORT_DISABLED" });
});

test("who resets his password at the gate of one tab signs nobody else out", () => {
  saveSession(null);
  const another = JSON.stringify(signedInWith("hers"));
  // Written past `saveSession`, so this page holds no session of its own when it signs out again.
  localStorage.setItem("korvel-real-auth-v1", another);
  saveSession(null);
  expect(localStorage.getItem("korvel-real-auth-v1")).toBe(another);
  localStorage.clear();
});

test("a read is on its way before the script that asked goes on", () => {
  fetch.mockImplementation(async () => reply({}));
  void send("/tasks");
  // There is no `await` before this check: `fetch` must have been called by the time `send`
  // returns its promise.
  expect(fetch).toHaveBeenCalledTimes(1);
});

const stored = () => JSON.parse(localStorage.getItem("korvel-real-auth-v1") ?? "null")?.token;
/**
 * Changes the storage as another tab would, without going through this page's `saveSession`.
 */
const storeFromOtherPage = (signedIn: AuthSession) =>
  localStorage.setItem("korvel-real-auth-v1", JSON.stringify(signedIn));
const somebodyElse = { token: "new", user: { id: "somebody else" } } as AuthSession;

// The pair holds the token that this page uses afterwards and the one left in the storage. A newer
// token of the same person is taken over; somebody else's session stays stored but is not used
// here.
test.each([
  ["nothing else is known", () => {}, [undefined, undefined]],
  ["this page has a newer one", () => saveSession(signedInWith("new")), ["new", "new"]],
  ["another page has stored a newer one", () => storeFromOtherPage(signedInWith("new")), ["new", "new"]],
  ["another page has signed somebody else in", () => storeFromOtherPage(somebodyElse), [undefined, "new"]],
])("a token is refused while %s", async (_case, meanwhile, [inUse, kept]) => {
  saveSession(signedInWith("old"));
  fetch.mockImplementation(async (_address, request) => {
    if (new Headers(request?.headers).get("Authorization") === "Bearer new") return reply({});
    // Runs while the request with the old token is still under way, so the newer session is there
    // before the refusal arrives.
    meanwhile();
    return reply({ error: { code: "UNAUTHORIZED", message: "登录已失效，请重新登录" } }, 401);
  });
  const isAnswered = await send("/profile").then(Boolean, () => false);
  // The request succeeds exactly where a token is left in use, because it is then sent again with
  // "new". It must not be repeated in the name of somebody else.
  expect([session()?.token, stored(), isAnswered]).toEqual([inUse, kept, inUse !== undefined]);
});

// Ownership goes by the user, not by the token: her own newer session is removed too, somebody
// else's is kept.
test.each([
  ["her own", signedInWith("new"), undefined],
  ["somebody else's", somebodyElse, "new"],
])("signing out in one tab, while another has stored %s session, ends only hers", (_whose, other, kept) => {
  saveSession(signedInWith("old"));
  storeFromOtherPage(other);
  saveSession(null);
  expect([session(), stored()]).toEqual([null, kept]);
});

test("a server that is not on this device is not said to lack its port", () => {
  expect(unreachableText("http://127.0.0.1:3100/api/v1")).toContain("3100");
  expect(unreachableText("https://shop.example/api/v1")).toBe("无法连接服务器，请检查网络后重试");
});

describe("a keyed write", () => {
  /** What the server has carried out, by key; and what the line does to each request, in turn */
  let made: Map<string, { number: number; wish: unknown }>;
  // "cut" stops a write before the server carries it out, and "refused" is turned down there. With
  // "lost", "502", "page", "empty" and "stalled" the write is made, but its reply does not arrive.
  // Each request takes one entry, questions about a key included; undefined, or an empty line,
  // means no fault.
  let faults: ("lost" | "502" | "page" | "empty" | "cut" | "stalled" | "refused" | undefined)[];
  /** Such a server has no answer to `GET /writes/:key`, and gives a known key the outcome of the first, whatever it asks for. */
  let isPlain: boolean;
  // Only requests with a body are recorded, so its length counts how often writes were sent, not
  // how often they were asked about.
  let sent: { idempotencyKey: string; expectedRevision: number; wish?: unknown }[];
  const tidyUp = vi.fn();
  const confirm = vi.fn();
  // Enough for one press to end without an answer. Tests put entries after these six to decide
  // what the next press meets.
  const allLost = Array(6).fill("lost");
  const KEPT = "kvl.pending-critical-writes.v1";

  beforeEach(() => {
    [made, faults, sent, isPlain] = [new Map(), [], [], false];
    vi.clearAllMocks();
    // `clearAllMocks` forgets the calls but not the answers that a test has queued and left
    // unused.
    confirm.mockReset();
    vi.useFakeTimers();
    vi.stubGlobal("confirm", confirm);
    // What is kept about a write belongs to its user. A new id for each test keeps the doubts of
    // earlier ones out.
    saveSession({ token: "token", user: { id: crypto.randomUUID() } } as AuthSession);
    fetch.mockImplementation(async (address, request) => {
      const fault = faults.shift();
      const body = request?.body && JSON.parse(String(request.body));
      if (body) sent.push(body);
      if (fault === "refused") return reply({ error: { code: "TASK_FULL", message: "任务名额已满" } }, 409);
      // A question has no body; its key is the last part of the address.
      const key = body?.idempotencyKey ?? String(address).split("/").pop();
      // A key is carried out once, and the number counts different keys. A reply with number 2
      // therefore proves that a second write was made.
      if (body && fault !== "cut" && !made.has(key))
        made.set(key, { number: made.size + 1, wish: body.wish });
      if (fault === "stalled") return new Promise(() => {});
      if (fault === "502") return new Response("Bad Gateway", { status: 502 });
      if (fault === "page" || fault === "empty") return foreign[fault]();
      // Reached by "lost" and "cut" alone: the status is 200, but reading the body fails. The app
      // cannot tell the two apart, though only "lost" was carried out.
      if (fault)
        return new Response(new ReadableStream({ start: (stream) => stream.error(new Error("lost")) }));
      const { wish, ...first } = made.get(key) ?? {};
      // The plain server returns the first outcome without comparing the wish, so another amount
      // under a known key would seem to succeed.
      if (isPlain) return body ? reply(first) : reply({ error: { code: "NOT_FOUND" } }, 404);
      // Guards the key against a second meaning: sending another amount under it fails here
      // instead of passing unnoticed.
      if (body && body.wish !== wish) return reply({ error: { code: "IDEMPOTENCY_KEY_REUSED" } }, 409);
      return reply(body ? first : { carriedOut: made.has(key), reply: first });
    });
  });
  afterEach(() => void vi.useRealTimers());

  /** Gives the reply or the failure's text, before any later question is due. */
  async function press(version = 1, scope = ["task"], write = keyedWrite) {
    // The failure is turned into its text before the clock moves, as a promise that fails while
    // time is advanced would otherwise count as unhandled.
    const outcome = write(
      { prefix: "acquire-task", scope, version, name: "报名", tidyUp },
      (idempotencyKey, expectedRevision) =>
        api("POST /applications/:id/cancel", { id: "task", body: { idempotencyKey, expectedRevision } }),
    ).catch((error) => error.message);
    await vi.advanceTimersByTimeAsync(4000);
    return outcome;
  }

  test.each<[typeof faults]>([
    [["lost"]],
    [["502", "lost", "502"]],
    [["lost", "stalled"]],
    [["page", "empty", "page"]],
  ])("gets its stored reply after %j, is not sent again, and is a new write next time", async (line) => {
    faults = line;
    // One body was sent, so the reply must have come from a question about the key. The same press
    // afterwards gets number 2, because a settled key is not used again.
    expect([await press(), sent.length]).toEqual([{ number: 1 }, 1]);
    expect(await press()).toEqual({ number: 2 });
    expect([showToast, confirm].map((told) => vi.mocked(told).mock.calls)).toEqual([[], []]);
  });

  test("that has not arrived fails, and keeps its key and version until the server has decided", async () => {
    faults = ["cut"];
    // Two taps are one write.
    expect(await Promise.all([press(1), press(1)])).toEqual(
      Array(2).fill(expect.stringContaining("无法连接")),
    );
    // The second press asks for version 2, yet goes out with the key and version of the first,
    // whose fate was open. Once that is refused, the third gets a new key and version 2.
    faults = ["refused"];
    expect(await press(2)).toBe("任务名额已满");
    await press(2);
    const [first, second, third] = sent;
    expect([sent.length, second, third?.expectedRevision]).toEqual([3, first, 2]);
    expect(third?.idempotencyKey).not.toBe(first?.idempotencyKey);
  });

  test("whose success is learned later is told once, to its owner, and repeated only knowingly", async () => {
    faults = [...allLost];
    expect(await press()).toContain("无法连接");
    const owner = session();
    // The doubt belongs to the user who pressed. While another is signed in, nothing may be told.
    saveSession(somebodyElse);
    await settleDoubts();
    expect(showToast).not.toHaveBeenCalled();
    saveSession(owner as AuthSession);
    await vi.advanceTimersByTimeAsync(60_000);
    // A minute has passed and it is asked once more, yet the toast, the new reading and the
    // tidying up have each happened only once.
    await settleDoubts();
    expect(showToast).toHaveBeenCalledExactlyOnceWith("刚才的报名已成功，无需重复操作", expect.anything());
    expect([readAnew, tidyUp].map((run) => vi.mocked(run).mock.calls.length)).toEqual([1, 1]);

    // After the good news the same press may be a mistake, so it needs a yes: the first answer
    // stops it, the second makes number 2.
    confirm.mockReturnValueOnce(false).mockReturnValueOnce(true);
    expect([await press(), await press()]).toEqual(["已取消，没有重复操作", { number: 2 }]);
  });

  /** The amount is asked for, and what the user reads. */
  async function withdraw(yuan: number, key?: string) {
    const name = `提现（¥${yuan}）`;
    // The amount is part of the scope, so 10 and 20 are different writes under one prefix. `wish`
    // lets the server see which amount a key was used for.
    const outcome = keyedWrite({ prefix: "withdraw", key, scope: ["income", yuan], name }, (idempotencyKey) =>
      api("POST /applications/:id/cancel", {
        id: "task",
        body: { idempotencyKey, expectedRevision: 1, wish: yuan } as never,
      }),
    ).catch((error) => error.message);
    await vi.advanceTimersByTimeAsync(4000);
    return outcome;
  }

  const isMade = "刚才的提现（¥10）已成功，请核对后再操作";
  // Each row lists what three presses for 20 are told after one for 10 without an answer, and the
  // amounts made in the end. If 10 was made, the first press only reports it, the second is
  // declined and the third confirmed. If it never arrived, nothing stands in the way and all three
  // go through.
  test.each<[string, typeof faults, unknown[], number[]]>([
    ["was made", [...allLost], [isMade, "已取消，没有重复操作", { number: 2 }], [10, 20]],
    [
      "never arrived",
      ["cut", ...allLost.slice(1)],
      [{ number: 1 }, { number: 2 }, { number: 3 }],
      [20, 20, 20],
    ],
    [
      "was made, and the next answer is lost too",
      [...allLost, undefined, "lost"],
      [isMade, "已取消，没有重复操作", { number: 2 }],
      [10, 20],
    ],
    [
      "was made, which cannot be learned at once",
      [...allLost, "lost"],
      [expect.stringContaining("无法连接"), "已取消，没有重复操作", { number: 2 }],
      [10, 20],
    ],
  ])(
    "that asks for another amount after one that %s is made on top only knowingly",
    async (_, line, told, amounts) => {
      faults = line;
      confirm.mockReturnValueOnce(false).mockReturnValueOnce(true);
      expect(await withdraw(10)).toContain("无法连接");
      expect([await withdraw(20), await withdraw(20), await withdraw(20)]).toEqual(told);
      expect([...made.values()].map(({ wish }) => wish)).toEqual(amounts);
    },
  );

  test("that was made, and is pressed again with other words, leaves the form its pictures", async () => {
    formDrafts.start?.();
    document.body.innerHTML = '<form data-draft="ticket"><input name="message"></form>';
    const pictures = draftPictures("ticket");
    pictures.keep([new Blob(["picture"])]);
    faults = [...allLost];
    const sendWords = (message: string) => {
      const field = document.querySelector("input") as HTMLInputElement;
      field.value = message;
      // Setting `value` from a script fires no event, so the one that typing would cause is sent
      // by hand.
      field.dispatchEvent(new Event("input", { bubbles: true }));
      return press(1, ["ticket", message], (write, sending) =>
        keyedWrite({ ...write, draft: "ticket" }, sending),
      );
    };
    // The words are part of the scope, so the second press is another write. It only learns that
    // the first was made, and its own words have not gone out; the pictures must therefore still
    // be there.
    expect([await sendWords("一"), await sendWords("二")]).toEqual([
      expect.stringContaining("无法连接"),
      "刚才的报名已成功，请核对后再操作",
    ]);
    const show = vi.fn();
    await pictures.follow(show);
    expect(show).toHaveBeenCalledOnce();
  });

  // Word of the first success appears just before the press. Pressed at the same moment, it cannot
  // have been read, and the user is told again; a second later the write goes out. A host's own
  // key is not held up.
  test.each<[string, number, string | undefined, unknown]>([
    ["at once", 0, undefined, isMade],
    ["a second later", 1000, undefined, { number: 2 }],
    ["at once by a host", 0, "host", { number: 2 }],
  ])(
    "in another amount, after word that the first was made, counts as read when pressed %s",
    async (_, ms, key, told) => {
      faults = [...allLost];
      await withdraw(10);
      await settleDoubts();
      await vi.advanceTimersByTimeAsync(ms);
      expect(await withdraw(20, key)).toEqual(told);
      confirm.mockReturnValue(true);
      expect(await withdraw(20, key)).toMatchObject({ number: expect.any(Number) });
    },
  );

  test("whose key has stood for two amounts names both before either is repeated", async () => {
    // The first six entries belong to 20, which never arrives. The next lets the server say so,
    // and 10 then goes out under the same key and is made, with its replies lost.
    faults = ["cut", ...allLost.slice(1), undefined, ...allLost];
    for (const yuan of [20, 10]) expect(await withdraw(yuan)).toContain("无法连接");
    await settleDoubts();
    await withdraw(10);
    // The server says that the key was carried out, not for which amount, so naming one alone
    // could be wrong.
    const both = "刚才的提现（¥20）或提现（¥10）已成功";
    expect([vi.mocked(showToast), confirm].map((told) => told.mock.lastCall?.[0])).toEqual([
      `${both}，请核对后再操作`,
      `${both}。确定要再操作一次吗？`,
    ]);
  });

  test("goes to a server that cannot be asked about it again as it was, and another only knowingly with its own key", async () => {
    isPlain = true;
    faults = [...allLost];
    expect(await withdraw(10)).toContain("无法连接");
    confirm.mockReturnValueOnce(false).mockReturnValueOnce(true);
    expect(await withdraw(20)).toBe("已取消，没有重复操作");
    expect(confirm.mock.lastCall).toEqual([expect.stringContaining("提现（¥10）没有收到结果，可能已经成功")]);
    // The question takes the first entry and gets a 404; the refusal then meets the write for 20.
    // The yes given before still holds for the next press, which is why `confirm` is called only
    // twice.
    faults = [undefined, "refused"];
    expect(await withdraw(20)).toBe("任务名额已满");
    expect(await withdraw(20)).toEqual({ number: 2 });
    // 10 is sent again under its old key and gets back number 1, so nothing is paid twice. That
    // settles it, and the next 10 is a new write with number 3.
    expect([await withdraw(10), await withdraw(10)]).toEqual([{ number: 1 }, { number: 3 }]);
    expect([...made.values()].map(({ wish }) => wish)).toEqual([10, 20, 10]);
    expect(confirm).toHaveBeenCalledTimes(2);

    faults = [...allLost];
    await withdraw(30);
    // An hour later even the same amount is no longer repeated under its key unasked. `confirm`
    // has no answer set here, which counts as a no.
    await vi.advanceTimersByTimeAsync(3_600_000);
    expect(await withdraw(30)).toContain("取消");
  });

  test("that goes out again is asked about again, though another was once wanted all the same", async () => {
    isPlain = true;
    confirm.mockReturnValueOnce(true);
    // 10 is made without an answer, 20 is confirmed but refused, and 10 goes out again, once more
    // without an answer. The earlier yes does not cover this new doubt, so the last press for 20
    // must ask again.
    faults = [...allLost, undefined, "refused", ...allLost];
    for (const yuan of [10, 20, 10]) await withdraw(yuan);
    expect(await withdraw(20)).toBe("已取消，没有重复操作");
  });

  test.each([
    [401, "UNAUTHORIZED"],
    [429, "TOO_MANY_REQUESTS"],
    [503, "WITHDRAWALS_DISABLED"],
  ])(
    "that was turned away with %i is not said to be in doubt, unless it was before",
    async (status, code) => {
      isPlain = true;
      const user = session() as AuthSession;
      // Replaces the server for a single request, before `faults` is looked at or anything is
      // made.
      const turnAway = () => fetch.mockImplementationOnce(async () => reply({ error: { code } }, status));
      turnAway();
      await withdraw(10);
      // A 401 ends the session, so the same user is signed in again for the next press.
      saveSession(user);
      expect(await withdraw(20)).toEqual({ number: 1 });
      expect(confirm).not.toHaveBeenCalled();

      faults = [...allLost];
      await withdraw(10);
      // Being turned away proves only that this sending was not carried out. The one before it may
      // have been, so the doubt stays and 20 needs a yes.
      turnAway();
      await withdraw(10);
      saveSession(user);
      await withdraw(20);
      expect(confirm).toHaveBeenCalledOnce();
    },
  );

  test.each<{ other: string; key?: string; line: typeof faults; plain: boolean }>([
    { other: "another that is in doubt too", line: [undefined, ...allLost], plain: true },
    { other: "a host's", key: "host", line: [], plain: false },
  ])("that never arrived keeps its key beside $other", async ({ key, line, plain }) => {
    isPlain = plain;
    confirm.mockReturnValue(true);
    faults = ["cut"];
    await withdraw(10);
    faults = line;
    await withdraw(20, key);
    await withdraw(10);
    // The third body equals the first, key included: the write in between has neither taken over
    // the key of 10 nor pushed it out.
    expect([sent.length, sent[2]]).toEqual([3, sent[0]]);
  });

  test.each<[string, typeof faults, string]>([
    ["", [], isMade],
    [", also when that is learned only after the next press", ["lost"], "无法连接"],
  ])(
    "that was made under a host's key is not made on top unasked, in another amount either%s",
    async (_, line, told) => {
      // In the second row the question is lost as well, so the press for 20 fails without learning
      // anything. The one after it learns that 10 was made and still may not go ahead without a
      // yes.
      faults = [...allLost, ...line];
      expect(await withdraw(10, "host")).toContain("无法连接");
      expect(await withdraw(20)).toContain(told);
      expect(await withdraw(20)).toBe("已取消，没有重复操作");
      expect(made.size).toBe(1);
    },
  );

  // A key of its own does not show that a host knows of the earlier write. Even the same amount
  // under "second" is therefore held up, whether the first key was the user's or the host's.
  test.each([
    { first: undefined, yuan: 20 },
    { first: "first", yuan: 20 },
    { first: "first", yuan: 10 },
  ])(
    "of a host ($yuan) is not made on top of one that was made under the key $first",
    async ({ first, yuan }) => {
      faults = [...allLost];
      expect(await withdraw(10, first)).toContain("无法连接");
      expect(await withdraw(yuan, "second")).toBe(isMade);
      expect(await withdraw(yuan, "second")).toBe("已取消，没有重复操作");
      expect(made.size).toBe(1);
    },
  );

  test.each<[string, [number, string?]]>([
    ["the same of the user", [20]],
    ["that first one under its own key", [10, "first"]],
  ])(
    "of a host that was made after one that never arrived is not followed unasked by %s",
    async (_, next) => {
      // The first write is cut off. The next entry lets the server say so, and 20 is then made
      // under "second" with its replies lost. Whatever follows must find that one, although an
      // older write came to nothing.
      faults = ["cut", ...allLost.slice(1), undefined, ...allLost];
      await withdraw(10, next[1]);
      await withdraw(20, "second");
      await withdraw(...next);
      expect([...made.values()].map(({ wish }) => wish)).toEqual([20]);
    },
  );

  test("that never arrived under a host's key leaves that key to the host", async () => {
    faults = ["cut"];
    expect(await withdraw(10, "host")).toContain("无法连接");
    // The user's 20 must not borrow "host". The server would then know that key for 20, and would
    // refuse the host's own 10.
    expect([await withdraw(20), await withdraw(10, "host")]).toEqual([{ number: 1 }, { number: 2 }]);
    expect(made.get("host")).toMatchObject({ wish: 10 });
  });

  /** From the wallet, or by a payment that is only opened */
  async function buy(method: string) {
    const name = method === "wallet" ? "购买月度会员" : null;
    // The method is in the scope, so each way of paying is a write of its own, while the common
    // `aim` marks them as buying the same thing. The null name belongs to a payment that is only
    // opened, whose success is not a purchase.
    const write = { prefix: "product", scope: ["purchase", method], aim: "monthly", name, tidyUp };
    const outcome = keyedWrite(write, (idempotencyKey) =>
      api("POST /applications/:id/cancel", {
        id: "task",
        body: { idempotencyKey, expectedRevision: 1, wish: method } as never,
      }),
    ).catch((error) => error.message);
    await vi.advanceTimersByTimeAsync(4000);
    return outcome;
  }

  test("that never arrived is not told as bought because a payment was opened after it", async () => {
    faults = ["cut", ...allLost.slice(1), ...allLost];
    for (const method of ["wallet", "alipay"]) expect(await buy(method)).toContain("无法连接");
    // The wallet's write was cut off, so a word of success here could only come from the payment
    // that was opened.
    expect(await buy("wallet")).not.toContain("已成功");
    expect(await buy("wallet")).toEqual({ number: 2 });
    expect(confirm).not.toHaveBeenCalled();
  });

  test("that buys the same in another way closes what still offers it, and is asked about too", async () => {
    faults = [...allLost, undefined, ...allLost];
    await buy("wallet");
    // The question about the wallet is answered this time: the membership is bought, and the
    // screen that still offers it is tidied up through the second press.
    expect(await buy("alipay")).toContain("已成功");
    expect(tidyUp).toHaveBeenCalledOnce();
    confirm.mockReturnValue(false);
    // The line is down again, but what was learned is remembered: neither way of paying goes ahead
    // without a yes.
    expect([await buy("alipay"), await buy("wechat")]).toEqual(Array(2).fill("已取消，没有重复操作"));
    expect(made.size).toBe(1);
  });

  test("that only opens a payment is held up once by another in doubt, and asks nothing behind its window", async () => {
    isPlain = true;
    faults = [...allLost];
    await buy("wallet");
    // The first press is answered with the warning instead of a question, and pressing again
    // counts as the decision.
    expect(await buy("alipay")).toBe("刚才的购买月度会员没有收到结果，可能已经成功，请核对后再操作");
    expect(await buy("alipay")).toEqual({ number: 2 });
    expect(confirm).not.toHaveBeenCalled();
  });

  test.each([
    ["pressed in another tab", () => sessionStorage.clear()],
    [
      "pressed after an update of the app, which kept it for each tab",
      () => {
        // Moves the kept entry to where the earlier app had it, so that the write can be
        // recognised only if that place is read too.
        sessionStorage.setItem(KEPT, localStorage.getItem(KEPT) ?? "");
        localStorage.removeItem(KEPT);
      },
    ],
  ])("that is in doubt is the same write when %s", async (_case, meanwhile) => {
    faults = [...allLost];
    await press();
    meanwhile();
    // Importing again gives a second copy of the module with an empty memory, as in another tab.
    // The two share nothing of the write but the browser's storage.
    vi.resetModules();
    const otherPage = await import("./keyed-writes");
    const outcome = press(1, ["task"], otherPage.keyedWrite);
    expect([await outcome, made.size]).toEqual([{ number: 1 }, 1]);
  });

  test("whose success another tab has told is tidied up here too", async () => {
    faults = [...allLost];
    await press();
    vi.resetModules();
    const otherPage = await import("./keyed-writes");
    await otherPage.settleDoubts();
    // `tidyUp` is a function in this page's memory, which the other copy cannot call. This page
    // has to find out for itself that the doubt is settled.
    expect(tidyUp).not.toHaveBeenCalled();
    // A screen that is tidied up may ask again itself.
    tidyUp.mockImplementationOnce(() => void settleDoubts());
    await settleDoubts();
    expect(tidyUp).toHaveBeenCalledOnce();
  });

  test("that waits for another is not sent for whoever has signed in meanwhile", async () => {
    faults = [...allLost];
    // Both are pressed before any time passes, so the second is still waiting for the first when
    // the user changes. Sent later, it would go out in the name of somebody else.
    const pressed = [withdraw(10), withdraw(20)];
    saveSession(somebodyElse);
    await vi.advanceTimersByTimeAsync(20_000);
    await Promise.all(pressed);
    expect(sent.length).toBe(1);
  });

  test("that waits for its answer leaves nothing readable of what it is about", async () => {
    faults = [...allLost];
    await press(1, ["李雷", "11010119900307888X"]);
    const stored = JSON.stringify({ ...localStorage, ...sessionStorage });
    // The key must be stored, since the server is asked by it later. The scope has to be
    // recognised again, but not in a form that can be read.
    expect(stored).toContain(sent[0]?.idempotencyKey);
    expect(stored).not.toMatch(/李雷|11010119900307888X/);
  });
});
