import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import type { PictureType } from "../../contract/files";
import { advanceClock } from "../clock";
import { files } from "../database/schema";
import { openTestServer } from "../testing";
import { createDownloadLink } from "./downloads";
import { bytesOf, onePixel, upload as uploadFile } from "./picture-testing";
import { storePicture } from "./pictures";
import { deleteUnusedFiles } from "./uploads";

const server = await openTestServer();
const worker = await server.newUser();

const upload = (type: string, bytes: Buffer, sent?: Buffer) =>
  uploadFile(worker, "task_proof", type, bytes, sent);

test.each(Object.keys(onePixel) as PictureType[])(
  "a whole %s is clean, a cut off one is not",
  async (type) => {
    const whole = await upload(type, bytesOf(type));
    const file = { id: whole.fileId, uploadStatus: "uploaded", scanStatus: "clean" };
    expect((await whole.confirm()).json()).toEqual({ file });
    expect((await whole.confirm()).json()).toEqual({ file });
    const cutOff = await upload(type, bytesOf(type).subarray(0, -2));
    expect((await cutOff.confirm()).json().file.scanStatus).toBe("rejected");
  },
);

test.each([
  ["image/png", 16, "0000ffff0000ffff0806000000b605d950"],
  ["image/gif", 6, "ffffffff"],
  ["image/jpeg", 94, "ffffffff"],
  ["image/webp", 21, "ffffff0f"],
] as const)("%s: a few bytes that unfold to a giant picture are refused", async (type, at, size) => {
  const bytes = bytesOf(type);
  bytes.write(size, at, "hex");
  const giant = await upload(type, bytes);
  expect((await giant.confirm()).json().file.scanStatus).toBe("rejected");
});

test("nothing passes for a picture that it is not", async () => {
  const script = await upload("image/png", Buffer.from("<script>alert(1)</script>"));
  expect((await script.confirm()).json().file.scanStatus).toBe("rejected");
  const renamed = await upload("image/jpeg", bytesOf("image/png"));
  expect((await renamed.confirm()).json().file.scanStatus).toBe("rejected");
  const exchanged = await upload("image/png", bytesOf("image/png"), Buffer.from("other"));
  expect(exchanged.content.statusCode).toBe(400);
  expect((await exchanged.confirm()).statusCode).toBe(409);
});

test("a picture of 8 MB fits into its request", async () => {
  const { content } = await upload("image/png", Buffer.alloc(8_388_608, 1));
  expect(content.statusCode).toBe(200);
});

test("a single-use link gives its file to one of two requests, and to none later", async () => {
  const { fileId } = await upload("image/gif", bytesOf("image/gif"));
  const address = await server.db.transaction((tx) =>
    createDownloadLink(tx, fileId, { seconds: 300, downloads: 1 }),
  );
  const ask = () => server.app.inject(address);
  const replies = await Promise.all([ask(), ask(), ask()]);
  expect(replies.map(({ statusCode }) => statusCode).sort()).toEqual([200, 410, 410]);
  const given = replies.find(({ statusCode }) => statusCode === 200);
  expect(given?.rawPayload).toEqual(bytesOf("image/gif"));
  expect(given?.headers).toMatchObject({ "content-type": "image/gif", "x-content-type-options": "nosniff" });

  const lapsing = await server.db.transaction((tx) =>
    createDownloadLink(tx, fileId, { seconds: 300, downloads: null }),
  );
  expect((await server.app.inject(lapsing)).statusCode).toBe(200);
  advanceClock(301_000);
  expect((await server.app.inject(lapsing)).statusCode).toBe(410);
});

test("the picture address opens pictures only, whole or in pieces", async () => {
  const address = await server.db.transaction((tx) =>
    storePicture(tx, server.app.storage, worker.id, bytesOf("image/gif")),
  );
  expect((await server.app.inject(address)).rawPayload).toEqual(bytesOf("image/gif"));
  const piece = await server.app.inject({ url: address, headers: { range: "bytes=0-2" } });
  expect([piece.statusCode, piece.payload]).toEqual([206, "GIF"]);
  const proof = await upload("image/gif", bytesOf("image/gif"));
  expect((await server.ask("GET", `/files/pictures/${proof.fileId}`)).statusCode).toBe(404);
  expect((await server.ask("GET", "/files/pictures/nothing")).statusCode).toBe(404);
});

test("what nobody uses is deleted: unconfirmed after a day, confirmed after a week", async () => {
  const used = await upload("image/png", bytesOf("image/png"));
  const confirmed = await upload("image/png", bytesOf("image/png"));
  const forgotten = await upload("image/png", bytesOf("image/png"));
  await Promise.all([used.confirm(), confirmed.confirm()]);
  await server.db.update(files).set({ usedBy: worker.id }).where(eq(files.id, used.fileId));
  const sweep = deleteUnusedFiles(server.app.storage);
  const left = async () => {
    await sweep(server.db);
    const rows = await server.db.select({ id: files.id }).from(files);
    const ids = new Set<string>(rows.map(({ id }) => id));
    return [used, confirmed, forgotten].map(({ fileId }) => ids.has(fileId));
  };
  expect(await left()).toEqual([true, true, true]);
  advanceClock(25 * 3_600_000);
  expect(await left()).toEqual([true, true, false]);
  advanceClock(7 * 24 * 3_600_000);
  expect(await left()).toEqual([true, false, false]);
});
