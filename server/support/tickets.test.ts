/*
 * Plays support tickets through over HTTP, as the user who asks and as the staff who answer, and
 * checks what either side then sees. Nearly all tests begin with openTicket, whose helpers read
 * the ticket's present version before a write, so that a test names a version just where versions
 * are its subject. Server, database, clock and one staff member are shared by the whole run. The
 * clock is moved forward and not set back here, so tests reckon in hours from its present time.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { FilePurpose } from "../../contract/files";
import { addHours } from "../../rules/deadlines";
import { advanceClock, clock, setClock } from "../base/clock";
import { newId } from "../base/ids";
import { messages, notices, versions } from "../database/schema";
import { bytesOf, upload } from "../testing/pictures";
import { newPromoter } from "../testing/promotion";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const staff = await server.newUser({ role: "admin" });

const question = { category: "withdrawal", subject: "提现没有到账", message: "昨天的提现还没有到账" };

/**
 * Opens a ticket for the given owner, or for a new user, and returns its reads and writes bound to
 * that ticket. What is in `more` overrides the usual question, and a fresh clientRequestId makes
 * repeated calls open separate tickets.
 */
async function openTicket(more = {}, owner?: TestUser) {
  const user = owner ?? (await server.newUser());
  const body = { ...question, clientRequestId: randomUUID(), ...more };
  const { id, ticketNo } = (await user.ask("POST", "/support/tickets", body)).json().ticket;
  const own = async () => (await user.ask("GET", `/support/tickets/${id}`)).json();
  // The version is read through the owner's view even when the staff write, just before the
  // request goes out. The body is spread last, so a test can put a stale expectedVersion in place
  // of the current one. Both keys are new on each call: calling twice is therefore not the same
  // request sent twice.
  const writer = (who: TestUser, base: string) => async (path: string, body: object) => {
    const key = randomUUID();
    const usual = {
      expectedVersion: (await own()).ticket.version,
      clientRequestId: key,
      idempotencyKey: key,
    };
    return who.ask("POST", `${base}/${id}/${path}`, { ...usual, ...body });
  };
  const asStaff = writer(staff, "/admin/support/tickets");
  return {
    user,
    id,
    ticketNo,
    own,
    whole: async () => (await staff.ask("GET", `/admin/support/tickets/${id}`)).json(),
    asUser: writer(user, "/support/tickets"),
    asStaff,
    // The resolution goes along with any status, not just with "resolved", and `more` can replace
    // it or the priority.
    setStatus: (status: string, more = {}) =>
      asStaff("status", { status, priority: "normal", resolution: "已补发", reason: "已核实", ...more }),
  };
}

/**
 * The upload has to be confirmed before its id is handed on as an attachment. The purpose is a
 * parameter because a picture uploaded for something else must be refused on a ticket.
 */
async function picture(user: TestUser, purpose: FilePurpose = "support_attachment") {
  const { fileId, confirm } = await upload(user, purpose, "image/png", bytesOf("image/png"));
  await confirm();
  return fileId;
}

