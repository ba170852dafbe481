// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { unusedFunds } from "../../rules/money";
import { fetchFile } from "../client/files";

/**
 * Loaded anew by each call of `open`, because basic-server.ts keeps what it has learned of the
 * server in module variables, which would otherwise pass from one test to the next.
 */
let api: typeof import("../client/api").api;
/**
 * The paths in the order of asking, with their queries.
 */
let asked: string[];
let mayCountOthers: () => Promise<boolean>;

/** A server that answers these addresses, and 404 in its own words to any other */
async function open(replies: Record<string, object>) {
  let atOnce = 0;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (address) => {
    const path = String(address).replace(/^.*\/api\/v1/, "");
    asked.push(path);
    // Requests begun but not yet answered. Sign-ups are read in four lines, so five leaves room
    // for one other request beside them.
    expect(++atOnce).toBeLessThanOrEqual(5);
    // Answers a turn later, so that requests made together overlap and the counter can see them.
    await new Promise((answer) => setTimeout(answer));
    atOnce--;
    const reply = replies[path.replace(/\?.*/, "")];
    return reply
      ? Response.json(reply)
      : Response.json({ error: { code: "NOT_FOUND", message: "记录不存在" } }, { status: 404 });
  });
  // Both imports follow the same reset and so share one api module; basic-server.ts registers its
  // supplements with it on loading.
  vi.resetModules();
  ({ api } = await import("../client/api"));
  ({ mayCountOthers } = await import("./basic-server"));
}

beforeEach(() => {
  asked = [];
});

const waiting = (id: string, submittedAt: string) => ({ id, status: "pending", submittedAt });

test("a server that counts nothing: whoever reads one task gets the counts of all, a few requests at a time", async () => {
  const tasks = Array.from({ length: 30 }, (_, at) => ({ id: `t${at}`, status: at ? "active" : "draft" }));
  const ofTask = (id: string) => [
    `/publisher/tasks/${id}/applications`,
    { items: [waiting(`${id}-late`, "2026-08-02"), waiting(`${id}-early`, "2026-08-01")] },
  ];
  await open({
    "/publisher/tasks": { items: tasks },
    ...Object.fromEntries(tasks.map(({ id }) => ofTask(id))),
  });
  const ask = () => api("GET /publisher/tasks", { query: { limit: 1 } });
  const [counts] = await Promise.all([ask(), ask()]);
  // t0 is a draft and its sign-ups are not counted; the other 29 tasks have two each, which makes
  // 58.
  expect(counts).toMatchObject({ taskCounts: { active: 29, draft: 1 }, applicationCounts: { pending: 58 } });
  // Both together have asked about most tasks once.
  expect(asked.length).toBeLessThan(45);

  asked = [];
  expect(await mayCountOthers()).toBe(false);
  // The slots are as they were at the last count, so the list alone settles it.
  expect(asked).toHaveLength(1);
  // Changes the object the server answers from. Each reply is serialized afresh, so the next list
  // tells of the free slot and no longer fits the remembered slots.
  Object.assign(tasks[1] ?? {}, { availableSlots: 1 });
  expect(await mayCountOthers()).toBe(true);

  const { items } = await api("GET /publisher/applications", { query: { status: ["pending"] } });
  // The server lists each task's later sign-up first; the joint list puts the earlier one in
  // front.
  expect(items[0]).toMatchObject({ id: "t1-early", taskId: "t1" });
  // This address itself answers 404. The sign-up is found in the list of its task, which is
  // remembered from the earlier reads.
  const one = await api("GET /publisher/applications/:id", { id: "t7-late" });
  expect(one.application).toMatchObject({ taskId: "t7", status: "pending" });
});

