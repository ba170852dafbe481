/*
 * Runs the publishing endpoints against one test server, from a form's first draft through
 * submission, payment and the platform's decision to copying, deletion and ending. The helpers
 * newDraft and newListing give a task with its publisher and the calls that act on it. The tests
 * then compare replies, wallet balances, versions and what others can see. Amounts are in cents,
 * so 100_00 is 100 yuan. The server is opened once for all tests, and after each one the ledger is
 * searched for mismatches, so a test that moves money wrongly fails even if its own expectations
 * hold.
 */
import { eq, isNotNull } from "drizzle-orm";
import type { Static } from "typebox";
import { afterEach, expect, test } from "vitest";
import type { Who } from "../../contract/common";
import type { TaskBody } from "../../contract/publishing";
import { publishingFault } from "../../rules/publishing-checks";
import { newId } from "../base/ids";
import { only } from "../database/connection";
import { tasks } from "../database/schema";
import { picturePath } from "../http/picture-address";
import { findMismatches } from "../ledger/invariants";
import { fund } from "../testing/money";
import { uploadedProof } from "../testing/orders";
import { filledForm, newDraft, newListing, screenshot } from "../testing/publisher";
import { openTestServer, type TestUser, waitingForLocks } from "../testing/server";

const server = await openTestServer();
// This runs after the tests that expect a refusal too, so a refused request that left half a
// booking behind would show here.
afterEach(async () => {
  expect(await findMismatches(server.db)).toEqual([]);
});

/**
 * Puts the altered step first and keeps a complete screenshot step after it. Without the second
 * step, the rule that a task needs a screenshot step could refuse the form instead of the rule
 * under test.
 */
const before = (step: object) => ({ stepDetails: [{ ...screenshot, asset: "", ...step }, screenshot] });

// Most rows lie just past a limit: 4321 minutes is three days of 1440 and one more, and fifteen
// repetitions of a text with one line break make sixteen lines. Ten emoji are twenty UTF-16 units,
// yet that row expects the reward to be refused, so the title is counted in characters. With name
// and title both empty, the name is reported.
test.each<[Partial<TaskBody>, field: string, message: string]>([
  [{ bountyName: "", title: "" }, "bountyName", "请填写悬赏名称，例如：榕帆集"],
  [{ title: "一二三四五六七八九十一" }, "title", "悬赏标题不能超过10个字"],
  [{ title: "😀".repeat(10), unitReward: "0.09" }, "unitReward", "单份赏金不能低于0.10元"],
  [{ unitReward: "10000.01" }, "unitReward", "单份赏金不能超过10000元"],
  [{ totalSlots: 9 }, "totalSlots", "悬赏名额不能少于10个"],
  [{ totalSlots: 2 ** 40 }, "totalSlots", "悬赏名额不能超过100000个"],
  [{ reviewLimitMinutes: 4321 }, "reviewLimitMinutes", "审核时限不能超过3天"],
  [{ repeatMode: "daily", repeatMax: 4 }, "repeatMax", "请选择每日一次的持续天数"],
  [{ regionMode: "specified" }, "regions", "选择指定地区后必须填写允许地区"],
  [{ taskUrl: "javascript:alert(1)" }, "taskUrl", "请填写完整的任务网址"],
  [{ taskUrl: "https://app.rongfanji.com@evil.example" }, "taskUrl", "请填写完整的任务网址"],
  [{ description: "一\n一".repeat(15) }, "description", "内容最多15行，请减少换行"],
  [before({ type: "info", instruction: "一\n一".repeat(15) }), "stepDetails", "内容最多15行，请减少换行"],
  ...["example.com", "https://example.com：8080", "https://example.com，请用浏览器打开"].map(
    (asset): [Partial<TaskBody>, string, string] => [
      before({ type: "url", asset }),
      "stepDetails",
      "请填写第1步的完整网址",
    ],
  ),
  [
    before({ type: "url", asset: "https://example.com/i/7K2 复制打开" }),
    "stepDetails",
    "网址后还有其他文字，请只保留网址",
  ],
  [before({ type: "qr" }), "stepDetails", "请上传第1步的二维码"],
  [before({ type: "copy" }), "stepDetails", "请填写第1步需要复制的数据"],
  [
    { stepDetails: [{ ...screenshot, type: "image" }] },
    "stepDetails",
    "任务步骤中至少要添加一步“收集截图”，才能提交发布",
  ],
])("form and server refuse alike, case %#", async (form, field, message) => {
  // The shared rule is called directly first, as a form would call it. The server must then give
  // the same message and field for the same input.
  expect(publishingFault({ ...filledForm, ...form })).toMatchObject({ field, message });
  const draft = await newDraft(server);
  const edited = await draft.edit(form);
  // Saving a draft refuses only what is excessive, and what is missing comes up on submission. So
  // the refusal is taken from whichever of the two requests fails first.
  const reply = edited.statusCode === 200 ? await draft.submit() : edited;
  expect(reply.json().error).toMatchObject({ code: "INPUT_INVALID", message, details: { field } });
  expect(await draft.balance()).toBe(100_00);
});