test("a ticket goes to and fro with its picture; notes stay among the staff, and every step is on record", async () => {
  const { user, buy } = await newPromoter(server);
  const attachments = [await picture(user)];
  const { id, own, whole, asUser, asStaff, setStatus } = await openTicket({ attachments }, user);
  const waiting = async () => (await staff.read("/admin/dashboard/overview")).queues.tickets;
  // An internal note leaves the ticket open and still waiting in the staff's queue; the public
  // answer two steps on takes it out. The exact 1 and 0 presuppose that no other ticket is waiting
  // at this point.
  await asStaff("messages", { message: "先查一下渠道", internal: true });
  expect((await own()).ticket.status).toBe("open");
  expect(await waiting()).toBe(1);
  await asStaff("messages", { message: "正在为你核实", internal: false });
  expect(await waiting()).toBe(0);
  await asStaff("assign", { assigneeId: staff.id, reason: "我来跟进" });
  await setStatus("resolved");
  await asUser("rating", { rating: 4, comment: "很快" });

  // The owner asks for the notes outright and still gets three messages without one. The version
  // counts the note all the same: 1 at opening, then note, answer, assignment, status and rating
  // make 6. The resolution given with the status has become a message of its own.
  const { ticket, messages } = await user.read(`/support/tickets/${id}?withNotes=1`);
  expect(ticket).toMatchObject({
    status: "resolved",
    resolution: "已补发",
    satisfactionRating: 4,
    version: 6,
  });
  expect(messages).toMatchObject([
    { author: { role: "user" }, content: question.message },
    { author: { role: "admin" }, content: "正在为你核实" },
    { author: { role: "admin" }, content: "已补发" },
  ]);
  // The attachment comes as a full address, of which the injected request needs just the path. No
  // user's session goes with it.
  const seen = await server.app.inject({ url: new URL(messages[0].attachments[0]).pathname });
  expect(seen.rawPayload).toEqual(bytesOf("image/png"));
  // Newest first, and two in all: neither the note nor the assignment told the user anything.
  expect((await user.ask("GET", "/notifications")).json().items).toMatchObject(
    ["工单状态更新：已解决", "客服回复了你的工单"].map((title) => ({ title, data: { entityId: id } })),
  );

  // The membership is bought after the last write to the ticket, yet the staff see
  // dedicatedService on it.
  await buy("membership-yearly");
  const forStaff = await whole();
  expect(forStaff.messages[1]).toMatchObject({ type: "internal_note", content: "先查一下渠道" });
  expect(forStaff.ticket).toMatchObject({
    assignee: { id: staff.id },
    ratingComment: "很快",
    dedicatedService: true,
  });
  // Six events, oldest first: opening, note, answer, assignment, status, rating. They name their
  // actors by publicId, where the assignee above is given by id.
  expect(forStaff.events).toMatchObject(
    [user, staff, staff, staff, staff, user].map(({ publicId }) => ({ actor: { publicId } })),
  );
  expect(await server.db.select().from(notices)).toContainEqual(
    expect.objectContaining({ userId: staff.id, channel: "admin", entityId: id }),
  );
});

// Seven days are 168 hours, and the last moment is outside: after 167 hours an answer reopens a
// resolved ticket, at 168 it meets a closed one. Closing is for tickets still running, so a
// resolved one refuses it, while a rating needs a ticket that is resolved or closed.
test.each([
  { from: "open", act: "messages", code: 200, to: "open" },
  { from: "waiting_user", act: "messages", code: 200, to: "in_progress" },
  { from: "resolved", hoursLater: 167, act: "messages", code: 200, to: "in_progress" },
  { from: "resolved", hoursLater: 168, act: "messages", code: 409, to: "closed" },
  { from: "waiting_user", act: "close", code: 200, to: "closed" },
  { from: "resolved", act: "close", code: 409, to: "resolved" },
  { from: "in_progress", act: "rating", code: 409, to: "in_progress" },
  { from: "closed", act: "rating", code: 200, to: "closed" },
])("$act on a ticket that is $from answers $code", async ({ from, hoursLater = 0, act, code, to }) => {
  const { user, id, own, setStatus } = await openTicket();
  await setStatus(from);
  setClock(addHours(clock.now(), hoursLater));
  // One body serves all three actions. Opening made version 1 and setStatus version 2, even where
  // the status set was the one it had.
  const body = { message: "还有问题", rating: 5, expectedVersion: 2, clientRequestId: "1" };
  expect((await user.ask("POST", `/support/tickets/${id}/${act}`, body)).statusCode).toBe(code);
  expect((await own()).ticket.status).toBe(to);
});

test.each(["closed", "resolved"])(
  "the staff write once more on a ticket that is %s: its user has seven days to answer",
  async (status) => {
    // An answer by the staff turns a closed ticket back to resolved and starts the seven days
    // afresh. The user writes 167 + 167 = 334 hours after the first status, far beyond 168, so his
    // 200 shows that the time runs from the staff's message.
    const { own, asUser, asStaff, setStatus } = await openTicket();
    await setStatus(status);
    setClock(addHours(clock.now(), 167));
    await asStaff("messages", { message: "渠道已补发，请查收", internal: false });
    expect((await own()).ticket.status).toBe("resolved");
    setClock(addHours(clock.now(), 167));
    expect((await asUser("messages", { message: "收到了，谢谢" })).statusCode).toBe(200);
    expect((await own()).ticket.status).toBe("in_progress");
  },
);

