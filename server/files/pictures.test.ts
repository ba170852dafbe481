/*
 * Runs a server on a temporary folder and follows pictures and videos from messages, uploads,
 * avatars and task drafts to what is served and what stays on the disk. The tests share the
 * server, its clock, two users and one conversation, so they run in order: some move the clock
 * forward, and one uses up the publisher's daily sum. Checks of the disk therefore compare counts
 * taken within one test. Most requests are injected; those that need a connection to break or to
 * stall go through a real port.
 */
import assert from "node:assert";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtemp, readdir, rm } from "node:fs/promises";
import { get, type IncomingMessage, request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, expect, test, vi } from "vitest";
import { advanceClock, clock } from "../base/clock";
import { bytesOf, jpegAddress, upload, videoBytes } from "../testing/pictures";
import { filledForm } from "../testing/publisher";
import { openTestServer, type TestUser } from "../testing/server";
import { BYTES_A_DAY, countStoredBytes } from "./daily-bytes";
import { createDownloadLinks } from "./downloads";
import { cleanPicture, inOwnersTurn } from "./picture-content";
import { deleteUnusedFiles } from "./unused-files";

const dataDir = await mkdtemp(join(tmpdir(), "pictures-"));
afterAll(() => rm(dataDir, { recursive: true }));
const server = await openTestServer({ environment: { DATA_DIR: dataDir } });

const host = await server.app.listen({ host: "127.0.0.1", port: 0 });

const [worker, publisher] = [await server.newUser(), await server.newUser()];
const task = await server.publish({ publisherId: publisher.id });
await worker.ask("POST", `/tasks/${task.id}/applications`, { idempotencyKey: "1", expectedTaskVersion: 1 });
const opened = await worker.ask("POST", "/conversations", { taskId: task.id, peerId: publisher.id });

