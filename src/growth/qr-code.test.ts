/*
 * Checks the QR encoder from outside: a decoder has to read each text back from the rendered
 * picture, and a text beyond the capacity has to throw.
 */
import jsQR from "jsqr";
import sharp from "sharp";
import { expect, test } from "vitest";
import { darkModules, qrDataUrl } from "./qr-code";

// 83 bytes leave one word of padding; 28 characters of three bytes each fill all 84.
test.each([
  { what: "a link", text: "https://example.com/register?inviteCode=582168" },
  { what: "one word of padding", text: "x".repeat(83) },
  { what: "no room left", text: "榕".repeat(28) },
])("a reader finds the text again: $what", async ({ text }) => {
  const svg = decodeURIComponent(qrDataUrl(text).split(",")[1] ?? "");
  const pixels = await sharp(Buffer.from(svg)).ensureAlpha().raw().toBuffer();
  expect(jsQR(new Uint8ClampedArray(pixels), 205, 205)?.data).toBe(text);
});

test("a text that does not fit is refused", () => {
  expect(() => darkModules(`${"榕".repeat(28)}x`)).toThrow("内容过长");
});
