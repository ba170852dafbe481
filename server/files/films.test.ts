/*
 * Sends films built by hand as conversation messages and checks that what is served has lost the
 * place written into it, but kept its length and the position of its pixels. The tests share one
 * server and one conversation, and their order matters: the second reads a message the first table
 * stored, then disables the worker who sent it. The last table hands huge films of tiny parts
 * straight to the functions, without a request.
 */
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { users } from "../database/schema";
import { openOrder } from "../testing/orders";
import { openTestServer } from "../testing/server";
import { emptyNotes } from "./film-metadata";
import { videoType } from "./video-type";

const server = await openTestServer();
const { worker, publisher, task, signUp } = await openOrder(server);
await signUp();
const opened = await worker.ask("POST", "/conversations", { taskId: task.id, peerId: publisher.id });

const PLACE = Buffer.from("+26.0741+119.2965/");
/**
 * The pixels spell names of boxes and must still come back untouched, so notes have to be found by
 * walking the boxes, not by searching for names.
 */
const PIXELS = Buffer.from("moov, udta and meta are pixels here");

function box(name: string, ...content: Buffer[]) {
  const bytes = Buffer.concat([Buffer.alloc(8), ...content]);
  bytes.writeUInt32BE(bytes.length);
  // Latin1 makes © one byte, so "©xyz" fills four. In UTF-8 it would take five and overwrite the
  // first byte of the content.
  bytes.write(name, 4, "latin1");
  return bytes;
}
const track = (...notes: Buffer[]) =>
  box("trak", box("mdia", box("hdlr", Buffer.from("\0\0\0\0\0\0\0\0vide"))), ...notes);
const note = box("udta", box("©xyz", PLACE));

/** Its size is left open where it has no content. */
function element(name: string, ...content: Buffer[]) {
  // One byte holds marker and size: the 18 bytes of PLACE give 0x92. Content must stay below 127
  // bytes, since 127 would give 0xff, the open size.
  const size = content.length > 0 ? 0x80 + Buffer.concat(content).length : 0xff;
  return Buffer.concat([Buffer.from(name, "hex"), Buffer.from([size]), ...content]);
}
const tags = element("1254c367", PLACE);

test.each<[string, string, Buffer[]]>([
  [
    "a phone's film",
    "video/mp4",
    [
      box("ftyp", Buffer.from("isom")),
      box("moov", track(note), note, box("meta", PLACE)),
      box("uuid", PLACE),
      box("mdat", PIXELS),
    ],
  ],
  [
    "a film in fragments",
    "video/quicktime",
    [
      box("ftyp", Buffer.from("qt  ")),
      box("moov", track()),
      box("moof", box("traf", note), box("meta", PLACE)),
      box("mdat", PIXELS),
      box("meta", PLACE),
    ],
  ],
  [
    "a film that was cut off",
    "video/3gpp",
    [box("ftyp", Buffer.from("3gp4")), box("moov", track()), box("mdat", PIXELS), note.subarray(0, -1)],
  ],
  [
    "a recording of a browser",
    "video/webm",
    [
      element("1a45dfa3", Buffer.from("webm")),
      element("18538067"),
      element("1654ae6b", Buffer.from("V_VP9")),
      tags,
      element("1f43b675"),
      element("a3", PIXELS),
      element("1941a469", PLACE),
      tags,
    ],
  ],
])("%s does not tell where it was taken, and plays as before", async (_what, type, parts) => {
  const film = Buffer.concat(parts);
  // Announced as MP4 in each row, so the type expected below has to come from the bytes.
  const content = `data:video/mp4;base64,${film.toString("base64")}`;
  const path = `/conversations/${opened.json().conversation.id}/messages`;
  const sent = await worker.ask("POST", path, { type: "video", content, clientRequestId: type });
  const served = await server.app.inject(sent.json().message.content);
  expect(served.headers["content-type"]).toBe(type);
  expect(served.rawPayload.includes(PLACE)).toBe(false);
  // Its parts are found by their distance from the beginning.
  expect(served.rawPayload.length).toBe(film.length);
  expect(served.rawPayload.indexOf(PIXELS)).toBe(film.indexOf(PIXELS));
});

test("a banned user's films are no longer served", async () => {
  const { items } = await publisher.read(`/conversations/${opened.json().conversation.id}/messages`);
  const answer = async () => (await server.app.inject(items[0].content)).statusCode;
  // Shows that the address worked, so that the 404 below comes from the ban.
  expect(await answer()).toBe(200);
  await server.db.update(users).set({ status: "disabled" }).where(eq(users.id, worker.id));
  expect(await answer()).toBe(404);
});

test.each([
  ["video/mp4", Buffer.concat([box("ftyp", Buffer.from("isom")), box("moov", track())]), box("free")],
  ["video/webm", element("1a45dfa3", Buffer.from("V_VP9")), Buffer.from("ec80", "hex")],
])("%s: millions of empty parts are refused before they halt the process", (type, beginning, part) => {
  // The part is repeated to fill 30 MiB: 3,932,160 boxes of 8 bytes, or 15,728,640 elements of 2.
  const film = Buffer.concat([beginning, Buffer.alloc(30 * 1024 ** 2, part)]);
  expect(videoType(film)).toBe(type);
  expect(emptyNotes(film, type)).toBe(false);
});
