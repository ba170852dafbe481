// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { byId } from "../common/dom";
import { html } from "../common/markup";
import { closeAllLayers, closeLayer, openLayer, topLayer } from "./layers";
import { whenRead } from "./lists";
import { drawsItself, redrawNow } from "./redraw";
import { openService, servicePage } from "./service-page";
import { notify } from "./toast";

/**
 * A missing control is passed over without an error, so the assertions after it have to show
 * whether back worked.
 */
const back = () => document.querySelector<HTMLElement>("[data-real-close]")?.click();
/**
 * While the page is closed this gives undefined, whatever text its body still holds.
 */
const text = () => servicePage.shown() && byId("kvlRealServiceBody").textContent;
const field = () => document.querySelector("input") as HTMLInputElement;
/**
 * All these views share one kind, so the id alone decides whether a view is already on the stack.
 * The input and the button are there for the tests of typed text and of focus.
 */
const open = (id: string, way?: { replaces: boolean }) =>
  openService(
    { kind: "ticket", id, title: "工单", draw: () => html`工单${id}<input name="content"><button></button>` },
    way,
  );

beforeAll(() => {
  document.body.innerHTML = `${readFileSync("src/shell/service-page.html", "utf8")}<section class="screen" id="chat"><p class="toast"></p></section><p class="toast" id="toast"></p>`;
  servicePage.start();
});

// The markup is built once for all tests. Steps left on the stack do no harm, because `open`
// empties it when the page is closed.
beforeEach(closeAllLayers);

test("back leads the way that the user came, without its circles", () => {
  // The second 2 is found on the stack, so 3 is dropped and 2 is not pushed again: 1, 2, 3 becomes
  // 1, 2, and then 1, 2, 4.
  for (const id of "12324") open(id);
  // The text is read before back is pressed, and `[0]` keeps only the text. The third press closes
  // the page, so the fourth reading is undefined.
  const seen = [1, 2, 3, 4].map(() => [text(), back()][0]);
  expect(seen).toEqual(["工单4", "工单2", "工单1", undefined]);
});

test("what was typed on one view does not turn up on the next, and is there on the way back", () => {
  open("1");
  field().value = "我的建议";
  open("2");
  expect(field().value).toBe("");
  back();
  expect(field().value).toBe("我的建议");
});

test("a view opened from a page above lies on top, and back leads to that page", () => {
  open("1");
  openLayer(byId("chat"));
  open("2");
  expect(topLayer()?.id).toBe("kvlRealServicePage");
  back();
  // The page is still open under the chat, so its text can be read although it is no longer the
  // top layer.
  expect([topLayer()?.id, text()]).toEqual(["chat", "工单1"]);
});

test("back gives the focus to the control that led away, also where one view has taken another's place", () => {
  open("1");
  const control = byId("kvlRealServiceBody").querySelector("button");
  // This has to come before `open`, which takes the focused element as the opener.
  control?.focus();
  // What it does may have taken a while.
  for (const isBusy of [true, false]) control?.classList.toggle("busy", isBusy);
  open("2");
  // The view put in place of 2 inherits its opener, so one step back from 3 leads to the button on
  // 1.
  open("3", { replaces: true });
  back();
  expect(document.activeElement).toBe(control);
});

const unreadCard = () => whenRead({ isRead: false, problem: "网络不可用", read: vi.fn() }, () => html``);
const openUnread = (draw = () => html`昨天的余额`) => {
  // Failing after 10 ms puts the error behind the zero timer in `readOrTell` and ahead of the 20
  // ms wait in the test.
  const read = () => new Promise((_, fail) => setTimeout(fail, 10, new Error("网络不可用")));
  openService({ kind: "wallet", title: "钱包", draw, read });
};
/**
 * Leaves a toast whose time is up: `markToast` still counts it as told, but `notifyUnlessInUse` no
 * longer finds it in sight.
 */
const tellBriefly = (word: string) => {
  notify(word);
  byId("toast").classList.remove("show");
};

test.each([
  ["it goes on showing what was known", openUnread, "网络不可用"],
  ["it says so itself", () => openUnread(unreadCard), ""],
  [
    "it says so where it is hidden",
    () => openUnread(() => html`<div class="hidden">${unreadCard()}</div>`),
    "网络不可用",
  ],
  ["its reader has gone on", () => [openUnread(), open("1")], ""],
  [
    "the last toast went with its page",
    () => [openLayer(byId("chat")), notify("已发送"), closeLayer(byId("chat")), openUnread()],
    "网络不可用",
  ],
  ["what he has just done is being told", () => [notify("已保存"), openUnread()], "已保存"],
  [
    "what has led here was told, and that toast has gone",
    () => [openUnread(), tellBriefly("已划转")],
    "已划转",
  ],
  [
    "he has copied something meanwhile",
    () => [openUnread(), setTimeout(tellBriefly, 0, "已复制")],
    "网络不可用",
  ],
])("a page that cannot be read anew tells of it once: %s", async (_case, act, told) => {
  // A `show` left by the row before would count as a toast in sight and keep this row's error from
  // being told.
  byId("toast").className = "toast";
  byId("toast").textContent = "";
  // Word given within this call is seen by the zero timer of `readOrTell` and silences the error.
  // In the last row the copy toast is queued behind that timer, so the error is still told.
  act();
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(byId("toast").textContent).toBe(told);
});

test("a screen that cannot be drawn stops no other, and its error stays uncaught", () => {
  // The callback is caught here and not run, since an uncaught error would fail the test run. The
  // last line calls it by hand.
  const report = vi.spyOn(globalThis, "queueMicrotask").mockReturnValue();
  const drawn = vi.fn();
  openLayer(byId("chat"));
  drawsItself(byId("chat"), () => {
    throw new Error("no such member");
  });
  drawsItself(document.body, drawn);
  redrawNow();
  expect(drawn).toHaveBeenCalled();
  expect(report.mock.lastCall?.[0]).toThrow("no such member");
});
