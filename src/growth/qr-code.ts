/**
 * QR codes of one shape, which is enough for a link: version 5, error correction level M, byte mode, mask 0
 * (ISO/IEC 18004).
 */
const SIZE = 37;
const MOST_BYTES = 84;
const BLOCK_WORDS = 43;
const CORRECTION_WORDS = 24;
/** Level M and mask 0, with their own check bits */
const FORMAT = 0x5412;
/** Readers need this many light modules around the code. */
const QUIET_ZONE = 4;

export const fitsQrCode = (text: string) => new TextEncoder().encode(text).length <= MOST_BYTES;

type Place = [row: number, column: number];

/** The dark modules of a text's code. A text that does not fit is refused, never cut. */
export function darkModules(text: string): Place[] {
  const modules = fixedPatterns();
  const bits = codewords(text).flatMap((word) => bitsOf(word, 8));
  const free = zigzag().filter(([row, column]) => !modules.has(row * SIZE + column));
  free.forEach(([row, column], position) => {
    const isMasked = (row + column) % 2 === 0;
    modules.set(row * SIZE + column, (bits[position] ?? false) !== isMasked);
  });
  return [...modules].filter(([, isDark]) => isDark).map(([at]) => [Math.floor(at / SIZE), at % SIZE]);
}

/** The code as a picture of 205 × 205, for an `img` */
export function qrDataUrl(text: string): string {
  const squares = darkModules(text).map(
    ([row, column]) => `M${column + QUIET_ZONE} ${row + QUIET_ZONE}h1v1h-1z`,
  );
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="205" height="205" viewBox="0 0 205 205"><rect width="205" height="205" rx="8" fill="#fff"/><path d="${squares.join("")}" transform="scale(${205 / (SIZE + 2 * QUIET_ZONE)})" fill="#111" shape-rendering="crispEdges"/></svg>`;
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
}

const upTo = (length: number) => Array.from({ length }, (_, index) => index);

/** The highest bit first */
const bitsOf = (value: number, length: number) =>
  upTo(length).map((index) => ((value >> (length - 1 - index)) & 1) === 1);

function codewords(text: string): number[] {
  const bytes = [...new TextEncoder().encode(text)];
  if (!fitsQrCode(text)) throw new Error("内容过长，无法生成二维码");
  // The mode (4) and the terminator (0) take half a word each, so every byte straddles two words.
  const halves = [4, ...[bytes.length, ...bytes].flatMap((byte) => [byte >> 4, byte & 0xf]), 0];
  const data = upTo(halves.length / 2).map(
    (word) => 16 * (halves[2 * word] ?? 0) + (halves[2 * word + 1] ?? 0),
  );
  const padding = upTo(2 * BLOCK_WORDS - data.length).map((index) => (index % 2 === 0 ? 0xec : 0x11));
  const words = [...data, ...padding];
  const blocks = [words.slice(0, BLOCK_WORDS), words.slice(BLOCK_WORDS)];
  return [...interleaved(blocks), ...interleaved(blocks.map(correctionWords))];
}

const interleaved = ([first = [], second = []]: number[][]) =>
  first.flatMap((word, index) => [word, second[index] ?? 0]);

/** Reed-Solomon: what remains of the block after a division by the product of (x − 2^i). */
function correctionWords(block: number[]): number[] {
  let divisor = [1];
  for (let root = 1; divisor.length <= CORRECTION_WORDS; root = times(root, 2)) {
    const before = divisor;
    divisor = [...before, 0].map((factor, index) => factor ^ times(before[index - 1] ?? 0, root));
  }
  let remainder = upTo(CORRECTION_WORDS).fill(0);
  for (const word of block) {
    const [highest = 0, ...rest] = remainder;
    remainder = [...rest, 0].map((value, index) => value ^ times(divisor[index + 1] ?? 0, word ^ highest));
  }
  return remainder;
}

/** Multiplication in GF(256), modulo x^8 + x^4 + x^3 + x^2 + 1 */
function times(a: number, b: number): number {
  let product = 0;
  for (let bit = 7; bit >= 0; bit--)
    product = (product << 1) ^ ((product >> 7) * 0x11d) ^ (((b >> bit) & 1) * a);
  return product;
}

/** What every code has, by row × SIZE + column: true for dark. */
function fixedPatterns(): Map<number, boolean> {
  const modules = new Map<number, boolean>();
  const put = (row: number, column: number, isDark: boolean) => modules.set(row * SIZE + column, isDark);
  const rings = ([centreRow, centreColumn]: Place, areDark: boolean[]) => {
    for (const row of upTo(SIZE)) {
      for (const column of upTo(SIZE)) {
        const isDark = areDark[Math.max(Math.abs(row - centreRow), Math.abs(column - centreColumn))];
        if (isDark !== undefined) put(row, column, isDark);
      }
    }
  };

  for (const index of upTo(SIZE)) {
    put(6, index, index % 2 === 0);
    put(index, 6, index % 2 === 0);
  }
  const finder = [true, true, false, true, false];
  rings([3, 3], finder);
  rings([3, 33], finder);
  rings([33, 3], finder);
  rings([30, 30], [true, false, true]);

  // The format stands twice: around the upper left finder, and split between the two others.
  const beside = [0, 1, 2, 3, 4, 5, 7, 8];
  for (const [bit, isDark] of bitsOf(FORMAT, 15).reverse().entries()) {
    if (bit < 8) {
      put(beside[bit] ?? 0, 8, isDark);
      put(8, SIZE - 1 - bit, isDark);
    } else {
      put(8, beside[14 - bit] ?? 0, isDark);
      put(SIZE - 15 + bit, 8, isDark);
    }
  }
  put(SIZE - 8, 8, true);
  return modules;
}

/** The way that the bits take: up and down in pairs of columns, from the right, leaving out the timing column. */
function zigzag(): Place[] {
  return upTo((SIZE - 1) / 2).flatMap((pair) => {
    const right = SIZE - 1 - 2 * pair;
    const column = right > 6 ? right : right - 1;
    const rows = pair % 2 === 0 ? upTo(SIZE).reverse() : upTo(SIZE);
    return rows.flatMap((row): Place[] => [
      [row, column],
      [row, column - 1],
    ]);
  });
}