test("a corrected solution reaches the user anew, and one that is taken back is not told again", async () => {
  const { user, own, setStatus } = await openTicket();
  // Newest first, as the expectations below rely on.
  const told = async () =>
    (await user.read("/notifications")).items.map(({ body }: { body: string }) => body);
  await setStatus("resolved", { resolution: "不能退款" });
  setClock(addHours(clock.now(), 167));
  await setStatus("resolved", { resolution: "已退款" });
  // The same solution with another priority must not be told again, so exactly two notices are
  // expected after three calls.
  await setStatus("resolved", { resolution: "已退款", priority: "high" });
  expect(await told()).toEqual([expect.stringContaining("已退款"), expect.stringContaining("不能退款")]);
  setClock(addHours(clock.now(), 167));
  // The console's form holds the solution in force, and sends it along.
  await setStatus("in_progress", { resolution: "已退款" });
  // Leaving "resolved" empties the resolution, although the request carried one.
  const { ticket, messages } = await own();
  expect(ticket).toMatchObject({ status: "in_progress", resolution: "" });
  // A moment ago the newest notice held this solution, so the check passes only if going back to
  // work sent a notice of its own, without it.
  expect((await told())[0]).not.toContain("已退款");
  // What was told stays to be read.
  expect(messages.slice(1)).toMatchObject([{ content: "不能退款" }, { content: "已退款" }]);
});

test("a write against an older version is refused, but the repetition of one that arrived is not", async () => {
  const { asUser, asStaff } = await openTicket();
  await asUser("messages", { message: "补充一下" });
  // Version 1 is out of date because the message above made it 2. The one body has what both
  // closing and a staff message need.
  const stale = { expectedVersion: 1, message: "你好", internal: false };
  for (const reply of [await asUser("close", stale), await asStaff("messages", stale)]) {
    expect(reply.json().error.code).toBe("SUPPORT_TICKET_VERSION_CONFLICT");
  }
  // Closing turns version 2 into 3, and rating turns 3 into 4. The second close and the second
  // rate(3) carry an outdated version and, through asUser, new keys, yet get 200: they are known
  // by asking for what is already so. rate(5) asks for something else at the same old version and
  // gets 409.
  const close = () => asUser("close", { expectedVersion: 2 });
  const rate = (rating: number) => asUser("rating", { rating, expectedVersion: 3 });
  const replies = [await close(), await close(), await rate(3), await rate(3), await rate(5)];
  expect(replies.map(({ statusCode }) => statusCode)).toEqual([200, 200, 200, 200, 409]);
});

test("what may not be is refused and changes nothing", async () => {
  const { user, own, asUser, asStaff, setStatus } = await openTicket();
  // In order: a picture of somebody else, one's own picture uploaded for another purpose, a
  // resolution of blanks, an assignee who is not staff, and one who does not exist.
  const replies = [
    await asUser("messages", { message: "看图", attachments: [await picture(staff)] }),
    await asUser("messages", { message: "看图", attachments: [await picture(user, "task_proof")] }),
    await setStatus("resolved", { resolution: " " }),
    await asStaff("assign", { assigneeId: user.id, reason: "转交" }),
    await asStaff("assign", { assigneeId: "nobody", reason: "转交" }),
  ];
  expect(replies.map(({ statusCode }) => statusCode)).toEqual([400, 400, 400, 400, 400]);
  // An accepted write would have raised the version, so 1 proves that none of the five left a
  // trace.
  expect((await own()).ticket.version).toBe(1);
});

