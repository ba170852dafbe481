// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

/** A browser's database with one store, which can be silent, or closed behind the page's back */
const kept = new Map<string, unknown>();
/**
 * Each pending request hangs on this promise. Not reset before a test, so whoever replaces it has
 * to resolve it before ending, or the next test's database would stay silent.
 */
let silence = Promise.resolve();
let closed = 0;
/** As in an iPhone's private window */
let takesBlobs = true;

/**
 * The result is worked out before the call, so a put or delete has already changed `kept` while
 * its request is still pending. What is late is only `onsuccess`, which has to fire after
 * `outcome` has attached it: called at once, it would find no handler and the promise would never
 * settle.
 */
const answer = <Result>(result: Result) => {
  const request = { result } as { result: Result; onsuccess?: () => void };
  void silence.then(() => request.onsuccess?.());
  return request;
};
const store = {
  put(draft: unknown, key: string) {
    // Looks at a draft's own values and one level into arrays: both `{ content: blob }` and `{
    // pictures: [blob] }` are refused, while bytes wrapped by `inBytes` pass.
    if (
      !takesBlobs &&
      Object.values(Object(draft))
        .flat()
        .some((part) => part instanceof Blob)
    )
      throw new DOMException("BlobURLs are not yet supported", "DataCloneError");
    // The result is the map itself, which is truthy: `keepDraft` takes a falsy one for a failed
    // write and would go on to store bytes.
    return answer(kept.set(key, draft));
  },
  // Ignores the range, so a test sees every key in `kept`, in key order, whatever prefix it asks
  // for.
  getAll: () => answer([...kept].sort().map(([, draft]) => draft)),
  delete: (key: string) => answer(kept.delete(key)),
};
const open = vi.fn(() =>
  answer({
    transaction() {
      // Counts down the transactions that still fail: with 1, the first throws and the retry on a
      // reopened database goes through.
      if (closed-- > 0) throw new DOMException("closed", "InvalidStateError");
      return { objectStore: () => store };
    },
  }),
);

beforeEach(() => {
  // `drafts.ts` holds its open database and its `newest` keys in module variables. Each test
  // therefore imports anew, after its own setup.
  vi.resetModules();
  vi.useFakeTimers();
  vi.stubGlobal("indexedDB", { open });
  vi.stubGlobal("IDBKeyRange", { bound: () => null });
  kept.clear();
  closed = 0;
  takesBlobs = true;
});
afterEach(() => void vi.useRealTimers());

test("a database that is silent holds nothing up for long, and what it gives late is there", async () => {
  let answers = () => {};
  silence = new Promise((resolve) => (answers = resolve));
  kept.set("form:fields:late", { draft: "late", keptAt: Date.now(), fields: { message: "写了一半" } });
  const { formDrafts, isBegun } = await import("./form-drafts");
  const isRead = vi.fn();
  formDrafts.read?.().then(isRead);
  // As long as `PATIENCE_MS` in `drafts.ts`: the read gives up waiting although the database has
  // said nothing.
  await vi.advanceTimersByTimeAsync(2000);
  expect([isRead.mock.calls.length, isBegun("late")]).toEqual([1, false]);
  // Only the first question has to wait.
  await formDrafts.read?.();
  // Reached without moving the clock again: a second wait would hang here, since the timers are
  // fake.
  answers();
  await vi.advanceTimersByTimeAsync(0);
  expect(isBegun("late")).toBe(true);
});