// The default draft costs 23.00 and this wallet holds 10.00. An expected charge of 22.60 is
// answered with the conflict and not with the short balance, so the sum is compared first. With
// the right sum, 13.00 is missing.
test("a short wallet and another sum charge nothing; two tabs and a lost reply charge once", async () => {
  const draft = await newDraft(server, {}, 10_00);
  expect((await draft.submit({ expectedChargeCents: 22_60 })).json().error).toEqual({
    code: "VERSION_CONFLICT",
    message: "费用已更新，请核对后重新提交",
    details: { requiredCents: 23_00 },
  });
  expect((await draft.submit()).json().error).toEqual({
    code: "BALANCE_INSUFFICIENT",
    message: "悬赏钱包余额不足，还差 ¥13.00",
    details: { requiredCents: 23_00 },
  });
  // Submission changes the task before it pays. Version 1 and a budget of 0 show that the failed
  // payment has undone that change as well.
  expect(await draft.shown()).toMatchObject({ status: "draft", version: 1, rewardBudgetCents: 0 });

  await fund(server, draft.publisher, { bountyCents: 90_00 });
  // All presses name version 1, as tabs would that were opened before the submission.
  const press = (idempotencyKey: string) => draft.submit({ expectedVersion: 1, idempotencyKey });
  // Two keys are sent twice each, all at once. The key that wins gets 200 for both of its
  // requests, the second being a repetition, and the other key gets 409 twice. One charge leaves
  // 100.00 - 23.00 = 77.00.
  const replies = await Promise.all(["a", "a", "b", "b"].map(press));
  expect(replies.map(({ statusCode }) => statusCode).sort()).toEqual([200, 200, 409, 409]);
  expect(await draft.balance()).toBe(77_00);
  expect((await draft.edit({})).json().error.message).toBe("修改内容正在平台审核，请等待审核结果");
});

// The first charge is 10 slots at 1.50, so 15.00, and a fee of 2.25. The corrected one is 20 slots
// at 1.00, so 20.00, and a fee of 3.00.
test("a rejected listing is refunded and corrected, and the rejection's repetition leaves the correction alone", async () => {
  const draft = await newDraft(server, { unitReward: "1.50", device: "ios" });
  // The version of the first submission is kept, to repeat the decision on it after the second
  // submission.
  const { version } = (await draft.submit()).json().task;
  expect(await draft.balance()).toBe(100_00 - 17_25);
  await draft.decide("reject");
  expect(await draft.shown()).toMatchObject({ status: "rejected", platformReason: "步骤不清楚" });
  expect(await draft.balance()).toBe(100_00);
  expect((await draft.decide("approve")).json().error.message).toMatch(/^已由榕帆运营于 .+ 驳回$/);

  // Just two fields are sent. The device is expected to be "ios" still at the end, because an edit
  // is laid over the stored fields.
  await draft.edit({ unitReward: "1.00", totalSlots: 20 });
  await draft.submit({ expectedChargeCents: 23_00 });
  // The old rejection is answered with 200 as already done, while an approval with the same old
  // version is a conflict. The approval that follows succeeds, so the repetition has not touched
  // the second submission.
  expect((await draft.decide("reject", { expectedVersion: version })).statusCode).toBe(200);
  expect((await draft.decide("approve", { expectedVersion: version })).json().error.code).toBe(
    "VERSION_CONFLICT",
  );
  await draft.decide("approve");
  expect(await draft.shown()).toMatchObject({
    status: "active",
    availableSlots: 20,
    device: "ios",
    platformReason: "",
  });
  expect(await draft.balance()).toBe(77_00);

  const log = (await draft.publisher.ask("GET", `/publisher/tasks/${draft.id}/operations`)).json().items;
  // The log lists the newest entry first, so it reads backwards from the approval to the draft.
  expect(log.map(({ operation }: { operation: string }) => operation).join(" ")).toBe(
    "platform-approved task-submit platform-rejected task-submit task-draft",
  );
  const named = log.map(({ actor }: { actor: { publicId: string } | null }) => actor?.publicId);
  const own = draft.publisher.publicId;
  expect(named, "the administrator stays unnamed").toEqual([undefined, own, undefined, own, own]);
});

