/*
 * Sends pictures through the whole upload path of a test server: announced, sent, confirmed. It
 * then follows the stored files into download links, the public picture address and the sweep that
 * deletes unused files. One server and one worker serve all the tests, so the tests count or look
 * up only files whose ids they made themselves. Time passes by moving the clock, not by waiting.
 */
import { eq, inArray } from "drizzle-orm";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import type { PictureType } from "../../contract/files";
import { advanceClock, setClock } from "../base/clock";
import { newId } from "../base/ids";
import { downloadTokens, files } from "../database/schema";
import { picturePath } from "../http/picture-address";
import { bytesOf, upload as uploadFile } from "../testing/pictures";
import { openTestServer } from "../testing/server";
import { createDownloadLinks, createLimitedLink } from "./downloads";
import { storeContent } from "./pictures";
import { deleteUnusedFiles } from "./unused-files";

const server = await openTestServer();
const worker = await server.newUser();

const upload = (type: string, bytes: Buffer, sent?: Buffer) =>
  uploadFile(worker, "task_proof", type, bytes, sent);

const formats = {
  "image/jpeg": "jpeg",
  "image/png": "png",
  "image/gif": "gif",
  "image/webp": "webp",
} as const;

test.each(Object.keys(formats) as PictureType[])(
  "a whole %s is clean, a cut off one is not",
  async (type) => {
    // Noise hardly compresses, so pixel data makes up most of the file and a cut at 80 percent
    // falls inside it. A plain grey square would leave little more than headers.
    const noise = { type: "gaussian", mean: 128, sigma: 60 } as const;
    const picture = sharp({ create: { width: 64, height: 64, channels: 3, background: "grey", noise } });
    const bytes = await picture.toFormat(formats[type]).toBuffer();
    const whole = await upload(type, bytes);
    const file = { id: whole.fileId, uploadStatus: "uploaded", scanStatus: "clean" };
    expect((await whole.confirm()).json()).toEqual({ file });
    // A second confirmation must answer the same. The update then matches no row, because it asks
    // for "pending", and the reply repeats the "clean" that was read.
    expect((await whole.confirm()).json()).toEqual({ file });
    // The shortened bytes are announced with their own size and hash, so receiveContent accepts
    // them as complete. Only decoding finds the damage, and noteArrival writes the verdict that
    // the confirmation reports. A fractional end is rounded down: 1001 bytes give 800.8, which
    // cuts at 800.
    const cutOff = await upload(type, bytes.subarray(0, bytes.length * 0.8));
    expect((await cutOff.confirm()).json().file.scanStatus).toBe("rejected");
  },
);

// Each row gives a type, an offset and the hex digits written there. The bytes are replaced in
// place, so the file stays as small as before and only what it claims about its size changes.
test.each([
  ["image/png", 16, "0000ffff0000ffff0806000000b605d950"],
  ["image/gif", 6, "ffffffff"],
  ["image/jpeg", 94, "ffffffff"],
  ["image/webp", 21, "ffffff0f"],
] as const)("%s: a few bytes that unfold to a giant picture are refused", async (type, at, size) => {
  const bytes = bytesOf(type);
  bytes.write(size, at, "hex");
  // Size and hash are taken after the change, so the refusal cannot come from the comparison with
  // the announcement.
  const giant = await upload(type, bytes);
  expect((await giant.confirm()).json().file.scanStatus).toBe("rejected");
});

