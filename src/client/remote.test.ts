import { expect, onTestFinished, test, vi } from "vitest";
import { paged } from "./paged";
import { forgetRemotes, remote } from "./remote";

/** A remote whose reads are answered by hand, in any order. */
function answeredByHand() {
  // A read calls `ask` before its first `await`, so the answer is in this list as soon as `read()`
  // has returned: index 0 answers the first read, index 1 the second.
  const answers: ((value: string) => void)[] = [];
  return { answers, known: remote(() => new Promise<string>((answer) => answers.push(answer)), "") };
}

// The first row starts a second read, answers it at once and, by `[0]`, hands its promise to the
// test to wait for.
test.each([
  ["a newer read", ({ known, answers }) => [known.read(), answers[1]?.("new")][0], "new"],
  ["the reply to a write", ({ known }) => known.set("written"), "written"],
  ["another search", ({ known }) => known.forget(), ""],
  ["another user", forgetRemotes, ""],
] satisfies [string, (it: ReturnType<typeof answeredByHand>) => unknown, string][])(
  "a late reply does not undo %s",
  async (_what, meanwhile, value) => {
    const it = answeredByHand();
    const late = it.known.read();
    await meanwhile(it);
    // In the first two rows the late read is number 1 while number 2 has been answered, so it is
    // dropped. In the last two it is written into a state that is no longer the current one.
    it.answers[0]?.("old");
    await late;
    expect(it.known.value).toBe(value);
  },
);

test("who only needs to know a value joins its first read, and asks for none that is known", async () => {
  const { known, answers } = answeredByHand();
  void known.read();
  const joined = known.readOnce();
  answers[0]?.("first");
  await joined;
  await known.readOnce();
  expect([known.value, answers.length]).toEqual(["first", 1]);
  void known.read();
  expect(answers.length).toBe(2);
});

test("a failed update is retried ever more slowly, once for several failures, and not for the next user", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ask = vi.fn(() => Promise.reject(new Error("断了")));
  const balance = remote<number>(ask, 0, { retries: true });
  // Only a value that is already known is retried, so it is set first.
  balance.set(1);
  await Promise.allSettled([balance.read(), balance.read()]);
  await vi.advanceTimersByTimeAsync(10_000);
  // Both failures start a timer, but the older read is no longer the last and its timer does
  // nothing. The other retries after 1, 3 and 7 seconds; the next would come at 15.
  expect(ask).toHaveBeenCalledTimes(2 + 3);
  forgetRemotes();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ask).toHaveBeenCalledTimes(2 + 3);
});

test("a list is read on once, tried again after a failure, and keeps its length when it is read anew", async () => {
  let all = [1, 2, 3, 4, 5];
  let isDown = false;
  const list = paged(async ({ offset }) => {
    if (isDown) throw new Error("断了");
    return { items: all.slice(offset, offset + 2), total: all.length };
  });
  await list.read();
  isDown = true;
  await expect(list.readMore()).rejects.toThrow();
  expect([list.items, list.problem]).toEqual([[1, 2], "断了"]);
  isDown = false;
  await Promise.all([list.readMore(), list.readMore()]);
  expect([list.items, list.problem, list.hasMore]).toEqual([[1, 2, 3, 4], "", true]);
  all = [0, 1, 2, 3];
  await list.read();
  expect([list.items, list.hasMore]).toEqual([[0, 1, 2, 3], false]);
});

test("of a long list the first page and the rows in sight are read anew, and no row is doubled or lost", async () => {
  // Counts down from `from` to `to`. All ids have two digits, so that comparing them as texts
  // orders them as numbers.
  const ids = (from: number, to: number) =>
    Array.from({ length: from - to + 1 }, (_, step) => ({ id: String(from - step) }));
  let all = ids(59, 20);
  const ask = vi.fn(async ({ before = "99" }) => {
    const items = all.filter(({ id }) => id < before).slice(0, 10);
    const last = items[9]?.id ?? null;
    return { items, nextBefore: last === all[all.length - 1]?.id ? null : last };
  });
  const list = paged(ask, { rowsInSight: () => ({ first: 21, last: 24 }) });
  for (const read of [list.read, list.readMore, list.readMore, list.readMore]) await read();
  expect([list.items, list.hasMore]).toEqual([all, false]);

  // Twelve have come on top; of those in sight one is gone.
  all = [...ids(71, 60), ...all.filter(({ id }) => id !== "35")];
  ask.mockClear();
  await list.read();
  expect(list.items).toEqual(all);
  // The four pages hold 71 to 62, 39 to 29 without 35, 61 to 52, and 51 to 42. Rows 41, 40 and 28
  // to 20 are kept without being asked for again.
  expect(ask.mock.calls.map(([{ before }]) => before)).toEqual([undefined, "40", "62", "52"]);
});

/** Its pages of two are answered by hand, each as the list is by then. */
function listAnsweredByHand(rowsInSight?: () => { first: number; last: number }) {
  const state = { all: ["8", "7", "6", "5", "4", "3", "2", "1"] };
  const answers: { before: string | undefined; answer: () => Promise<void> }[] = [];
  const list = paged<{ items: { id: string }[]; nextBefore: string | null }>(
    ({ before }) =>
      new Promise((resolve) => {
        const answer = async () => {
          const left = state.all.filter((id) => !before || id < before);
          const items = left.slice(0, 2).map((id) => ({ id }));
          resolve({ items, nextBefore: left.length > 2 ? (left[1] ?? null) : null });
          // Lets what waits for this page run first, so that a request it leads to is in `answers`
          // before `answerAll` looks again.
          await new Promise((done) => setTimeout(done));
        };
        answers.push({ before, answer });
      }),
    { rowsInSight },
  );
  const answerAll = async () => {
    while (answers.length > 0) await answers.shift()?.answer();
  };
  return { state, answers, answerAll, list, ids: () => list.items.map(({ id }) => id).join("") };
}

test.each(["next page", "list"])(
  "who scrolls on while a list is read anew gets the newest rows and the next page, also when the %s is answered first",
  async (first) => {
    const { state, answers, answerAll, list, ids } = listAnsweredByHand();
    void list.read();
    await answerAll();
    void list.read();
    void list.readMore();
    // The first page becomes 98, so 7 now lies between it and the rows after the old page: it must
    // be neither lost nor doubled.
    state.all.unshift("9");
    if (first === "next page") answers.reverse();
    await answerAll();
    expect(ids()).toBe("9876");
  },
);

test("of a long list no row is doubled or lost when two reads and a next page overlap", async () => {
  const { state, answers, answerAll, list, ids } = listAnsweredByHand(() => ({ first: 2, last: 3 }));
  for (const read of [list.read, list.readMore]) {
    void read();
    await answerAll();
  }
  void list.read();
  void list.read();
  void list.readMore();
  // The second page ends further down now, and the page that follows it comes before the two reads.
  state.all.splice(state.all.indexOf("6"), 1);
  await answers.pop()?.answer();
  await answerAll();
  expect(ids()).toBe("875432");
});