// The first name begins with a full-width letter and the second differs in case and spacing, yet
// both count as one name. The third is a name of its own.
test("a batch skips what has changed; a new name enters the library once, with its first approval", async () => {
  const drafts = await Promise.all(
    ["Ｎew App", "newapp", "NewApp Pro"].map((bountyName) => newDraft(server, { bountyName })),
  );
  // Submitted in turn and not at once, so that the third is sure to be last in the queue below.
  for (const draft of drafts) await draft.submit();
  const { administrator, publisher, create } = await newDraft(server);
  const names = async () => (await publisher.ask("GET", "/project-names?search=NEW")).json().items;
  // A submitted name is not in the library yet; approval puts it there.
  expect(await names()).toEqual([]);
  const queue = (await administrator.ask("GET", "/admin/tasks/review-queue")).json().items;
  expect(queue.at(-1)).toMatchObject({ bountyName: "NewApp Pro", version: 2, description: "注册后截图" });

  // Each task is listed twice, and the third with version 1 although submitting has raised it to
  // 2. The count of 2 shows that repeated ids count once and that the outdated one is passed over
  // without failing the batch.
  const taskIds = [...drafts, ...drafts].map(({ id }) => id);
  const batch = { decision: "approve", taskIds, expectedVersions: [2, 2, 1, 2, 2, 1] };
  const thief = await server.signIn(administrator);
  // The request begins in a signed-in session and is completed after that session has signed out.
  // It must be answered with 401 all the same.
  const late = await server.holdBack(thief, "POST", "/admin/tasks/batch-review", batch);
  await thief.ask("POST", "/auth/logout");
  expect((await late()).statusCode).toBe(401);
  expect((await administrator.ask("POST", "/admin/tasks/batch-review", batch)).json()).toEqual({
    updatedCount: 2,
  });
  // The search would also find "NewApp Pro" if it had entered the library. One result means that
  // the skipped task added nothing.
  const [{ name }, ...others] = await names();
  expect(others).toEqual([]);
  const shown = await Promise.all(drafts.map((draft) => draft.shown()));
  expect(shown.map(({ bountyName }) => bountyName)).toEqual([name, name, "NewApp Pro"]);
  // A later draft takes over the library's spelling, whatever the spaces and capitals typed.
  expect((await create({ bountyName: "N E W A P P" })).json().task.bountyName).toBe(name);
});

test("one publisher's many tasks leave room in the queue for the others'", async () => {
  const [eager, honest] = [await server.newUser(), await newDraft(server)];
  for (let number = 0; number < 25; number++) {
    // The tasks are put straight into the queue with priority and before the other publisher's, so
    // order alone would favour them.
    await server.publish({ publisherId: eager.id, status: "platform_review", priority: true });
  }
  await honest.submit();
  const queue = (await honest.administrator.ask("GET", "/admin/tasks/review-queue")).json().items;
  const shownOf = ({ publicId }: TestUser) =>
    queue.filter((task: { publisher: Static<typeof Who> }) => task.publisher.publicId === publicId).length;
  // Of the 25 tasks, 20 are shown, and the single task of the other publisher has its place.
  expect([shownOf(eager), shownOf(honest.publisher)]).toEqual([20, 1]);
});

