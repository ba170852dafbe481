/*
 * Checks that piled-up accents are cut while real letters and emoji stay whole.
 */
import { expect, test } from "vitest";
import { withoutInvisible } from "./visible-text";

test("at most four marks stand on one letter, whatever lies between them", () => {
  const mark = "\u0301";
  expect(withoutInvisible(`好${mark.repeat(220)}的`)).toBe(`好${mark.repeat(4)}的`);
  // The invisible spaces go first, so 36 marks become neighbours and are cut to four.
  expect(withoutInvisible(`好${`${mark.repeat(4)}\u200b`.repeat(9)}`)).toBe(`好${mark.repeat(4)}`);
  // Letters of several parts, and keys, stay whole.
  for (const text of ["Tiếng Việt".normalize("NFD"), "ཧཱུྃ", "ที่นี่", "1️⃣", "👩🏽‍🚀"])
    expect(withoutInvisible(text)).toBe(text);
});
