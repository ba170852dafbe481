/*
 * Fills names, tasks, posts, a comment, a rejection and chat messages with hostile texts, then
 * walks through the app as the worker who meets them. On each screen `look` waits for the texts
 * and has `faultsOf` search the page for injected elements, missing texts and overflow. Dialogs
 * opened by scripts are collected along the way and must be none at the end. The records made
 * first supply the counts and buttons that the walk presses.
 */
import { expect } from "@playwright/test";
import { mark } from "../server/records/marks";
import { comment, post as writePost } from "../server/starting-data/sample/talk";
import { displayTask, screenshotStep } from "../server/starting-data/task";
import { goBack, isTold, press, review, signUp, submit, test } from "./helpers/journey";

/** What somebody may write to do harm, or without a thought for small screens. */
const hostile = [
  '<img src="x" class="injected" onerror="alert(1)">',
  '"><script class="injected">alert(2)</script>',
  "' class='injected' tabindex='0' autofocus onfocus='alert(3)' x='",
  "javascript:alert(4)",
  "W".repeat(80),
  "👩‍👩‍👧‍👦🇨🇳".repeat(12),
];
/**
 * Holds every hostile text unchanged, so one field can carry them all while `faultsOf` still looks
 * for each by itself.
 */
const words = hostile.join(" ");

test("what users write is shown as text on every screen", async ({ db, newMember, openApp }) => {
  const displayName = words;
  const [worker, publisher] = await Promise.all([newMember({ displayName }), newMember({ displayName })]);
  const [workerId, publisherId] = [worker.session.user.id, publisher.session.user.id];
  const texts = { title: words, bountyName: words, description: words };
  // The 5 occurs in no other text, so a dialog with that message could only come from opening this
  // address.
  const link = { type: "url" as const, instruction: words, proof: words, asset: "javascript:alert(5)" };
  const { postId, tasks } = await db.transaction(async (tx) => {
    const publish = () => displayTask(tx, { publisherId, ...texts, steps: [link, screenshotStep] });
    const post = { title: words, content: words, authorId: publisherId };
    const cover = { coverTitle: words, coverSub: words, coverIcon: "✨" };
    const article = { tag: words, intro: words, sections: [[words, words] as [string, string]] };
    await writePost(tx, { ...post, type: "article", payload: { presentation: "article", article } });
    const postId = await writePost(tx, { ...post, type: "publisher", payload: cover });
    await comment(tx, postId, publisherId, words);
    await mark(tx, workerId, "follow", publisherId);
    // `as const` keeps a tuple of three, so that each task taken from it is known to exist.
    const tasks = [await publish(), await publish(), await publish()] as const;
    await mark(tx, workerId, "favorite", tasks[0].id);
    return { postId, tasks };
  });
  // One task for each state the worker's lists show: signed up for, approved and rejected. They
  // give the tabs 进行中, 已完成 1 and 未通过 1 their entries.
  const [running, paid, refused] = tasks;
  await signUp(worker, running);
  await review(publisher, await submit(db, worker, paid), { decision: "approve" });
  const rejection = { decision: "reject", reason: words, evidence: [] };
  await review(publisher, await submit(db, worker, refused), rejection);
  const opened = await publisher.post("/conversations", { taskId: running.id, peerId: workerId });
  // One message for each text, so the chat must show `javascript:alert(4)` whole but without the
  // U+202E sent before it, which `faultsOf` reports wherever it is shown.
  for (const text of hostile) {
    // The mark would turn around whatever follows it.
    const message = { type: "text", content: `\u202e${text}`, clientRequestId: crypto.randomUUID() };
    await publisher.post(`/conversations/${opened.conversation.id}/messages`, message);
  }

  const page = await openApp(worker);
  await page.setViewportSize({ width: 360, height: 640 });
  const scriptsRun: string[] = [];
  // An alert holds up the page until it is answered, and with a listener attached that is the
  // listener's task. The message kept is the number in `alert(1)`, which tells which text ran.
  page.on("dialog", (dialog) => {
    scriptsRun.push(dialog.message());
    return dialog.dismiss();
  });
  // Named by id, because a covered screen may hold the same texts
  const look = async (selector: string) => {
    const screen = page.locator(selector);
    // Waits for the content to arrive, because the evaluation below reads the screen just once.
    await expect(screen).toContainText("javascript:alert(4)");
    // A soft failure lets the walk go on, so one run reports the faults of all screens. `faultsOf`
    // is sent to the browser as source and can use nothing from this module.
    expect.soft(await screen.evaluate(faultsOf, hostile), selector).toEqual([]);
  };

  await press(page, "发现");
  await look("#discover");
  const card = page.locator(`[data-discover-id="${postId}"]`);
  await card.getByRole("button", { name: "评论 1" }).click();
  await look("#mineSheet");
  await goBack(page);
  await page.locator("#discover").getByRole("button", { name: "阅读全文" }).first().click();
  await look("#kvlRealServicePage");
  await goBack(page);
  // The label contains the publisher's hostile name, so only its beginning and end are matched.
  await card.getByRole("button", { name: /^进入.*店铺$/ }).click();
  await look("#store");
  await press(page, "粉丝 1");
  await look("#store");
  await press(page, "任务");
  await page.locator(`#store [data-task-id="${running.id}"]`).click();
  await look("#detail");
  await page.getByRole("button", { name: "打开链接" }).click();
  await isTold(page, "发布者填写的网址无效");
  await press(page, "更多操作");
  await press(page, "举报任务");
  await look("#taskInfoPage");
  await goBack(page);
  await press(page, "更多操作");
  // Opens the question without confirming it. The task must stay unblocked for the chat and the
  // lists visited later.
  await press(page, "屏蔽任务");
  await look("#taskBlockConfirm");
  await goBack(page);
  await press(page, "联系TA");
  await look("#chat");
  // Goes back until `goBack` reports nothing left to leave, which uncovers the main navigation
  // needed next.
  while (await goBack(page));

  await press(page, "我的");
  await look("#mine");
  await press(page, /消息中心/);
  await look("#kvlRealServicePage");
  await goBack(page);
  await press(page, /我的收藏/);
  await look("#kvlRealServicePage");
  await goBack(page);
  await press(page, "首页");
  await press(page, /待处理/);
  await look("#pendingCenterPage");
  await press(page, /我的接单/);
  await press(page, /^进行中/);
  await look("#applicationsPage");
  await press(page, "取消报名");
  await look("#applicationsCancelDialog");
  await goBack(page);
  await press(page, "已完成 1");
  await look("#applicationsPage");
  await press(page, "评价");
  await look("#applicationsRatingDialog");
  await goBack(page);
  await press(page, "未通过 1");
  await look("#applicationsPage");
  await press(page, "查看原因");
  await look("#mineSheet");
  await goBack(page);
  await press(page, "浏览记录");
  await look("#applicationsPage");
  expect(scriptsRun).toEqual([]);
});

