/*
 * Makes data copies through the HTTP routes of a test server and checks what is in them, who may
 * fetch them, how long they last and how many a day allows. The tests share one server, database
 * and clock. A clock set in one test stays set for the next, so the last test begins by setting
 * its own.
 */
import { buffer } from "node:stream/consumers";
import { gunzipSync } from "node:zlib";
import { and, eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { addHours } from "../../rules/deadlines";
import { clock, setClock } from "../base/clock";
import { only } from "../database/connection";
import { files, notices } from "../database/schema";
import { deleteUnusedFiles } from "../files/unused-files";
import { twoLives, write } from "../testing/privacy";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();
const { db } = server;
const { storage } = server.app;

/**
 * Gives the path at which the new copy can be fetched, not the copy.
 */
const makeCopy = async (user: TestUser) =>
  `/account/data-exports/${(await write(user, "POST", "/account/data-exports", { format: "json" })).export.id}`;
const copyFilesOf = ({ id }: TestUser) =>
  db
    .select()
    .from(files)
    .where(and(eq(files.ownerId, id), eq(files.purpose, "export")));

test("a copy holds all that its owner has written, no secret, and of others only the number", async () => {
  const { worker, publisher, staff, reasonForBarring } = await twoLives(server);
  for (const [owner, other] of [
    [worker, publisher],
    [publisher, worker],
  ] as const) {
    const reply = await owner.ask("GET", await makeCopy(owner));
    const isIn = (text: string) => reply.body.includes(text);
    expect([...owner.words, ...owner.names].filter((text) => !isIn(text))).toEqual([]);
    // The reason is written about the worker, yet it belongs in the publisher's copy alone.
    expect(isIn(reasonForBarring)).toBe(owner === publisher);
    const foreign = [...other.words, ...other.names, ...other.secrets, other.id, staff.id];
    expect([...owner.secrets, owner.token, ...foreign].filter(isIn)).toEqual([]);
    expect(reply.json().data.money.withdrawals).toHaveLength(2);
  }
});

test("a long list is copied whole; the copy rests unreadable, for its owner alone and for a day", async () => {
  const [user, stranger] = [await server.newUser(), await server.newUser()];
  // With the welcome, they fill the last batch exactly.
  const many = Array.from({ length: 999 }, () => ({
    userId: user.id,
    type: "system" as const,
    title: "通知",
  }));
  await db.insert(notices).values(many);
  const path = await makeCopy(user);
  // 999 notices and the welcome make 1000, two full batches of 500. The third fetch brings no row
  // and must end the list without a stray comma.
  expect((await user.ask("GET", path)).json().data.account.notifications).toHaveLength(1000);
  expect((await stranger.ask("GET", path)).statusCode).toBe(404);
  const { storageKey } = await only(copyFilesOf(user));
  const stored = await buffer(storage.stream(storageKey));
  // The compressed bytes were encrypted before they were stored, so unpacking them directly fails.
  expect(() => gunzipSync(stored)).toThrow();

  setClock(addHours(clock.now(), 24.1));
  expect((await user.ask("GET", path)).statusCode).toBe(404);
  expect((await user.ask("GET", "/account/privacy")).json().dataExports).toEqual([]);
  await deleteUnusedFiles(storage)(db);
  expect(await storage.size(storageKey)).toBeNull();
});

test("three copies a day, also when asked for at once; a repetition is none", async () => {
  // This is noon in China, so the requests below fall on one Chinese day.
  setClock(new Date("2031-03-01T04:00:00Z"));
  const user = await server.newUser();
  const ask = (idempotencyKey: string) =>
    user.ask("POST", "/account/data-exports", { format: "json", idempotencyKey });
  const first = await ask("first");
  const replies = await Promise.all(["a", "b", "c", "d"].map(ask));
  // One copy is made already, so two of these four still fit within the limit of three.
  expect(replies.map((reply) => reply.statusCode).sort()).toEqual([200, 200, 429, 429]);
  // The limit is reached by now, but a known key gets its first reply again.
  expect((await ask("first")).json()).toEqual(first.json());
  expect(await copyFilesOf(user)).toHaveLength(3);
});
