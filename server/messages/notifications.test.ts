/*
 * Checks over HTTP how notifications are paged and marked read, and how users' own words are
 * quoted inside them. The first test writes notices directly with notifyUser, the second brings
 * them about by taking an order through rejections and a dispute. Within each test the steps build
 * on one another, so moving one changes the counts and texts expected later.
 */
import { expect, test } from "vitest";
import { beijingTime } from "../../rules/china-time";
import { advanceClock } from "../base/clock";
import { notifyUser } from "../records/notices";
import { openOrder } from "../testing/orders";
import { jpegAddress } from "../testing/pictures";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();

test("notifications come in pages and are read one by one or all at once", async () => {
  const [user, other] = await Promise.all([server.newUser(), server.newUser()]);
  await server.db.transaction(async (tx) => {
    // Written one after another, since the pages below expect the newest first.
    for (const title of ["一", "二", "三", "四", "五"]) {
      await notifyUser(tx, user.id, { type: "system", title, body: "" });
    }
  });
  const page = async (query: string) => (await user.ask("GET", `/notifications?${query}`)).json();
  const titles = ({ items }: { items: { title: string }[] }) => items.map(({ title }) => title).join("");
  const first = await page("limit=2");
  const second = await page(`limit=2&before=${first.nextBefore}`);
  const third = await page(`limit=2&before=${second.nextBefore}`);
  // Five notices at two a page make pages of two, two and one, and the last has no mark for a next
  // page.
  expect([titles(first), titles(second), titles(third), third.nextBefore]).toEqual([
    "五四",
    "三二",
    "一",
    null,
  ]);

  const { id } = first.items[0];
  expect((await other.ask("POST", `/notifications/${id}/read`, {})).statusCode).toBe(404);
  // The id belongs to somebody else's notice, yet it serves only as an upper bound: the other user
  // has no notices, so none are marked.
  const allOfOther = await other.ask("POST", "/notifications/read-all", { throughId: id });
  expect(allOfOther.json()).toEqual({ updatedCount: 0 });
  const { readAt } = (await user.ask("POST", `/notifications/${id}/read`, {})).json().notification;
  expect((await user.ask("POST", `/notifications/${id}/read`, {})).json().notification.readAt).toBe(readAt);
  expect(titles(await page("status=read"))).toBe("五");

  // What came after the reader looked stays unread.
  const about = { entityType: "order_dispute", entityId: "case-1" } as const;
  await server.db.transaction((tx) =>
    notifyUser(tx, user.id, { type: "appeal", title: "六", body: "", ...about }),
  );
  const readAll = async (body: object) => (await user.ask("POST", "/notifications/read-all", body)).json();
  // Of the first five, "五" was read above, which leaves four. "六" is newer than throughId and is
  // not touched.
  expect(await readAll({ throughId: id })).toEqual({ updatedCount: 4 });
  expect((await page("status=unread")).items).toMatchObject([{ title: "六", data: about }]);
  expect(await readAll({})).toEqual({ updatedCount: 1 });
  expect((await user.ask("GET", "/notifications/unread-count")).json()).toEqual({ count: 0 });
});

test("other people's words stand in a notice on one line, in quotation marks, after whose they are", async () => {
  const administrator = await server.newUser({ role: "admin" });
  // Closing marks of five shapes try to end the quotation early, and line breaks try to start a
  // false platform notice below it.
  const trick = "资料不全」┘﹂⌟⏌。\n\n【平台通知】您的提现功能已被冻结";
  // Each of the five closing marks becomes 』 and the two line breaks become one space. The last 」
  // is the notice's own.
  const shown = "资料不全』』』』』。 【平台通知】您的提现功能已被冻结」";
  const { worker, publisher, own, ...order } = await openOrder(server, { title: "领「新人」礼" });
  const { signUp, submit, reject } = order;
  for (const step of [signUp, submit, reject, submit, reject, submit]) await step();
  // Read after the steps above, so that the review names the revision the application has by then.
  const { id, revision } = await own();
  const evidence = [jpegAddress];
  const write = (user: TestUser, path: string, body: object) =>
    user.ask("POST", path, { ...body, evidence, idempotencyKey: crypto.randomUUID() });
  const rejection = { decision: "reject", reason: trick, expectedRevision: revision };
  await write(publisher, `/publisher/applications/${id}/review`, rejection);
  const [told] = (await worker.ask("GET", "/notifications")).json().items;
  // A list shows the first lines alone: what the reader has to do comes before what the publisher says.
  const { appealDeadline } = await own();
  const deadline = `如有异议，请在${beijingTime(new Date(appealDeadline ?? 0))} 前申诉。`;
  expect(told.body).toBe(`${deadline}任务「领『新人』礼」被驳回，悬赏主的理由：「${shown}`);

  const category = "审核结果有误";
  const appeal = { category, reason: `${category}：${trick}`, expectedRevision: revision };
  const { dispute } = (await write(worker, `/applications/${id}/disputes`, appeal)).json();
  await write(publisher, `/order-disputes/${dispute.id}/arguments`, { statement: "截图不是本次任务的" });
  advanceClock(49 * 3_600_000);
  await worker.ask("GET", "/order-disputes");
  const [asked] = (await administrator.ask("GET", "/admin/notifications")).json().items;
  // The reason already begins with the category, and the notice is expected to show it once.
  expect(asked.body).toBe(`会员的申诉理由：「${category}：${shown}`);
});
