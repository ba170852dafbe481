// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

/** A browser's database with one store, which can be silent, or closed behind the page's back */
const kept = new Map<string, unknown>();
let isSilent = false;
let closed = 0;

const answer = <Result>(result: Result) => {
  const request = { result } as { result: Result; onsuccess?: () => void };
  if (!isSilent) queueMicrotask(() => request.onsuccess?.());
  return request;
};
const store = {
  put: (draft: unknown, key: string) => answer(kept.set(key, draft)),
  getAll: () => answer([...kept.values()]),
};
const open = vi.fn(() =>
  answer({
    transaction() {
      if (closed-- > 0) throw new DOMException("closed", "InvalidStateError");
      return { objectStore: () => store };
    },
  }),
);

beforeEach(() => {
  vi.resetModules();
  vi.useFakeTimers();
  vi.stubGlobal("indexedDB", { open });
  vi.stubGlobal("IDBKeyRange", { bound: () => null });
  kept.clear();
  closed = 0;
});
afterEach(() => void vi.useRealTimers());

test("a database that never answers holds nothing up for longer than two seconds in all", async () => {
  isSilent = true;
  const { keepDraft, readDrafts } = await import("./drafts");
  const asked = Promise.all([readDrafts("proof:"), keepDraft("proof:1", 1)]).then(() => readDrafts("form:"));
  await vi.advanceTimersByTimeAsync(2000);
  expect(await asked).toEqual([]);
  isSilent = false;
});

test("the first thing kept after the phone has closed the database is kept", async () => {
  const { keepDraft, readDrafts } = await import("./drafts");
  await readDrafts("form:");
  closed = 1;
  await keepDraft("form:1", "写了一半");
  expect(await readDrafts("form:")).toEqual(["写了一半"]);
});
