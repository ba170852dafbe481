/** Bytes in pieces: a large file is never worked on, or copied, in one go. */
export type Pieces = Uint8Array<ArrayBuffer>[];

export type ZipContent = Iterable<string | Pieces[number]> | AsyncIterable<string>;

/** Compresses without a header of its own. Whoever has no such thing stores the bytes as they are. */
export type Deflate = (bytes: AsyncIterable<Uint8Array>) => Promise<Pieces>;

const MOST_ENTRIES = 0xffff;
const MOST_BYTES = 0xffffffff;
const TOO_LARGE = "导出内容过多，请缩小时间范围";

/** A ZIP container. The contents are read one after the other, in their order. */
export async function zipOf(
  files: Iterable<[name: string, content: ZipContent]>,
  now: Date,
  deflate?: Deflate,
): Promise<Pieces> {
  const time = (now.getHours() << 11) | (now.getMinutes() << 5) | (now.getSeconds() >> 1);
  const date = ((now.getFullYear() - 1980) << 9) | ((now.getMonth() + 1) << 5) | now.getDate();
  const body: Pieces = [];
  const directory: Pieces = [];
  let offset = 0;
  let count = 0;
  for (const [path, content] of files) {
    const { pieces, crc, size } = await packed(content, deflate);
    const name = bytesOf(path);
    const length = lengthOf(pieces);
    // Version needed, "the name is UTF-8", method, …, length of an extra field
    const about = [20, 0x0800, deflate ? 8 : 0, time, date, ...long(crc, length, size), name.length, 0];
    const header = words([...long(0x04034b50), ...about]);
    body.push(header, name, ...pieces);
    directory.push(words([...long(0x02014b50), 20, ...about, 0, 0, 0, ...long(0, offset)]), name);
    offset += header.length + name.length + length;
    if (++count > MOST_ENTRIES || Math.max(offset, size) >= MOST_BYTES) throw new Error(TOO_LARGE);
  }
  const end = words([...long(0x06054b50), 0, 0, count, count, ...long(lengthOf(directory), offset), 0]);
  return [...body, ...directory, end];
}

async function packed(content: ZipContent, deflate: Deflate = collect) {
  let crc = 0;
  let size = 0;
  async function* measured() {
    for await (const piece of content) {
      const bytes = typeof piece === "string" ? bytesOf(piece) : piece;
      crc = crc32(bytes, crc);
      size += bytes.length;
      yield bytes;
    }
  }
  const pieces = await deflate(measured());
  return { pieces, crc, size };
}

async function collect(bytes: AsyncIterable<Uint8Array>): Promise<Pieces> {
  const pieces: Pieces = [];
  for await (const piece of bytes) pieces.push(new Uint8Array(piece));
  return pieces;
}

const bytesOf = (text: string) => new TextEncoder().encode(text);
const lengthOf = (pieces: Pieces) => pieces.reduce((sum, { length }) => sum + length, 0);

/** All numbers are written low byte first; one of 32 bits as two of 16. */
const words = (values: number[]) => new Uint8Array(values.flatMap((value) => [value & 0xff, value >>> 8]));
const long = (...values: number[]) => values.flatMap((value) => [value & 0xffff, value >>> 16]);

const crcOfByte = Int32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte;
  for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? 0xedb88320 ^ (crc >>> 1) : crc >>> 1;
  return crc;
});

function crc32(bytes: Uint8Array, before: number): number {
  let crc = ~before;
  for (let i = 0; i < bytes.length; i++) crc = (crcOfByte[(crc ^ (bytes[i] ?? 0)) & 0xff] ?? 0) ^ (crc >>> 8);
  return ~crc >>> 0;
}
