import { expect, test } from "vitest";
import { notifyUser } from "../records/notices";
import { openTestServer } from "../testing/server";

const server = await openTestServer();

test("notifications come in pages and are read one by one or all at once", async () => {
  const [user, other] = await Promise.all([server.newUser(), server.newUser()]);
  await server.db.transaction(async (tx) => {
    for (const title of ["一", "二", "三", "四", "五"]) {
      await notifyUser(tx, user.id, { type: "system", title, body: "" });
    }
  });
  const page = async (query: string) => (await user.ask("GET", `/notifications?${query}`)).json();
  const titles = ({ items }: { items: { title: string }[] }) => items.map(({ title }) => title).join("");
  const first = await page("limit=2");
  const second = await page(`limit=2&before=${first.nextBefore}`);
  const third = await page(`limit=2&before=${second.nextBefore}`);
  expect([titles(first), titles(second), titles(third), third.nextBefore]).toEqual([
    "五四",
    "三二",
    "一",
    null,
  ]);

  const { id } = first.items[0];
  expect((await other.ask("POST", `/notifications/${id}/read`, {})).statusCode).toBe(404);
  const allOfOther = await other.ask("POST", "/notifications/read-all", { throughId: id });
  expect(allOfOther.json()).toEqual({ updatedCount: 0 });
  const { readAt } = (await user.ask("POST", `/notifications/${id}/read`, {})).json().notification;
  expect((await user.ask("POST", `/notifications/${id}/read`, {})).json().notification.readAt).toBe(readAt);
  expect(titles(await page("status=read"))).toBe("五");

  // What came after the reader looked stays unread.
  const about = { entityType: "order_dispute", entityId: "case-1" };
  await server.db.transaction((tx) =>
    notifyUser(tx, user.id, { type: "appeal", title: "六", body: "", ...about }),
  );
  const readAll = async (body: object) => (await user.ask("POST", "/notifications/read-all", body)).json();
  expect(await readAll({ throughId: id })).toEqual({ updatedCount: 4 });
  expect((await page("status=unread")).items).toMatchObject([{ title: "六", data: about }]);
  expect(await readAll({})).toEqual({ updatedCount: 1 });
  expect((await user.ask("GET", "/notifications/unread-count")).json()).toEqual({ count: 0 });
});
