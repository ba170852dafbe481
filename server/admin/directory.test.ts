/*
 * Tests the administrators' side through HTTP requests: dashboard, searches, ledger, dispositions,
 * notices and review queues. The tests share one server and one administrator, and what they
 * create stays. The first test expects exact totals for the whole server, so it has to run before
 * the others add to them; later ones look for their own ids or filter foreign rows out. Helpers
 * create the people, tasks and payments, and the assertions read the answers.
 */
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { chinaDay, startOfChinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import { taskDisplayNo } from "../../rules/task-number";
import { hashPassword } from "../account/passwords";
import { setClock } from "../base/clock";
import { encrypt } from "../base/secrets";
import { identityChecks, payoutBindings } from "../database/schema";
import { verify } from "../testing/identity";
import { newPayee } from "../testing/money";
import { newDraft, newListing } from "../testing/publisher";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const admin = await server.newUser({ role: "admin" });

/**
 * Gives back the parsed body without looking at the status, so tests of refusals call ask
 * themselves.
 */
const get = async (path: string, asker = admin) => (await asker.ask("GET", `/admin${path}`)).json();

/**
 * A new idempotency key for each call keeps a repeated action from passing for a retry of the
 * first. Fields in more override the defaults.
 */
async function dispose(actor: TestUser, { id }: TestUser, action: string, more = {}) {
  const body = { userId: id, action, reason: "多次违规", idempotencyKey: randomUUID(), ...more };
  return (await actor.ask("POST", "/admin/violations", body)).statusCode;
}

test("the overview counts by China's days, and money as the wallets hold it", async () => {
  const today = startOfChinaDay(new Date());
  // 0.01 hours are 36 seconds: the first approval falls just before midnight in China, the second
  // just after it. A count by another time zone's days would put both on one day.
  setClock(addHours(today, -0.01));
  const listing = await newListing(server);
  await listing.order("submit", "approve");
  setClock(addHours(today, 0.01));
  await listing.order("submit", "approve");
  await listing.order("submit");
  await (await newDraft(server)).submit();
  // Of the payee's 50_00, 20_00 is asked for and held back, which leaves the 30_00 in the wallet
  // sum below.
  await (await newPayee(server, { incomeCents: 50_00 })).withdraw("income", "20");

  const { metrics, queues, trends } = await get("/dashboard/overview?days=7");
  expect(trends).toHaveLength(7);
  // The last two of the seven days are yesterday and today. Each has one new task, the listing and
  // then the submitted draft, and one approval.
  expect(trends.slice(-2)).toMatchObject([
    { newUsers: 3, newTasks: 1, approvedApplications: 1 },
    { date: chinaDay(today), newTasks: 1, approvedApplications: 1 },
  ]);
  expect(queues).toMatchObject({ taskReviews: 1, withdrawals: 1, appeals: 0 });
  // The two approvals lie on different days but in the same period; the third submission is the
  // one still pending.
  expect(metrics.applications).toEqual({ pendingReview: 1, approvedInPeriod: 2 });
  expect(metrics.finance).toMatchObject({
    walletBalanceCents: 2 * 77_00 + 2 * 1_80 + 30_00,
    pendingWithdrawalCents: 20_00,
    platformRevenueMicrosInPeriod: "1000000",
  });
});

test("a task is found by id, number, title and publisher, its case by its number; no phone comes with them", async () => {
  const { id, publisher, order } = await newListing(server, { title: "独一无二的标题" });
  await order("submit");
  // This second sign-up is not submitted, so the task counts two applications and one pending.
  const { orderNo } = await (await order()).own();
  for (const q of [id, taskDisplayNo(id), "无二的", publisher.publicId, orderNo]) {
    expect((await get(`/tasks?q=${q}`)).items).toMatchObject([
      { id, applicationCount: 2, pendingApplicationCount: 1 },
    ]);
  }
  // Part of an id finds nothing, and must give an empty list where a malformed id might make the
  // query fail.
  expect(await get(`/tasks?q=${id.slice(0, 20)}`)).toEqual({ items: [], total: 0 });
  const charges = { code: "OUTSIDE", reason: "站外交易", penalty: "下架", canRectify: true };
  // Opens the case that the search by the publisher's number has to find along with him and his
  // task.
  await admin.ask("POST", `/admin/tasks/${id}/violation`, { ...charges, idempotencyKey: randomUUID() });
  const { total, groups } = await get(`/search?q=${publisher.publicId}`);
  expect(total).toBe(3);
  // The internal id must lead to the same groups as the public number.
  expect((await get(`/search?q=${publisher.id}`)).groups).toEqual(groups);
  // Such a name could be given in the first release.
  await server.newUser({ displayName: `小榕${publisher.publicId}` });
  // Another user whose display name contains the number must not turn up beside its owner.
  expect((await get(`/search?q=${publisher.publicId}`)).groups.users).toEqual(groups.users);
  // The users group does carry the phone, which supplies the value that the other two groups must
  // not contain.
  expect(JSON.stringify([groups.tasks, groups.violationCases])).not.toContain(groups.users[0].phone);
  expect((await get(`/search?q=${groups.violationCases[0].caseNo}`)).groups.violationCases).toHaveLength(1);
});

test("the books name a task and a sign-up by their numbers, and find them by those", async () => {
  const { id, order } = await newListing(server);
  await order("submit", "approve");
  const { items } = await get(`/finance/platform-revenue?taskId=${taskDisplayNo(id)}`);
  const booked = { taskId: id, orderNo: expect.stringMatching(/^\d{14}$/) };
  // Matching against an array also checks its length, so the task must have exactly two revenue
  // entries.
  expect(items).toMatchObject([booked, booked]);
  const entries = (await get(`/finance/ledger?q=${taskDisplayNo(id)}`)).items;
  // The set reduces the entries to their distinct tasks: however many there are, none may belong
  // to another task.
  expect(new Set(entries.map(({ taskId }: typeof booked) => taskId))).toEqual(new Set([id]));
  // One ledger entry with the sign-up's number is enough, as an entry need not belong to a
  // sign-up.
  expect(entries).toContainEqual(expect.objectContaining({ orderNo: items[0].orderNo }));
});

test("people are found by numbers as phones copy them, and by their identity; payments by their references", async () => {
  const user = await server.newUser({ phone: "13900001234" });
  await verify(user, { idNumber: "11010119900101999X" });
  // The number comes with country code and spaces, the public id with a label or a prefix, and the
  // identity number with a small x where a capital was registered. Encoding is needed because a
  // bare plus sign in a query string is read as a space.
  for (const q of [
    "+86 139 0000 1234",
    `账号 ID：${user.publicId}`,
    `用户${user.publicId}`,
    "11010119900101999x",
  ])
    expect((await get(`/users?q=${encodeURIComponent(q)}`)).items, q).toMatchObject([{ id: user.id }]);

  const payee = await newPayee(server, { incomeCents: 50_00 });
  const { id } = (await payee.withdraw("income", "20")).json().withdrawal;
  const paid = { decision: "mark_paid", providerReference: "2026123000001234" };
  await admin.ask("POST", `/admin/withdrawals/${id}/review`, paid);
  const { items } = await get(`/finance/ledger?q=${paid.providerReference}`);
  // The freeze was booked before the payment had a reference, yet the reference must find both
  // entries, the later one first.
  expect(items).toMatchObject([{ kind: "withdrawal_paid" }, { kind: "withdrawal_freeze" }]);
});

test("a ban ends every session for good; nobody disposes of himself, and of two who ban each other one stays", async () => {
  // Kept in variables because the login below needs the plain password that belongs to the stored
  // hash.
  const [phone, password] = ["13700000001", "rongfan-2026"];
  const [user, colleague, rival] = [
    await server.newUser({ phone, passwordHash: await hashPassword(password) }),
    await server.newUser({ role: "admin" }),
    await server.newUser({ role: "admin" }),
  ];
  // The calls run one after the other: he cannot warn himself, a score adjustment without a value
  // is invalid, and the ban succeeds.
  expect([
    await dispose(admin, admin, "warn"),
    await dispose(admin, user, "score_adjust"),
    await dispose(admin, user, "ban"),
  ]).toEqual([409, 400, 200]);
  expect((await user.ask("GET", "/auth/me")).json().error).toMatchObject({
    code: "UNAUTHORIZED",
    message: expect.stringContaining("账号已停用"),
  });
  // The password is right, so the refusal comes from the state of the account.
  expect((await server.ask("POST", "/auth/login", { phone, password })).json().error).toMatchObject({
    code: "ACCOUNT_DISABLED",
    message: expect.stringMatching(/^账号已停用（原因：多次违规）。余额保留。.*请联系榕帆客服$/),
  });
  // Whoever takes his own suspension back must not lift a colleague's ban beneath it.
  expect(await dispose(colleague, user, "suspend")).toBe(409);
  expect(await dispose(admin, user, "restore")).toBe(200);
  // Restoring the account does not revive the session that the ban ended; he has to sign in again.
  expect((await user.ask("GET", "/auth/me")).statusCode).toBe(401);
  // The newest comes first, and the refused suspension has left no entry.
  expect(await get(`/users/${user.id}`)).toMatchObject({
    user: { status: "active" },
    recentViolations: [{ action: "restore" }, { action: "ban" }],
  });
  // Sent at the same time, so either may win; the test asks just that exactly one succeeds.
  const both = await Promise.all([dispose(colleague, rival, "ban"), dispose(rival, colleague, "ban")]);
  expect(both.filter((status) => status === 200)).toHaveLength(1);
});

test("each administrator reads his own notices, apart from those he gets as a user", async () => {
  // Both exist before the withdrawal, so each gets a notice of his own about it.
  const [one, other] = [await server.newUser({ role: "admin" }), await server.newUser({ role: "admin" })];
  await (await newPayee(server, { incomeCents: 50_00 })).withdraw("income", "20");
  const [{ id }] = (await get("/notifications?entityType=withdrawal", one)).items;
  expect((await get("/notifications?entityType=report", one)).items).toEqual([]);
  // The same account asks the user's endpoint here, where the administrator's notice must not
  // appear.
  expect((await one.ask("GET", "/notifications")).json().items).toEqual([]);
  // A colleague's notice is answered as if it did not exist.
  expect((await other.ask("POST", `/admin/notifications/${id}/read`)).statusCode).toBe(404);
  await one.ask("POST", `/admin/notifications/${id}/read`);
  // Reading by one leaves the other's count at one.
  expect([
    await get("/notifications/unread-count", one),
    await get("/notifications/unread-count", other),
  ]).toEqual([{ count: 0 }, { count: 1 }]);
});

test("what a disabled account waits for holds up nobody else's decision", async () => {
  // Created and queued first, so that he stands ahead of the other until he is suspended.
  const disabled = await newPayee(server, { incomeCents: 50_00 });
  const honest = await newPayee(server, { incomeCents: 50_00 });
  // One encrypted value fills several fields, since the test looks at the order of the queues and
  // not at their contents.
  const encrypted = encrypt("110101199001010011", server.settings);
  // Puts one entry for each of the two into each of the four queues.
  for (const { id: userId, bindingId, withdraw } of [disabled, honest]) {
    await withdraw("income", "20");
    await server.publish({ publisherId: userId, status: "platform_review" });
    await server.db.update(payoutBindings).set({ status: "pending" }).where(eq(payoutBindings.id, bindingId));
    const check = { userId, provider: "stand-in", nameEnc: encrypted, numberEnc: encrypted };
    await server.db.insert(identityChecks).values({ ...check, identityDigest: encrypted });
  }
  const queues = [
    "/tasks/review-queue",
    "/withdrawals",
    "/identity-verifications?status=pending",
    "/bindings?status=pending",
  ];
  type Item = Partial<Record<"user" | "publisher", TestUser>>;
  const ownersIn = async (path: string) => {
    // Some queues name the person as user, others as publisher.
    const owners = (await get(path)).items.map(({ user, publisher }: Item) => (user ?? publisher)?.publicId);
    // Leaves out what earlier tests have put into the same queues.
    return owners.filter((owner: string) => [disabled.publicId, honest.publicId].includes(owner));
  };
  const orders = () => Promise.all(queues.map(ownersIn));
  // The order before the suspension is checked too; without that, the reversed order below would
  // prove nothing.
  expect(await orders()).toEqual(queues.map(() => [disabled.publicId, honest.publicId]));
  await dispose(admin, disabled, "suspend");
  // The disabled account moves behind the other but stays in the queue.
  expect(await orders()).toEqual(queues.map(() => [honest.publicId, disabled.publicId]));
});