test("nothing passes for a picture that it is not", async () => {
  const script = await upload("image/png", Buffer.from("<script>alert(1)</script>"));
  expect((await script.confirm()).json().file.scanStatus).toBe("rejected");
  const beginning = await upload("image/gif", Buffer.from("GIF89a"));
  expect((await beginning.confirm()).json().file.scanStatus).toBe("rejected");
  // This is a sound PNG. It is refused because the type found in its bytes differs from the
  // announced one, before any cleaning is tried.
  const renamed = await upload("image/jpeg", bytesOf("image/png"));
  expect((await renamed.confirm()).json().file.scanStatus).toBe("rejected");
  // All its parts are in order, but the one for the pixels holds none.
  const png = bytesOf("image/png");
  // The first 33 bytes are the PNG signature (8) and the header chunk (25), and the last 12 are
  // the end chunk. The empty pixel chunk goes between them.
  const hollow = await upload(
    "image/png",
    Buffer.concat([png.subarray(0, 33), Buffer.from("000000004944415435af061e", "hex"), png.subarray(-12)]),
  );
  expect((await hollow.confirm()).json().file.scanStatus).toBe("rejected");
  // Here the announcement describes the PNG but other bytes are sent. The 400 is thrown before
  // noteArrival runs, so the row does not become "uploaded".
  const exchanged = await upload("image/png", bytesOf("image/png"), Buffer.from("other"));
  expect(exchanged.content.statusCode).toBe(400);
  const dataUrl = `data:image/png;base64,${png.toString("base64")}`;
  // The right bytes with a wrong token. This reply is not looked at: the 409 below proves that the
  // attempt left the upload unfinished.
  await worker.ask("PUT", `/files/${exchanged.fileId}/content`, { uploadToken: "guessed", dataUrl });
  expect((await exchanged.confirm()).statusCode).toBe(409);
});

test("a picture may be sent for 15 minutes after it was announced", async () => {
  const picture = await upload("image/png", bytesOf("image/png"));
  advanceClock(14 * 60_000);
  // Sending does not use up the token, so the same picture may be sent again while the time lasts.
  expect((await picture.sendAgain()).statusCode).toBe(200);
  // This makes 15 minutes in all. The limit itself is already too late, because the comparison in
  // receiveContent is a strict "less than".
  advanceClock(60_000);
  expect((await picture.sendAgain()).json().error.message).toBe("上传凭证已失效，请重新选择图片");
});

test("a picture of 8 MB fits into its request", async () => {
  // 8,388,608 bytes become 11,184,812 letters of base64, which stays below the 12,000,000 of
  // CONTENT_BODY_BYTES. The bytes are no picture, yet the reply is 200, since that verdict is only
  // told on confirmation.
  const { content } = await upload("image/png", Buffer.alloc(8_388_608, 1));
  expect(content.statusCode).toBe(200);
});

test("a single-use link gives its file to one of two requests, and to none later", async () => {
  const { fileId } = await upload("image/gif", bytesOf("image/gif"));
  const linkFor = (downloads: number) => createLimitedLink(server.db, fileId, { seconds: 300, downloads });
  const address = await linkFor(1);
  const ask = () => server.app.inject(address);
  // The requests run at once and any of them may win, so the codes are sorted before they are
  // compared.
  const replies = await Promise.all([ask(), ask(), ask()]);
  expect(replies.map(({ statusCode }) => statusCode).sort()).toEqual([200, 410, 410]);
  const given = replies.find(({ statusCode }) => statusCode === 200);
  expect(given?.rawPayload).toEqual(bytesOf("image/gif"));
  expect(given?.headers).toMatchObject({ "content-type": "image/gif", "x-content-type-options": "nosniff" });

  // One of the two downloads is still left after the first request, so the 410 can only come from
  // the 300 seconds being over.
  const lapsing = await linkFor(2);
  expect((await server.app.inject(lapsing)).statusCode).toBe(200);
  advanceClock(301_000);
  expect((await server.app.inject(lapsing)).statusCode).toBe(410);
});

test("however often a file is shown, an hour stores one link to it, which is good for another hour", async () => {
  const { fileId } = await upload("image/gif", bytesOf("image/gif"));
  const links = () => server.db.$count(downloadTokens, eq(downloadTokens.fileId, fileId));
  const show = async () => (await createDownloadLinks(server.db, [fileId], server.settings))(fileId);
  const opens = async (address: string) => (await server.app.inject(address)).statusCode;
  // One minute before a full hour. Three calls share one link. At 10:59 that link still opens,
  // while a new call stores a second one. At 11:00 the first has lapsed.
  setClock(new Date("2030-01-01T09:59:00+08:00"));
  const shown = new Set([await show(), await show(), await show()]);
  expect([shown.size, await links()]).toEqual([1, 1]);
  const [address = ""] = shown;
  advanceClock(3_600_000);
  expect(await opens(address)).toBe(200);
  expect([await opens(await show()), await links()]).toEqual([200, 2]);
  advanceClock(60_000);
  expect(await opens(address)).toBe(410);
});

