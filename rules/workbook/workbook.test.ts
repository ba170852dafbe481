/*
 * Writes workbooks, opens their bytes again with `readWorkbook` and compares what a reader would
 * find: where links lead, how large pictures are drawn, what cells say and how many parts there
 * are.
 */
import { expect, test } from "vitest";
import { type Picture, workbookOf } from "./workbook";
import { readWorkbook } from "./workbook-testing";

const opened = async (workbook: Parameters<typeof workbookOf>[0]) =>
  readWorkbook(Buffer.concat(await workbookOf(workbook, new Date())));
/**
 * Ten texts, one for each column before the proofs, which therefore begin at K.
 */
const texts = (first = "") => [first, ...Array<string>(9).fill("")];

test("pictures lie on sheets of their own, fitted, and are linked from their order's row", async () => {
  const picture = (width: number, height: number): Picture => ({
    heading: "",
    bytes: new Uint8Array([width % 256]),
    ending: "jpg",
    width,
    height,
  });
  const pictures = [picture(1640, 2100), picture(100, 50), picture(4000, 100)];
  // Two batches of one order each: the row numbers must run on from one to the next, 3 and then 4.
  const rows = [[0, 1], [2]].map((proofs) => [{ texts: texts(), proofs }]);
  const { parts, links } = await opened({ rows, mostProofs: 2, pictures });
  expect(links).toEqual({ K3: "'验证图1'!A1", L3: "'验证图2'!A1", K4: "'验证图3'!A1" });
  const pixels = (number: number) =>
    /cx="(\d+)" cy="(\d+)"/
      .exec(String(parts.get(`xl/drawings/drawing${number}.xml`)))
      ?.slice(1)
      .map((emu) => Number(emu) / 9525)
      .join("×");
  expect([1, 2, 3].map(pixels)).toEqual(["820×1050", "120×120", "820×120"]);
  // Six parts are in each of these workbooks, and every picture adds five: a sheet, a drawing, the
  // relations of both, and the image. 6 + 3 × 5 = 21.
  expect([parts.size, parts.get("xl/media/image2.jpg")]).toEqual([21, Buffer.from([100])]);
});

test.each([
  ["control characters", "a\u0000\u000b\uffffb\n😀", "ab\n😀"],
  ["a text beyond a cell's size, cut inside a character", `${"长".repeat(32_766)}😀`, "长".repeat(32_766)],
])("a reader is spared %s", async (_what, typed, read) => {
  const { rows, parts } = await opened({ rows: [[{ texts: texts(typed), proofs: [] }]], mostProofs: 0 });
  // Even with no proofs at all, one proof column keeps its heading.
  expect([rows[2]?.[0], rows[1]?.[10], parts.size]).toEqual([read, "验证图1（点击打开）", 6]);
});

test("addresses beyond the links that a sheet can have stand as text", async () => {
  const proofs = Array<string>(30).fill("http://a/");
  // 2185 × 30 is 65,550 addresses, 20 more than can be links.
  const batch = Array(2185).fill({ texts: texts(), proofs });
  const { rows, links } = await opened({ rows: [batch], mostProofs: 30 });
  expect([Object.keys(links).length, links.AN3, rows.pop()?.pop()]).toEqual([
    65_530,
    "http://a/",
    "http://a/",
  ]);
});