test("what our own server does not find is gone, and nothing else is asked for its sake", async () => {
  await open({ "/publisher/tasks": { items: [], taskCounts: { active: 0 } } });
  // The reply has taskCounts, which marks a server that counts for itself. Without this call the
  // 404 below would leave that open and cause another request.
  await api("GET /publisher/tasks");
  await expect(api("GET /publisher/applications/:id", { id: "gone" })).rejects.toThrow("记录不存在");
  expect(asked).toEqual(["/publisher/tasks", "/publisher/applications/gone"]);
});

test("what another server words otherwise, tells elsewhere or leaves out", async () => {
  const proofs = ["https://its/proof.png"];
  // The first number has 11 digits and begins with 1, so it is masked. The second has 12 and stays
  // as it is.
  const stepValues = [{ stepNumber: 2, type: "phone", value: "13812345678、138123456789" }];
  const signUp = { id: "s1", status: "PENDING", payload: { stepValues, proofs } };
  const funds = { unitRewardMicros: 2e6, rewardBudgetCents: 2000, serviceFeeCents: 300, refundedCents: 500 };
  const running = { ...funds, status: "active", totalSlots: 10, completedCount: 4 };
  const none = { items: [] };
  await open({
    "/publisher/tasks": {
      items: [
        { id: "old", status: "violated", createdAt: "2026-08-01" },
        { id: "new", status: "violated", createdAt: "2026-08-02" },
        { id: "on", title: "注册", createdAt: "2026-08-03", ...running },
      ],
    },
    "/publisher/tasks/old/applications": none,
    "/publisher/tasks/new/applications": none,
    "/publisher/tasks/on/applications": {
      items: [signUp, { ...signUp, id: "s2", proofFiles: [{ fileId: "f" }] }],
    },
    "/publisher/tasks/old/violation": {
      case: { status: "reviewing", fund_status: "frozen" },
      submissions: [{ id: "r", submission_type: "rectify", status: "submitted" }],
    },
    "/blacklist": { items: ["2026-08-01", "2026-08-02"].map((createdAt) => ({ id: createdAt, createdAt })) },
  });
  const tasks = (await api("GET /publisher/tasks")).items;
  // "reviewing" and "frozen" are not among the known words, so they become the fallbacks "open"
  // and "platform_reviewing". The task "new" has no answer for its case at all and gets the same
  // values.
  const takedown = {
    reason: "平台检测到任务内容违反发布规范",
    status: "open",
    fundStatus: "platform_reviewing",
  };
  expect(tasks).toMatchObject([
    { id: "on" },
    { id: "new", violation: { case: takedown, submissions: [] } },
    { violation: { case: takedown, submissions: [{ submissionType: "remediation", status: "pending" }] } },
  ]);
  // Six of ten slots are open at 200 cents each, so 1200 of the 2000 are left and 800 are used.
  // The fee is used in proportion, 120 of 300. Of 2300 in all, 800, 120 and the refunded 500 go
  // off, leaving 880.
  expect(tasks.map((task) => unusedFunds(task).totalCents)).toEqual([880, 0, 0]);
  // The first sign-up has no number and takes its id, and its picture named in the payload turns
  // into a file. The second already has a file, so the names in its payload are dropped.
  expect((await api("GET /publisher/applications")).items).toMatchObject([
    {
      orderNo: "s1",
      taskSnapshot: { title: "注册" },
      proofFiles: [{}],
      payload: { stepValues: [{ value: "138****5678、138123456789" }], proofs },
    },
    { proofFiles: [{ fileId: "f" }], payload: { proofs: [] } },
  ]);
  const barred = { publicId: "------", displayName: "用户" };
  expect((await api("GET /blacklist")).items).toMatchObject([{ ...barred, id: "2026-08-02" }, barred]);

  // %E8 alone is an incomplete UTF-8 sequence and cannot be decoded, so the name has to come from
  // the plain filename.
  const headers = { "Content-Disposition": `attachment; filename*=UTF-8''%E8; filename="orders.xls"` };
  vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response("", { headers }));
  expect((await fetchFile("https://its/export")).name).toBe("orders.xls");
});