test.each([
  ["left open", false],
  ["closed again", true],
])(
  "a task that arrives late is not lost to the empty form that was opened meanwhile and %s",
  async (_how, isClosed) => {
    let answers = () => {};
    silence = new Promise((resolve) => (answers = resolve));
    const { newForm, newStep } = await import("../publishing/form");
    const { unsavedFault } = await import("../publishing/checks");
    const step = newStep({ instruction: "点击注册" });
    // The phone dropped the page while the sheet of this step was open.
    const late = { ...newForm("其他"), title: "写了一半", isChanged: true, steps: [step], editedStep: step };
    // The leading space is what `keyOf` puts before a name when nobody is signed in.
    kept.set(" publish-form:create:其他", late);
    const { dropForm, keep, keptForms, keptOr } = await import("../publishing/kept-forms");
    // Not awaited yet: it can settle only once the clock below has moved.
    const opened = keptOr(newForm("其他"));
    await vi.advanceTimersByTimeAsync(2000);
    void keep(await opened, { isOpen: true });
    if (isClosed) dropForm(await opened);
    answers();
    await vi.advanceTimersByTimeAsync(0);
    const written = { title: "写了一半" };
    // One entry in each list: the late task has taken the place of the empty form instead of
    // standing beside it.
    expect([await keptForms(), [...kept.values()]]).toMatchObject([[written], [written]]);
    expect(unsavedFault(await opened)).toBeNull();
  },
);

test("a copy that arrives late, and may be paid for, is not taken for the draft made meanwhile", async () => {
  let answers = () => {};
  silence = new Promise((resolve) => (answers = resolve));
  let reply = (_draft: unknown) => {};
  // `doMock` is not hoisted, so it has to come before the imports that load `./api`.
  vi.doMock("./api", () => ({ api: () => new Promise((resolve) => (reply = resolve)) }));
  const { newForm } = await import("../publishing/form");
  const { keptOr } = await import("../publishing/kept-forms");
  const { saveDraft } = await import("../publishing/requests");
  const late = { ...newForm("其他"), isChanged: true, isInDoubt: true, taskId: "paid" };
  kept.set(" publish-form:create:其他", late);
  const opened = keptOr(newForm("其他"));
  await vi.advanceTimersByTimeAsync(2000);
  const saved = saveDraft(await opened);
  // Lets `saveDraft` get as far as its request, so that `reply` is the real resolver and the late
  // copy arrives before the server's answer.
  await vi.advanceTimersByTimeAsync(0);
  answers();
  await vi.advanceTimersByTimeAsync(0);
  reply({ task: { id: "second", version: 1, stepDetails: [] } });
  await saved;
  expect(await opened).toMatchObject({ isInDoubt: true, taskId: "paid" });
  vi.doUnmock("./api");
});

test("the first thing kept after the phone has closed the database is kept", async () => {
  const { keepDraft, readDrafts } = await import("./drafts");
  // Opens the database first, so that the failure below strikes a connection already held.
  await readDrafts("form:");
  closed = 1;
  await keepDraft("form:1", "写了一半");
  expect(await readDrafts("form:")).toEqual(["写了一半"]);
});

test("pictures are kept where only their bytes can be stored, but not those dropped or changed meanwhile", async () => {
  takesBlobs = false;
  const { dropDraft, keepDraft, readDrafts } = await import("./drafts");
  const picture = new Blob(["picture"], { type: "image/png" });
  const chosen = new File(["chosen"], "截图.jpg", { type: "image/jpeg" });
  // All begin before any has finished. Turning a picture into bytes takes a while, in which
  // `form:2` is dropped and `form:3` gets a newer draft, so neither picture may be written
  // afterwards.
  const writes = [
    keepDraft("form:1", { pictures: [chosen, picture], keptAt: 1 }),
    keepDraft("form:2", { content: picture }),
    dropDraft("form:2"),
    keepDraft("form:3", { content: picture }),
    keepDraft("form:3", { content: "写了一半" }),
  ];
  await Promise.all(writes);
  const [first, ...others] = (await readDrafts("form:")) as { pictures: [File, Blob] }[];
  expect(others).toEqual([{ content: "写了一半" }]);
  expect(first).toMatchObject({
    pictures: [{ name: "截图.jpg", type: "image/jpeg" }, { type: "image/png" }],
  });
  expect(await Promise.all(first?.pictures.map((one) => one.text()) ?? [])).toEqual(["chosen", "picture"]);
});
