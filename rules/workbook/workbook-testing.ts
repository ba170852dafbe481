/*
 * Takes a finished workbook apart for the tests: unpacks its parts, checks their sizes and
 * checksums, then picks cell texts and link targets out of the first sheet with patterns instead
 * of an XML parser.
 */
import assert from "node:assert";
import { crc32, inflateRawSync } from "node:zlib";

/** Opens a workbook as a reader does, from the directory at its end, and fails on what does not add up. */
export function readWorkbook(file: Buffer) {
  const parts = new Map<string, Buffer>();
  // The end record is 22 bytes long if no comment follows it: the directory's offset stands 6
  // bytes before the end, the number of entries 12.
  let entry = file.readUInt32LE(file.length - 6);
  for (let left = file.readUInt16LE(file.length - 12); left > 0; left--) {
    assert.equal(file.readUInt32LE(entry), 0x02014b50);
    const nameLength = file.readUInt16LE(entry + 28);
    // A local header has 30 bytes and the name; this holds only without extra fields.
    const start = file.readUInt32LE(entry + 42) + 30 + nameLength;
    const stored = file.subarray(start, start + file.readUInt32LE(entry + 20));
    // Method 8 is deflate.
    const bytes = file.readUInt16LE(entry + 10) === 8 ? inflateRawSync(stored) : stored;
    assert.deepEqual(
      [crc32(bytes), bytes.length],
      [file.readUInt32LE(entry + 16), file.readUInt32LE(entry + 24)],
    );
    parts.set(file.toString("utf8", entry + 46, entry + 46 + nameLength), bytes);
    entry += 46 + nameLength;
  }
  const found = (text: unknown, pattern: RegExp) => [...String(text).matchAll(pattern)];
  const table = parts.get("xl/worksheets/sheet1.xml");
  const targets = new Map(
    found(parts.get("xl/worksheets/_rels/sheet1.xml.rels"), /Id="(\w+)"[^>]* Target="(.*?)"/g).map(
      ([, id, to]) => [id, to],
    ),
  );
  const links: Record<string, string | undefined> = {};
  for (const [, cell = "", to = ""] of found(table, /<hyperlink ref="(\w+)" [\w:]+="(.*?)"/g)) {
    // An rId is looked up among the relations; a place inside the workbook is not found there and
    // stands for itself.
    links[cell] = plain(targets.get(to) ?? to);
  }
  const rows = found(table, /<row .*?<\/row>/gs).map(([row]) =>
    found(row, /<t [^>]*>(.*?)<\/t>/gs).map(([, text = ""]) => plain(text)),
  );
  return { parts, rows, links };
}

const characters: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/**
 * One pass only: "_x005F_x0041_" becomes "_x0041_", not "A".
 */
const plain = (text: string) =>
  text
    .replace(/&(\w+);/g, (_, name) => characters[name] ?? "")
    .replace(/_x([0-9a-f]{4})_/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
