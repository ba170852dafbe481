import { mkdtemp, readdir, rm } from "node:fs/promises";
import { get, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, expect, test } from "vitest";
import { upload, videoBytes } from "../testing/pictures";
import { filledForm } from "../testing/publisher";
import { openTestServer } from "../testing/server";
import { createDownloadLinks } from "./downloads";

const dataDir = await mkdtemp(join(tmpdir(), "pictures-"));
afterAll(() => rm(dataDir, { recursive: true }));
const server = await openTestServer({ environment: { DATA_DIR: dataDir } });

const [worker, publisher] = [await server.newUser(), await server.newUser()];
const task = await server.publish({ publisherId: publisher.id });
await worker.ask("POST", `/tasks/${task.id}/applications`, { idempotencyKey: "1", expectedTaskVersion: 1 });
const opened = await worker.ask("POST", "/conversations", { taskId: task.id, peerId: publisher.id });

const dataUrl = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString("base64")}`;

function send(type: string, bytes: Buffer, clientRequestId: string = crypto.randomUUID(), sender = worker) {
  const message = { type: type.split("/")[0], content: dataUrl(type, bytes), clientRequestId };
  return sender.ask("POST", `/conversations/${opened.json().conversation.id}/messages`, message);
}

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
      return (await createDownloadLinks(server.db, [fileId]))(fileId);
    },
  ],
])("a photo that came %s stands upright, tells no place, and is small for lists", async (_how, store) => {
  const address = await store();
  const { width, height, exif } = await shown(address);
  expect({ width, height, exif }).toEqual({ width: 900, height: 1200, exif: undefined });
  for (const _ of ["made", "kept"]) {
    expect(await shown(`${address}?size=tile`)).toMatchObject({ width: 360, height: 480 });
  }
});

test("lists are given a user's picture at the size at which they show it", async () => {
  const changed = await worker.ask("PATCH", "/profile", { avatarUrl: dataUrl("image/jpeg", photo) });
  expect(await shown(changed.json().profile.avatarUrl)).toMatchObject({ width: 192, height: 256 });
});

test("a refused or repeated write leaves nothing on the disk", async () => {
  const stored = async () => {
    const entries = await readdir(dataDir, { recursive: true, withFileTypes: true });
    return entries.filter((entry) => entry.isFile()).length;
  };
  await send("image/jpeg", photo, "twice");
  const before = await stored();
  const step = (asset: string) => ({ type: "image", instruction: "看图", proof: "", asset });
  const author = await server.newUser({ identityStatus: "verified" });
  const stepDetails = [step(dataUrl("image/jpeg", photo)), step("https://example.com/a.png")];
  const replies = [
    await send("image/jpeg", photo, "twice"),
    await send("image/jpeg", photo, "stranger", author),
    await author.ask("POST", "/tasks", { ...filledForm, stepDetails, intent: "create", idempotencyKey: "1" }),
  ];
  expect(replies.map((reply) => reply.json().error?.message)).toEqual([
    undefined,
    "会话不存在",
    "请重新上传第2步的图片",
  ]);
  expect(await stored()).toBe(before);
});

test.each([
  ["a program", Buffer.from("MZ".repeat(500))],
  ["a picture", photo],
  ["sound alone", videoBytes(1000, "soun")],
])("%s is no video, whatever it is called", async (_what, bytes) => {
  expect((await send("video/mp4", bytes)).json().error?.message).toBe("视频无法识别，请重新选择");
});

test("readers who take their time do not each hold a video in memory", async () => {
  const sizeBytes = 20_000_000;
  const { content } = (await send("video/mp4", videoBytes(sizeBytes))).json().message;
  const address = (await server.app.listen({ host: "127.0.0.1", port: 0 })) + new URL(content).pathname;
  const before = process.memoryUsage().arrayBuffers;
  const readers = await Promise.all(
    Array.from({ length: 15 }, () => new Promise<IncomingMessage>((begun) => get(address, begun))),
  );
  const held = process.memoryUsage().arrayBuffers - before;
  for (const reader of readers) reader.destroy();
  expect(readers[0]?.headers["content-length"]).toBe(String(sizeBytes));
  expect(held).toBeLessThan(5 * sizeBytes);
});