/** Runs in the page: elements made of what somebody wrote, texts that are missing, and texts that stick out. */
function faultsOf(screen: Element, texts: string[]): string[] {
  // Texts shown properly create no elements, so a match means that some were parsed as markup.
  const faults = [...screen.querySelectorAll(".injected, script, [onerror], [onfocus]")].map(
    (element) => `injected: ${element.outerHTML.slice(0, 80)}`,
  );
  const { textContent: shown } = screen;
  for (const text of texts) if (!shown?.includes(text)) faults.push(`missing: ${text}`);
  if (shown?.includes("\u202e")) faults.push("turned around");
  for (const element of screen.querySelectorAll<HTMLElement>("*")) {
    const { display, textOverflow } = getComputedStyle(element);
    // Inline elements report a `clientWidth` of 0 and would all seem too wide, while an ellipsis
    // cuts text on purpose. For the rest 12 pixels are allowed: at a width of 300, content of 312
    // passes and 313 is a fault.
    const mayBeWide = display === "inline" || textOverflow === "ellipsis" || element.matches("nav.chips");
    // Badges and close buttons may stand a little outside.
    if (mayBeWide || element.scrollWidth <= element.clientWidth + 12) continue;
    const { localName, id, className, textContent } = element;
    faults.push(
      `wide: ${localName}#${id}.${className} ${element.scrollWidth}>${element.clientWidth} ${textContent?.slice(0, 40)}`,
    );
  }
  return faults;
}