test("a copy names its source's pictures whatever the host, and outlives it; other addresses are refused", async () => {
  const source = await newDraft(server);
  const pictureOf = async ({ shown }: typeof source) => (await shown()).stepDetails[0]?.asset ?? "";
  // The path alone identifies the picture; the host is dropped here and replaced by another one
  // below.
  const { pathname } = new URL(await pictureOf(source));
  const copy = (asset: string) =>
    source.create({ intent: "clone", sourceTaskId: source.id, stepDetails: [{ ...screenshot, asset }] });
  const stranger = await newDraft(server);
  expect((await stranger.create({ intent: "clone", sourceTaskId: source.id })).statusCode).toBe(404);
  // This picture is the publisher's own but was uploaded as a proof. Owning a file is not enough
  // to use it in a step.
  const ownProof = picturePath(await uploadedProof(server.db, source.publisher.id));
  for (const foreign of ["https://example.com/a.png", await pictureOf(stranger), ownProof]) {
    expect((await copy(foreign)).json().error.message).toBe("请重新上传第1步的图片");
  }
  const { task } = (await copy(`https://elsewhere.example${pathname}`)).json();
  // The copy shows the source's address and not the foreign host that was sent.
  expect(task.stepDetails[0].asset).toBe(await pictureOf(source));

  // A repeated deletion succeeds like the first one.
  for (const _ of ["once", "again"]) {
    expect((await source.publisher.ask("DELETE", `/publisher/tasks/${source.id}`)).statusCode).toBe(200);
  }
  expect((await source.publisher.ask("GET", "/publisher/tasks")).json().items).toMatchObject([
    { id: task.id },
  ]);
  // The picture can still be fetched after the source was removed, which the copy depends on.
  expect((await server.app.inject(pathname)).statusCode).toBe(200);
});

test("the oldest of a hundred drafts makes room for a new one, unless it is just being submitted", async () => {
  const { id, create } = await newDraft(server);
  const draft = await only(server.db.select().from(tasks).where(eq(tasks.id, id)));
  // The rows are inserted directly, with ids made after the first draft's. Age is judged by id, so
  // the first draft stays the oldest and later[0] comes next.
  const later = Array.from({ length: 99 }, () => ({ ...draft, id: newId<"task">() }));
  await server.db.insert(tasks).values(later);
  // Reads the removed tasks of the whole table, which is why the tests below compare with an
  // earlier reading and not with an empty list.
  const removed = async () => {
    const rows = await server.db.select({ id: tasks.id }).from(tasks).where(isNotNull(tasks.removedAt));
    return rows.map((row) => row.id).sort();
  };
  const before = await removed();
  // The open transaction holds the oldest draft's row while the new draft is being created on
  // another connection. The poll waits until that request is blocked by the lock, so the order of
  // events is certain.
  const creating = await server.db.transaction(async (tx) => {
    // Any status but a draft's, that needs no money
    await tx.update(tasks).set({ status: "rejected" }).where(eq(tasks.id, id));
    const reply = create();
    await expect.poll(() => waitingForLocks(server.db), { timeout: 15_000 }).toBe(1);
    // The promise is wrapped in an array because an async function would otherwise wait for it.
    // The request it stands for is itself waiting for this transaction to end.
    return [reply];
  });
  expect((await creating[0])?.statusCode).toBe(200);
  // After the commit the oldest task is no longer a draft, so nothing was removed for the new one.
  expect(await removed()).toEqual(before);
  // Now 99 inserted drafts and the new one make a hundred again, and the next creation removes the
  // oldest of those.
  expect((await create()).statusCode).toBe(200);
  expect(await removed()).toEqual([...before, later[0]?.id]);
});

test("publishing needs a verified name, and a running task is neither edited nor removed", async () => {
  const stranger = await server.newUser();
  // Before his pictures are decoded
  const stepDetails = [{ ...screenshot, asset: "data:image/jpeg;base64,AAAA" }];
  // The text after the prefix is no usable picture. The missing name must be reported, and not the
  // picture.
  const body = { ...filledForm, stepDetails, intent: "create", idempotencyKey: "unverified" };
  expect((await stranger.ask("POST", "/tasks", body)).json().error.code).toBe("REAL_NAME_REQUIRED");
  const listing = await newListing(server);
  expect((await listing.edit({ title: "换个内容" })).statusCode).toBe(409);
  expect((await listing.publisher.ask("DELETE", `/publisher/tasks/${listing.id}`)).statusCode).toBe(409);
});

test("what the platform never approved does not become public by being ended", async () => {
  const draft = await newDraft(server);
  await draft.submit();
  await draft.decide("reject");
  // The rejection has already returned the money, so ending the task refunds 0.
  expect((await draft.operate("end")).json()).toMatchObject({ task: { status: "ended" }, refundedCents: 0 });
  const stranger = await server.newUser();
  expect((await stranger.ask("GET", `/tasks/${draft.id}`)).statusCode).toBe(404);
  expect((await stranger.ask("GET", `/users/${draft.publisher.id}/store`)).json().store.tasks).toEqual([]);
});