test("the picture address opens pictures only, whole or in pieces", async () => {
  const content = { purpose: "picture", contentType: "image/gif", bytes: bytesOf("image/gif") } as const;
  // storeContent is called directly, without cleaning or confirmation. The address is then opened
  // without signing in, because the secret id in it is the permission.
  const address = picturePath(await storeContent(server.db, server.app.storage, worker.id, content));
  expect((await server.app.inject(address)).rawPayload).toEqual(bytesOf("image/gif"));
  // Both ends of a range count, so 0-2 asks for three bytes.
  const piece = await server.app.inject({ url: address, headers: { range: "bytes=0-2" } });
  expect([piece.statusCode, piece.payload]).toEqual([206, "GIF"]);
  const proof = await upload("image/gif", bytesOf("image/gif"));
  expect((await server.ask("GET", `/files/pictures/${proof.fileId}`)).statusCode).toBe(404);
  // In the route's own words: the database, which would log the failure, was not asked.
  expect((await server.ask("GET", "/files/pictures/nothing")).json().error.message).toBe("图片不存在");
});

test("a file that the disk does not give up keeps its row, and holds up none after it", async () => {
  const uploading = [1, 2, 3].map(async () => (await upload("image/png", bytesOf("image/png"))).fileId);
  const uploads = await Promise.all(uploading);
  // The uploads were never confirmed, so 25 hours put them past the 24 after which the sweep takes
  // them.
  advanceClock(25 * 3_600_000);
  const { storage } = server.app;
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const left = async () => {
    await deleteUnusedFiles(storage)(server.db);
    return server.db.$count(files, inArray(files.id, uploads));
  };
  // The storage key of an upload is its file id, which is why the key can be compared with an
  // upload. For other keys the mock does nothing and so reports success.
  vi.spyOn(storage, "remove").mockImplementation(async (key) => {
    if (key === uploads[0]) throw new Error("I/O error");
  });
  // The sweep must also come to an end here. A round that deletes nothing returns 0 and stops the
  // loop, although the stubborn row still matches.
  expect(await left()).toBe(1);
  expect(String(log.mock.calls)).toContain("I/O error");
  vi.restoreAllMocks();
  // The row was left unused and rejected, so the next sweep finds it again and can finish.
  expect(await left()).toBe(0);
});

test("what nobody uses is deleted: unconfirmed after a day, confirmed after a week", async () => {
  const used = await upload("image/png", bytesOf("image/png"));
  const confirmed = await upload("image/png", bytesOf("image/png"));
  const forgotten = await upload("image/png", bytesOf("image/png"));
  await Promise.all([used.confirm(), confirmed.confirm()]);
  // Set by hand, in place of a record that takes the file through takeFiles.
  await server.db.update(files).set({ usedBy: worker.id }).where(eq(files.id, used.fileId));
  const sweep = deleteUnusedFiles(server.app.storage);
  const left = async () => {
    await sweep(server.db);
    const rows = await server.db.select({ id: files.id }).from(files);
    const ids = new Set<string>(rows.map(({ id }) => id));
    return [used, confirmed, forgotten].map(({ fileId }) => ids.has(fileId));
  };
  expect(await left()).toEqual([true, true, true]);
  // More than two portions of 200, so the sweep has to go round several times. No bytes were ever
  // written for these rows, so removing an absent file must not count as a failure.
  const announced = Array.from({ length: 450 }, () => {
    const id = newId<"file">();
    const facts = { contentType: "image/png", sizeBytes: 1, sha256: Buffer.alloc(32) };
    return { id, ownerId: worker.id, purpose: "task_proof" as const, storageKey: id, ...facts };
  });
  await server.db.insert(files).values(announced);
  advanceClock(25 * 3_600_000);
  expect(await left()).toEqual([true, true, false]);
  const ids = announced.map(({ id }) => id);
  expect(await server.db.$count(files, inArray(files.id, ids))).toBe(0);
  // The confirmed file is now 193 hours old, past the 168 that an unused clean file may stay. The
  // used one remains at any age.
  advanceClock(7 * 24 * 3_600_000);
  expect(await left()).toEqual([true, false, false]);
});