const dataUrl = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString("base64")}`;

/**
 * The first half of the type becomes the kind of message, "image" or "video". A fresh id makes
 * each call a new message; a test that wants a repeat passes its own.
 */
function send(type: string, bytes: Buffer, clientRequestId: string = crypto.randomUUID(), sender = worker) {
  const message = { type: type.split("/")[0], content: dataUrl(type, bytes), clientRequestId };
  return sender.ask("POST", `/conversations/${opened.json().conversation.id}/messages`, message);
}

/**
 * Width and height are those of the stored pixels, before any note about the upright side is
 * applied. A photo that merely kept its note would still show as 1200 by 900.
 */
const shown = async (address: string) => sharp((await server.app.inject(address)).rawPayload).metadata();

/** Taken upright: its pixels lie on their side, and a note of the camera says so, and where it was. */
const photo = await sharp({ create: { width: 1200, height: 900, channels: 3, background: "teal" } })
  .withMetadata({ orientation: 6 })
  .withExifMerge({ IFD3: { GPSLatitudeRef: "N", GPSLatitude: "26/1 4/1 0/1" } })
  .jpeg()
  .toBuffer();

test.each<[string, () => Promise<string>]>([
  ["inside a request", async () => (await send("image/jpeg", photo)).json().message.content],
  [
    "as an upload",
    async () => {
      const { fileId, confirm } = await upload(worker, "task_proof", "image/jpeg", photo);
      await confirm();
      return (await createDownloadLinks(server.db, [fileId], server.settings))(fileId);
    },
  ],
])("a photo that came %s stands upright, tells no place, and is small for lists", async (_how, store) => {
  const address = await store();
  const { width, height, exif } = await shown(address);
  expect({ width, height, exif }).toEqual({ width: 900, height: 1200, exif: undefined });
  // The first round makes the small picture, the second finds it in the storage. The short edge of
  // 900 shrinks to 360, so 1200 becomes 480.
  for (const _ of ["made", "kept"]) {
    expect(await shown(`${address}?size=tile`)).toMatchObject({ width: 360, height: 480 });
  }
});

test.each(["jpeg", "png", "webp"] as const)(
  "a %s loses what it tells about its sender, and no pixel or colour",
  async (format) => {
    const secret = "榕树路26号";
    // Noise gives the pixels detail, so that packing a JPEG or WebP anew would show as a
    // difference below.
    const noise = { type: "gaussian", mean: 128, sigma: 60 } as const;
    const drawn = await sharp({ create: { width: 90, height: 60, channels: 3, background: "teal", noise } })
      .withMetadata({ icc: "p3" })
      .withExifMerge({ IFD0: { ImageDescription: secret } })
      .withXmp(`<x:xmpmeta xmlns:x="adobe:ns:meta/">${secret}</x:xmpmeta>`)
      .toFormat(format)
      .toBuffer();
    // Some phones add a short film, with its own place.
    const sent = Buffer.concat([drawn, Buffer.from(secret)]);
    // The picture is upright, so cleanPicture cuts parts out of the file and does not pack it
    // anew. That is why the pixels can be compared byte for byte.
    const picture = await cleanPicture(sent);
    assert(picture);
    expect(picture.bytes.includes(secret)).toBe(false);
    const pixels = (bytes: Buffer) => sharp(bytes).keepIccProfile().raw().toBuffer();
    expect((await pixels(picture.bytes)).equals(await pixels(drawn))).toBe(true);
    const { exif, xmp, icc } = await sharp(picture.bytes).metadata();
    expect([exif, xmp, icc?.length]).toEqual([
      undefined,
      undefined,
      (await sharp(drawn).metadata()).icc?.length,
    ]);
  },
);

test("lists are given a user's picture at the size at which they show it, on a full disk the original", async () => {
  const changed = await worker.ask("PATCH", "/profile", { avatarUrl: dataUrl("image/jpeg", photo) });
  // Set up after the avatar itself is stored, and for one write: the next one, which would keep
  // the small picture.
  vi.spyOn(server.app.storage, "write").mockRejectedValueOnce(new Error("no space left on device"));
  expect(await shown(changed.json().profile.avatarUrl)).toMatchObject({ width: 900, height: 1200 });
  // Nothing was kept under the small key, so the picture is made again, and this time it is
  // written: 900 by 1200 shrinks to 192 by 256.
  expect(await shown(changed.json().profile.avatarUrl)).toMatchObject({ width: 192, height: 256 });
});

test("a small size never takes more of the disk than its original, which alone is counted", async () => {
  // A pattern packs to almost nothing, until it is scaled.
  const raw = { width: 367, height: 2000, channels: 3 } as const;
  // The same 23 random rows are repeated down the picture. They take 25,323 bytes, which fits the
  // 32 KB that PNG's packing looks back, so each repeat costs next to nothing. Scaled from 367 to
  // 360 pixels across, the rows no longer repeat exactly.
  const pattern = Buffer.alloc(raw.width * raw.height * 3, randomBytes(raw.width * 3 * 23));
  const png = await sharp(pattern, { raw }).png().toBuffer();
  const { content } = (await send("image/png", png)).json().message;
  // The scaled picture came out larger, so the original's bytes were stored under the small key.
  expect((await server.app.inject(`${content}?size=tile`)).rawPayload.length).toBe(png.length);
});

test("a photo does not wait for blank giants, which are small to send and slow to pack", async () => {
  const blank = { create: { width: 4000, height: 4000, channels: 3, background: "teal" } } as const;
  // Turned, and with 16 million pixels above the usual 6 million: either is enough to send it to
  // the slow queue, which works on one picture at a time.
  const giant = await sharp(blank).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const giants = [1, 2, 3].map(() => cleanPicture(giant));
  const small = cleanPicture(bytesOf("image/gif"));
  // The GIF is started last and still finishes first, because it takes its turn in the other
  // queue.
  expect(await Promise.race([...giants, small])).toMatchObject({ contentType: "image/gif" });
  // Waits for the giants, so that they do not hold up the slow queue in the tests that follow.
  await Promise.all(giants);
});

test("a picture whose sender hangs up while it waits is skipped", async () => {
  const thread = `/conversations/${opened.json().conversation.id}/messages`;
  const messages = async () => (await worker.read(thread)).items.length;
  const before = await messages();
  let goOn = () => {};
  // Holds the worker's turn until goOn is called. The job sets goOn when it starts; a call before
  // that would do nothing, and the turn would never end.
  const earlier = inOwnersTurn(worker.id, () => new Promise<void>((done) => (goOn = done)));

  const headers = { Authorization: `Bearer ${worker.token}`, "Content-Type": "application/json" };
  // Destroying the request raises an error on it, which would fail the run if nobody listened.
  const sending = request(`${host}/api/v1${thread}`, { method: "POST", headers }).on("error", () => {});
  // Listens before the request is sent, or its arrival could be missed.
  const arriving = once(server.app.server, "request");
  sending.end(JSON.stringify({ type: "image", content: jpegAddress, clientRequestId: "hung-up" }));
  const [arrived] = await arriving;
  // The body has arrived whole, so the sender hangs up while the picture waits and not in the
  // middle of sending it.
  await once(arrived, "end");
  sending.destroy();
  // The server must have noticed the hang-up before the turn is given free.
  await once(arrived.socket, "close");

  const next = send("image/jpeg", bytesOf("image/jpeg"));
  goOn();
  await Promise.all([earlier, next]);
  // The one new message is the later picture; the abandoned one would have made it two.
  expect(await messages()).toBe(before + 1);
});

/**
 * Counts files and not folders, small pictures included.
 */
async function stored() {
  const entries = await readdir(dataDir, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).length;
}

const step = (asset: string) => ({ type: "image", instruction: "看图", proof: "", asset });

function draftWith(author: TestUser, ...pictures: string[]) {
  const form = { ...filledForm, stepDetails: pictures.map(step), intent: "create" };
  return author.ask("POST", "/tasks", { ...form, idempotencyKey: crypto.randomUUID() });
}

const changeAvatar = (user: TestUser) => user.ask("PATCH", "/profile", { avatarUrl: jpegAddress });

test("a refused or repeated write leaves nothing on the disk", async () => {
  await send("image/jpeg", photo, "twice");
  const before = await stored();
  const author = await server.newUser({ identityStatus: "verified" });
  // A repeat under the same id, a sender who is not part of the conversation, and a draft whose
  // first picture is good but whose second is refused. The good one must not stay behind either.
  const replies = [
    await send("image/jpeg", photo, "twice"),
    await send("image/jpeg", photo, "stranger", author),
    await draftWith(author, dataUrl("image/jpeg", photo), "https://example.com/a.png"),
  ];
  expect(replies.map((reply) => reply.json().error?.message)).toEqual([
    undefined,
    "会话不存在",
    "请重新上传第2步的图片",
  ]);
  expect(await stored()).toBe(before);
});

test("uploads, pictures and videos add up to one daily sum; beyond it nothing reaches the disk", async () => {
  const sendVideo = (user: TestUser) => send("video/mp4", videoBytes(900_000), undefined, user);
  const uploadPhoto = async (user: TestUser) =>
    (await upload(user, "task_proof", "image/jpeg", photo)).content;
  // One after the other, because each outcome depends on what the earlier ones left of the sum.
  async function outcomes(...ways: (typeof sendVideo)[]) {
    const codes = [];
    for (const way of ways) codes.push((await way(publisher)).statusCode);
    return codes;
  }
  const { db, settings } = server;
  // Adds to the sum directly, without storing a file of that size.
  const store = (typedPasswordAt: Date | null, bytes: number) =>
    countStoredBytes(db, { user: { id: publisher.id, typedPasswordAt }, settings }, [bytes]);
  // A copied token uses up a sum of its own.
  await store(null, BYTES_A_DAY);
  // Room for one video and two small files
  await store(clock.now(), BYTES_A_DAY - 940_000);
  // The first video takes 900,000 of the 940,000 bytes left. The second is refused and must not be
  // counted, or the two small files would no longer fit into the remaining 40,000.
  expect(await outcomes(sendVideo, sendVideo, uploadPhoto, changeAvatar)).toEqual([200, 429, 200, 200]);
  const before = await stored();
  expect(await outcomes(uploadPhoto, changeAvatar)).toEqual([429, 429]);
  expect((await sendVideo(publisher)).json().error.message).toContain("500MB");
  expect(await stored()).toBe(before);

  // Writes that bring no file still go through, and the worker's sum is apart from the
  // publisher's.
  const kept = [
    await publisher.ask("PATCH", "/profile", { displayName: "不带图片" }),
    await publisher.ask("POST", "/account/data-exports", { format: "json", idempotencyKey: "1" }),
    await sendVideo(worker),
  ];
  expect(kept.map(({ statusCode }) => statusCode)).toEqual([200, 200, 200]);
  advanceClock(24 * 3_600_000);
  expect(await outcomes(sendVideo, uploadPhoto)).toEqual([200, 200]);
});

test("a replaced avatar is deleted, so no task may show one as a step's picture", async () => {
  const user = await server.newUser({ identityStatus: "verified" });
  // Without the query, which asks for a small size, this is the address of the picture itself.
  const newAvatar = async () => (await changeAvatar(user)).json().profile.avatarUrl.split("?")[0];
  async function newWechatAvatar(code: string) {
    const path = "/auth/wechat/official-account";
    const { authorizationUrl } = (await user.ask("POST", `${path}/bind/start`, {})).json();
    await server.ask(
      "POST",
      `${path}/callback?state=${new URL(authorizationUrl).searchParams.get("state")}&code=${code}`,
    );
    return (await user.ask("GET", "/profile/bindings")).json().items[0].avatarUrl.split("?")[0];
  }
  const avatars: string[] = [
    await newAvatar(),
    await newWechatAvatar("old"),
    await newAvatar(),
    await newWechatAvatar("new"),
  ];
  // The two avatars still in use are refused as well, since the next change would delete them from
  // under the task.
  for (const avatar of avatars) {
    expect((await draftWith(user, avatar)).json().error?.message).toBe("请重新上传第1步的图片");
  }
  // The same picture sent as data is stored for the task as a file of its own, which outlives the
  // avatars.
  const { asset } = (await draftWith(user, jpegAddress)).json().task.stepDetails[0];
  advanceClock(25 * 3_600_000);
  await deleteUnusedFiles(server.app.storage)(server.db);
  const replies = await Promise.all([...avatars, asset].map((address) => server.app.inject(address)));
  // The two replaced avatars are gone; the two current ones and the step's picture remain.
  expect(replies.map(({ statusCode }) => statusCode)).toEqual([404, 404, 200, 200, 200]);
});

test.each([
  ["a program", Buffer.from("MZ".repeat(500))],
  ["a picture", photo],
  ["sound alone", videoBytes(1000, "soun")],
])("%s is no video, whatever it is called", async (_what, bytes) => {
  expect((await send("video/mp4", bytes)).json().error?.message).toBe("视频无法识别，请重新选择");
});

test("a long video arrives whole, and readers who take their time do not each hold it in memory", async () => {
  const sizeBytes = 20_000_000;
  // A short real beginning followed by random bytes, so that a missing or misplaced piece would
  // show in the comparison at the end.
  const video = Buffer.concat([videoBytes(100), randomBytes(sizeBytes - 100)]);
  const { content } = (await send("video/mp4", video)).json().message;
  const address = host + new URL(content).pathname;
  const before = process.memoryUsage().arrayBuffers;
  // Each promise resolves when the head of the answer arrives. Nobody reads the bodies, so the
  // server has to hold back what it has not sent.
  const readers = await Promise.all(
    Array.from({ length: 15 }, () => new Promise<IncomingMessage>((begun) => get(address, begun))),
  );
  const held = process.memoryUsage().arrayBuffers - before;
  for (const reader of readers) reader.destroy();
  expect(readers[0]?.headers["content-length"]).toBe(String(sizeBytes));
  // Fifteen whole copies would be 300 MB; the limit is 100 MB. Server and readers share this
  // process, so the buffers of both are counted.
  expect(held).toBeLessThan(5 * sizeBytes);
  expect((await server.app.inject(content)).rawPayload.equals(video)).toBe(true);
});