test("a long ticket opens with its newest messages and their events, and the older ones follow", async () => {
  const { user, id, own, whole, asUser } = await openTicket();
  const author = { threadType: "ticket", threadId: id, authorId: user.id, type: "user_message" } as const;
  const texts = Array.from({ length: 199 }, (_, number) => `第${number}条`);
  // Written straight to the database, these 199 messages leave no events behind, so the events
  // expected below are just those of the opening and of the one message sent over HTTP.
  for (const content of texts)
    await server.db.insert(messages).values({ ...author, id: newId(), content, createdAt: clock.now() });
  // One second more puts the last message after the inserted ones.
  advanceClock(1000);
  await asUser("messages", { message: "最新的" });

  const page = await own();
  // The ticket now has 1 + 199 + 1 = 201 messages. The first page holds the newest 200, in reading
  // order, and leaves the opening question to the next.
  expect(page.messages.map(({ content }: { content: string }) => content)).toEqual([...texts, "最新的"]);
  expect((await whole()).events).toMatchObject([{ action: "support_ticket-message" }]);
  // nextBefore is the cursor to the older page, and null there says that nothing older is left.
  // The opening event comes with the opening message.
  const older = await staff.read(`/admin/support/tickets/${id}?before=${page.nextBefore}`);
  expect(older).toMatchObject({
    messages: [{ content: question.message }],
    nextBefore: null,
    events: [{ action: "support_ticket-open" }],
  });
});

test("a user who has ten running tickets is led back to them", async () => {
  const { user, asUser } = await openTicket();
  // One ticket is open already, so counting from 1 adds nine and makes ten.
  for (let more = 1; more < 10; more++) await openTicket({}, user);
  const another = () => user.ask("POST", "/support/tickets", { ...question, clientRequestId: randomUUID() });
  expect((await another()).json().error.message).toMatch(/^您已有10张工单正在处理，请在原工单中补充说明/);
  // Closing one leaves nine running, which makes room for another.
  await asUser("close", {});
  expect((await another()).statusCode).toBe(200);
});

test("the staff find tickets by every filter, and the figures are those of the period", async () => {
  // Three days on, the one day that the figures cover is clear of tickets opened at the clock's
  // present time.
  setClock(addHours(clock.now(), 24 * 3));
  const user = await server.newUser({ displayName: "找得到的人" });
  const solved = await openTicket({ subject: "到账了100%吗" }, user);
  const urgent = await openTicket({ category: "account" }, user);
  setClock(addHours(clock.now(), 1.5));
  await solved.setStatus("resolved");
  await solved.asUser("rating", { rating: 4 });
  await urgent.setStatus("in_progress", { priority: "urgent" });
  // The assignee is named by publicId here and by id in the first test; the filter below finds him
  // by id.
  await urgent.asStaff("assign", { assigneeId: staff.publicId, reason: "加急" });

  // Results come newest first, so urgent stands before solved. "%25" is an encoded percent sign
  // and must be matched as a character: taken as a wildcard it would find both tickets. An unknown
  // assignee gives an empty list, not an error.
  for (const [query, expected] of [
    [`q=${user.publicId}`, [urgent, solved]],
    ["q=得到的&status=resolved", [solved]],
    [`q=${solved.ticketNo}`, [solved]],
    ["q=%25", [solved]],
    [`priority=urgent&category=account&assigneeId=${staff.id}`, [urgent]],
    ["assigneeId=nobody", []],
  ] as const) {
    const found = (await staff.ask("GET", `/admin/support/tickets?${query}`)).json();
    expect(found, query).toMatchObject({ items: expected.map(({ id }) => ({ id })), total: expected.length });
  }
  // The ticket in progress counts as open, and as escalated through its priority. The other was
  // resolved 1.5 hours after opening, hence 90 minutes.
  expect((await staff.ask("GET", "/admin/support/stats?days=1")).json().metrics).toEqual({
    openCount: 1,
    escalatedOpenCount: 1,
    resolvedCount: 1,
    averageResolutionMinutes: 90,
    averageRating: 4,
  });
});

test("switched off, support takes no new words from users; all else goes on", async () => {
  const { user, asUser, asStaff } = await openTicket();
  // The new settings take effect at the very instant the clock is set to. Nothing here switches
  // support on again, so a test added after this one must reckon with that.
  const effectiveAt = addHours(clock.now(), 1);
  await server.db
    .insert(versions)
    .values({ type: "system_config", version: 2, effectiveAt, data: { supportEnabled: false } });
  setClock(effectiveAt);
  const replies = [
    await user.ask("POST", "/support/tickets", { ...question, clientRequestId: "off" }),
    await asUser("messages", { message: "在吗" }),
    await asStaff("messages", { message: "在的", internal: false }),
    await asUser("close", {}),
  ];
  expect(replies.map(({ statusCode }) => statusCode)).toEqual([503, 503, 200, 200]);
});
